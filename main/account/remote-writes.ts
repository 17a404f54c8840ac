// Passes on the open workspace's changes from other devices. Listeners may come before there is an
// engine, which begins with the account's key and is replaced when the workspace moves.

import type { DocumentData, RemoteWrites } from "../../shared/documents.ts";

export class RemoteWriteFeed implements RemoteWrites {
  readonly #listeners = new Set<() => void>();
  #engine: RemoteWrites | undefined;
  #stop: (() => void) | undefined;

  /** Listens to this engine from now on; to none while the workspace does not sync. */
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

  onRoundEnd(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }
}
