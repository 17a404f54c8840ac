// Changes to collections without order or repetition, such as tags, by several people at once.

/**
 * Applies to `now` the change that somebody made to `before`. What others have added or removed
 * stays so.
 */
export function withSameChange<Item>(
  now: readonly Item[],
  before: readonly Item[],
  after: readonly Item[],
): Item[] {
  const [old, made] = [new Set(before), new Set(after)];
  return [...new Set(now).difference(old.difference(made)).union(made.difference(old))];
}
