// Many scripts start work without waiting for it, for example with "main()" as the last line. If
// that work fails, the engine tells nobody, and the run looks like a success. So every value that a
// script drops, or stores and never uses, is passed to a function that notices such failures.

import { type Node, parse, type Token } from "acorn";

/** The name of that function in the engine. */
export const UNAWAITED = "$unawaited";

const DROPS_NO_WORK = /^(Assignment|Await|Update|Yield)Expression$|Literal$/;

/**
 * Adds the calls to a script without changing its line numbers. If the script can't be parsed, it
 * stays as it is, and the engine will report the error.
 */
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
    // Inserted from the end, so that the earlier positions stay right. The wrapper's own call is
    // left out, as it is awaited.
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
  /** The expression of a statement that consists only of one. */
  expression?: Node;
  /** For example "void" in "void main()". */
  operator?: string;
  argument?: Node;
  /** The name of a variable. */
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
