// Changes to collections without order or repetition, such as tags, by several people at once.

/** Applies the change from `before` to `after` to `now`, and keeps what others have changed. */
export function withSameChange<Item>(
  now: readonly Item[],
  before: readonly Item[],
  after: readonly Item[],
): Item[] {
  const [old, made] = [new Set(before), new Set(after)];
  return [...new Set(now).difference(old.difference(made)).union(made.difference(old))];
}
