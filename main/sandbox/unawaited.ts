// Many scripts don't wait for their work, as with "main()" in the last line, and the engine tells
// nobody if it fails. So each value that a script drops or never uses goes to a function that does.

import { type Node, parse, type Token } from "acorn";

/** The name of that function in the engine. */
export const UNAWAITED = "$unawaited";

/** Expressions whose value can be dropped, since it is no work that could still fail. */
const HARMLESS = /^(Assignment|Await|Update|Yield)Expression$|Literal$/;

/** A script that can't be parsed stays as it is, and the engine will report the error. */
export function watchUnawaited(wrapped: string): string {
  try {
    const words: Token[] = [];
    const { body } = parse(wrapped, {
      ecmaVersion: "latest",
      sourceType: "script",
      onToken: (token) => void (token.type.label === "name" && words.push(token)),
    });
    const names = Map.groupBy(words, ({ start, end }) => wrapped.slice(start, end));
    const isRead = (name: string) => names.get(name)?.length !== 1;
    // The engine awaits the call that wraps the script, so only values inside that call matter.
    const dropped = body.flatMap((wrapper) => droppedIn(Object.values(wrapper), isRead));
    const marks = dropped.flatMap(({ start, end }) => [
      { at: start, mark: `${UNAWAITED}(` },
      { at: end, mark: ")" },
    ]);
    // From the end, so that the earlier positions stay right.
    return marks
      .sort((a, b) => b.at - a.at)
      .reduce((text, { at, mark }) => text.slice(0, at) + mark + text.slice(at), wrapped);
  } catch {
    return wrapped;
  }
}

interface Part {
  type?: string;
  /** The expression of a statement that consists only of one. */
  expression?: Node;
  /** For example "void" in "void main()". */
  operator?: string;
  argument?: Node;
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
    return value && !HARMLESS.test(value.type) ? [value, ...inner] : inner;
  });
}
