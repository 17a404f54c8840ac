// The open workspace's changes from other devices, for those who start before there is an
// engine: it comes with the account's key, and is replaced when the workspace moves.

import type { DocumentData, RemoteWrites } from "../../shared/documents.ts";

export class RemoteWriteFeed implements RemoteWrites {
  readonly #listeners = new Set<() => void>();
  #engine: RemoteWrites | undefined;
  #stop: (() => void) | undefined;

  /** From now on this engine's; none while the workspace does not sync. */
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
