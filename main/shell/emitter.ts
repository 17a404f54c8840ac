// The listeners of a shell or window. If one fails, the others are still called.

export class Emitter<Events> {
  #listeners = new Map<keyof Events, Set<(payload: never) => void | Promise<void>>>();

  on<K extends keyof Events>(
    event: K,
    listener: (payload: Events[K]) => void | Promise<void>,
  ): () => void {
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners);
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  /** Resolves when all listeners have finished. */
  async emit<K extends keyof Events>(event: K, payload: Events[K]): Promise<void> {
    const listeners = [...(this.#listeners.get(event) ?? [])];
    await Promise.all(
      listeners.map(async (listener) => {
        try {
          await listener(payload as never);
        } catch (error) {
          console.error(`[shell] a listener of "${String(event)}" failed:`, error);
        }
      }),
    );
  }
}
