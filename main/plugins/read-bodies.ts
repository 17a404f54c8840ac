// What each conversation knows of the notes it has read. The user writes on while the model
// composes a new text: what came in meanwhile is brought into that text, not wiped by it.

const MOST_KEPT = 100;

class ReadBodies {
  /** The one read last stands last. */
  readonly #bodies = new Map<string, string>();

  /** The text as the conversation has read or written it. */
  remember(taskId: string | undefined, noteId: string, body: string): void {
    if (!taskId) return;
    const key = `${taskId} ${noteId}`;
    this.#bodies.delete(key);
    this.#bodies.set(key, body);
    const [oldest] = this.#bodies.keys();
    if (this.#bodies.size > MOST_KEPT) this.#bodies.delete(oldest!);
  }

  /** Undefined when the conversation has not read the note. */
  get(taskId: string | undefined, noteId: string): string | undefined {
    return this.#bodies.get(`${taskId} ${noteId}`);
  }
}

/** They go with the store, when its workspace is closed. */
const byStore = new WeakMap<object, ReadBodies>();

export function readBodiesOf(store: object): ReadBodies {
  const known = byStore.get(store) ?? new ReadBodies();
  byStore.set(store, known);
  return known;
}
