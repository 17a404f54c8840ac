// The actions of the toolbar and its shortcuts in the source editor. Each changes the whole text.
// Offsets count UTF-16 code units, as in the editor.

export interface ActionResult {
  text: string;
  selStart: number;
  selEnd: number;
}

type Transform = (text: string, start: number, end: number) => ActionResult;

const TABLE = ["| Column | Column |", "| --- | --- |", "| Cell | Cell |"].join("\n");
const MERMAID = ["```mermaid", "flowchart LR", "  A[Start] --> B[End]", "```"].join("\n");

const ACTIONS = {
  bold: wrap("**", "bold text"),
  italic: wrap("*", "italic text"),
  strike: wrap("~~", "strikethrough"),
  code: wrap("`", "code"),
  h1: setHeading(1),
  h2: setHeading(2),
  h3: setHeading(3),
  ul: toggleLinePrefix("- "),
  ol: orderedList,
  task: toggleLinePrefix("- [ ] "),
  quote: toggleLinePrefix("> "),
  callout: insertBlock((body) => [
    "> [!note] Title\n> " + (body || "body").replaceAll("\n", "\n> "),
    10,
    15,
  ]),
  codeblock: insertBlock((body) => fenced("```", body || "code")),
  table: insertAfter([TABLE, 2, 8]),
  hr: insertAfter(["---"]),
  link: insertAround("[", "text", "](url)", "url"),
  image: insertAround("![", "alt", "](url)", "url"),
  wikilink: insertAround("[[", "Page", "]]"),
  mathInline: wrap("$", "x"),
  mathBlock: insertBlock((body) => fenced("$$", body || "E = mc^2")),
  mermaid: insertAfter([MERMAID, 11, 45]),
} satisfies Record<string, Transform>;

/** Both editors have these actions. */
export type FormatAction = keyof typeof ACTIONS;

export function applyAction(
  action: FormatAction,
  text: string,
  start: number,
  end: number,
): ActionResult {
  return ACTIONS[action](text, start, end);
}

function wrap(mark: string, placeholder: string): Transform {
  return insertAround(mark, placeholder, mark);
}

/** Selects the part given by `select`, or else the text between the two marks. */
function insertAround(
  before: string,
  placeholder: string,
  after: string,
  select?: string,
): Transform {
  return (text, start, end) => {
    const inner = text.slice(start, end) || placeholder;
    const from = start + before.length;
    const selStart = select ? from + inner.length + after.indexOf(select) : from;
    return {
      text: text.slice(0, start) + before + inner + after + text.slice(end),
      selStart,
      selEnd: selStart + (select ?? inner).length,
    };
  };
}

type Block = [text: string, from?: number, to?: number];

/** `build` creates the block from the selected text and says which part of it to select. */
function insertBlock(build: (selected: string) => Block): Transform {
  return (text, start, end) => {
    const before = text.slice(0, start);
    const after = text.slice(end);
    const [block, from, to] = build(text.slice(start, end));
    const gap = gapTo(before, "endsWith");
    const base = start + gap.length;
    return {
      text: before + gap + block + gapTo(after, "startsWith") + after,
      selStart: base + (from ?? block.length),
      selEnd: base + (to ?? block.length),
    };
  };
}

/** Inserts a block that can't contain the selected text, and leaves that text in place. */
function insertAfter(block: Block): Transform {
  return (text, _start, end) => insertBlock(() => block)(text, end, end);
}

/** Text directly above "---" would become a heading, and text below a table a row. */
function gapTo(text: string, side: "startsWith" | "endsWith"): string {
  if (!text || text[side]("\n\n")) return "";
  return text[side]("\n") ? "\n" : "\n\n";
}

function fenced(fence: string, body: string): [string, number, number] {
  const from = fence.length + 1;
  return [`${fence}\n${body}\n${fence}`, from, from + body.length];
}

function toggleLinePrefix(prefix: string): Transform {
  return changeLines((lines) => {
    const written = lines.filter((line) => line.trim());
    const remove = written.length > 0 && written.every((line) => line.startsWith(prefix));
    return lines.map((line) => {
      if (!line.trim()) return line;
      return remove ? line.slice(prefix.length) : prefix + line;
    });
  });
}

function orderedList(text: string, start: number, end: number): ActionResult {
  let count = 0;
  return changeLines((lines) =>
    lines.map((line) => (line.trim() ? `${++count}. ${line.replace(/^\d+\.\s+/, "")}` : line)),
  )(text, start, end);
}

function setHeading(level: number): Transform {
  const marker = "#".repeat(level) + " ";
  return changeLines((lines) =>
    lines.map((line) => {
      const plain = line.replace(/^#{1,6}\s+/, "");
      return line.startsWith(marker) ? plain : marker + plain;
    }),
  );
}

/** Changes all lines that are at least partly selected, and then selects them completely. */
function changeLines(change: (lines: string[]) => string[]): Transform {
  return (text, start, end) => {
    const [from, to] = lineBounds(text, start, end);
    const lines = change(text.slice(from, to).split("\n")).join("\n");
    return {
      text: text.slice(0, from) + lines + text.slice(to),
      selStart: from,
      selEnd: from + lines.length,
    };
  };
}

function lineBounds(text: string, start: number, end: number): [number, number] {
  const from = start === 0 ? 0 : text.lastIndexOf("\n", start - 1) + 1;
  // A selection that ends at the start of a line doesn't include that line.
  const atNextLine =
    end > start && text[end - 1] === "\n" && !/^(\n|$)/.test(text.slice(end, end + 1));
  if (atNextLine) return [from, end - 1];
  const lineEnd = text.indexOf("\n", end);
  return [from, lineEnd === -1 ? text.length : lineEnd];
}
