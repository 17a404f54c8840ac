/**
 * Makes a function remember its result for each list. Unlike the memory of a component, the result
 * is still there when a screen is opened again. It is freed together with the list.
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
