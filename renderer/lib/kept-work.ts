/** Remembers the result for each list, also when a screen is left. It is freed with the list. */
export function keptWithList<List extends object, More extends unknown[], Answer>(
  work: (list: List, ...more: More) => Answer,
): (list: List, ...more: More) => Answer {
  const known = new WeakMap<List, { more: More; answer: Answer }>();
  return (list, ...more) => {
    const last = known.get(list);
    if (last?.more.every((value, i) => Object.is(value, more[i]))) return last.answer;
    const answer = work(list, ...more);
    known.set(list, { more, answer });
    return answer;
  };
}
