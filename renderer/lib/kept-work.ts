/**
 * The function, which works out its answer for a list once for as long as the list is the same
 * one. Unlike what a component remembers, the answer is still there when the screen is opened
 * again. It goes with the list.
 */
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
