// Tells the open workspace when changes from other devices have arrived. Listeners can be added
// before there is an engine, and they stay when the engine is replaced.

import type { DocumentData, RemoteWrites } from "../../shared/documents.ts";
import { Listeners } from "../../shared/listeners.ts";

export class RemoteWriteFeed implements RemoteWrites {
  readonly #listeners = new Listeners();
  readonly onRoundEnd = this.#listeners.add;
  #engine: RemoteWrites | undefined;
  #stop: (() => void) | undefined;

  follow(engine: RemoteWrites | undefined): void {
    this.#stop?.();
    this.#engine = engine;
    this.#stop = engine?.onRoundEnd(this.#listeners.call);
  }

  dataOfDeleted(documentId: string): DocumentData | undefined {
    return this.#engine?.dataOfDeleted(documentId);
  }

  collectionsOf(documentId: string): string[] {
    return this.#engine?.collectionsOf(documentId) ?? [];
  }

  isFromOthers(documentId: string): boolean {
    return this.#engine?.isFromOthers(documentId) === true;
  }
}
