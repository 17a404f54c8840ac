// Many scripts start work and don't wait for it: "main()" as the last line. When that fails, the
// engine tells nobody, and the run would look like a success. So each value that a script
// drops is handed to a function that hears of such a failure.

import { type Node, parse } from "acorn";

/** The function's name in the engine. */
export const UNAWAITED = "$unawaited";

const DROPS_NO_WORK = /^(Assignment|Await|Update|Yield)Expression$|Literal$/;

/** Lines keep their numbers. A text that can't be read is left for the engine to refuse. */
export function withUnawaitedHeard(wrapped: string): string {
  let text = wrapped;
  try {
    const { body } = parse(wrapped, { ecmaVersion: "latest", sourceType: "script" });
    // From the end on, so that the places before stay right. The wrapper's own call is waited for.
    const dropped = body.flatMap((wrapper) => droppedIn(Object.values(wrapper)));
    const marks = dropped.flatMap(({ start, end }) => [
      { at: start, mark: `${UNAWAITED}(` },
      { at: end, mark: ")" },
    ]);
    for (const { at, mark } of marks.sort((a, b) => b.at - a.at)) {
      text = text.slice(0, at) + mark + text.slice(at);
    }
  } catch {
    return wrapped;
  }
  return text;
}

function droppedIn(parts: unknown[]): Node[] {
  return parts.flatMap((part) => {
    if (typeof part !== "object" || part === null) return [];
    const inner = droppedIn(Object.values(part));
    const { type, expression } = part as { type?: string; expression?: Node };
    const isDropped = type === "ExpressionStatement" && !DROPS_NO_WORK.test(expression!.type);
    return isDropped ? [expression!, ...inner] : inner;
  });
}
