// Tells the open workspace when changes from other devices have arrived. Listeners can be added
// before there is an engine, and they stay when the engine is replaced.

import type { DocumentData, RemoteWrites } from "../../shared/documents.ts";

export class RemoteWriteFeed implements RemoteWrites {
  readonly #listeners = new Set<() => void>();
  #engine: RemoteWrites | undefined;
  #stop: (() => void) | undefined;

  follow(engine: RemoteWrites | undefined): void {
    this.#stop?.();
    this.#engine = engine;
    this.#stop = engine?.onRoundEnd(() => {
      for (const listener of [...this.#listeners]) listener();
    });
  }

  dataOfDeleted(documentId: string): DocumentData | undefined {
    return this.#engine?.dataOfDeleted(documentId);
  }

  collectionsOf(documentId: string): string[] {
    return this.#engine?.collectionsOf(documentId) ?? [];
  }

  onRoundEnd(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }
}
