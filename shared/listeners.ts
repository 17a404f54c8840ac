/** Those who want to hear of something. */
export class Listeners<Args extends unknown[] = []> {
  readonly #all = new Set<(...args: Args) => void>();
  readonly #onError: ((error: unknown) => void) | undefined;

  /** With `onError`, a listener that fails doesn't keep the others from being called. */
  constructor(onError?: (error: unknown) => void) {
    this.#onError = onError;
  }

  /** Returns the function that stops it. */
  readonly add = (listener: (...args: Args) => void): (() => void) => {
    this.#all.add(listener);
    return () => void this.#all.delete(listener);
  };

  readonly call = (...args: Args): void => {
    // A copy, because a listener may stop listening during the call.
    for (const listener of [...this.#all]) {
      try {
        listener(...args);
      } catch (error) {
        if (!this.#onError) throw error;
        this.#onError(error);
      }
    }
  };
}
