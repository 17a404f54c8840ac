/** Those who want to hear of something. */
export class Listeners<Args extends unknown[] = []> {
  readonly #all = new Set<(...args: Args) => void>();

  /** Returns the function that stops it. */
  readonly add = (listener: (...args: Args) => void): (() => void) => {
    this.#all.add(listener);
    return () => void this.#all.delete(listener);
  };

  readonly call = (...args: Args): void => {
    // A copy, because a listener may stop listening during the call.
    for (const listener of [...this.#all]) listener(...args);
  };
}
