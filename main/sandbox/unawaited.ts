// Many scripts start work and don't wait for it: "main()" as the last line. When that fails, the
// engine tells nobody, and the run would look like a success. So each value that a script
// drops, or names and never looks at again, is handed to a function that hears of such a failure.

import { type Node, parse, type Token } from "acorn";

/** The function's name in the engine. */
export const UNAWAITED = "$unawaited";

const DROPS_NO_WORK = /^(Assignment|Await|Update|Yield)Expression$|Literal$/;

/** Lines keep their numbers. A text that can't be read is left for the engine to refuse. */
export function withUnawaitedHeard(wrapped: string): string {
  let text = wrapped;
  try {
    const words: Token[] = [];
    const { body } = parse(wrapped, {
      ecmaVersion: "latest",
      sourceType: "script",
      onToken: (token) => void (token.type.label === "name" && words.push(token)),
    });
    const names = Map.groupBy(words, ({ start, end }) => wrapped.slice(start, end));
    const isRead = (name: string) => names.get(name)?.length !== 1;
    // From the end on, so that the places before stay right. The wrapper's own call is waited for.
    const dropped = body.flatMap((wrapper) => droppedIn(Object.values(wrapper), isRead));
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

interface Part {
  type?: string;
  /** Of a statement that is one. */
  expression?: Node;
  /** Of "void main()". */
  operator?: string;
  argument?: Node;
  /** Of a variable. */
  id?: { name?: string };
  init?: Node | null;
}

function droppedIn(parts: unknown[], isRead: (name: string) => boolean): Node[] {
  return parts.flatMap((part) => {
    if (typeof part !== "object" || part === null) return [];
    const inner = droppedIn(Object.values(part), isRead);
    const { type, expression, operator, argument, id, init } = part as Part;
    const isUnread = type === "VariableDeclarator" && id?.name !== undefined && !isRead(id.name);
    const value =
      type === "ExpressionStatement"
        ? expression
        : operator === "void"
          ? argument
          : isUnread && init;
    return value && !DROPS_NO_WORK.test(value.type) ? [value, ...inner] : inner;
  });
}
