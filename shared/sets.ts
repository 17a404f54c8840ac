// Collections in which each thing stands once, such as tags, when several people change them.

/** Makes of `now` what somebody made of `before`: what others have added or removed stays so. */
export function withSameChange<Item>(
  now: readonly Item[],
  before: readonly Item[],
  after: readonly Item[],
): Item[] {
  const [old, made] = [new Set(before), new Set(after)];
  return [...new Set(now).difference(old.difference(made)).union(made.difference(old))];
}
