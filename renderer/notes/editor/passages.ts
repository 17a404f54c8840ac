// Splits markdown into passages that mean the same when each is read alone, because reading a very
// long note at once takes seconds. In doubtful cases the text isn't split.

const BLANK = /^[ \t]*$/;
const RULE = /^ {0,3}([-*_])[ \t]*(?:\1[ \t]*){2,}$/;
const LIST_ITEM = /^ {0,3}(?:[-+*]|\d{1,9}[.)])(?: {1,4}(?=\S)|[ \t]|$)/;
/** Directly below a paragraph, only these count as list items. */
const SURE_ITEM = /^ {0,3}(?:[-+*]|1[.)])[ \t]+\S/;
const FENCE = /^ {0,3}(`{3,}(?!.*`)|~{3,}|\${2,}(?!.*\$))/;
const OPEN_HTML: readonly (readonly [start: RegExp, end: RegExp])[] = [
  [/^ {0,3}<(?:script|pre|style|textarea)(?=[\s>]|$)/i, /<\/(?:script|pre|style|textarea)>/i],
  [/^ {0,3}<!--/, /-->/],
  [/^ {0,3}<\?/, /\?>/],
  [/^ {0,3}<!\[CDATA\[/, /\]\]>/],
  [/^ {0,3}<![a-z]/i, />/i],
];

export interface Passage {
  /** With "\n" as the only kind of line break. */
  text: string;
  /** Exactly as it is in the note. */
  source: string;
  /** The empty lines before the next passage. */
  gap: string;
}

/** `start` and all passages with their gaps give the whole text again. */
export function cutPassages(markdown: string): { start: string; passages: Passage[] } {
  const { lines, starts } = linesOf(markdown);
  const passages: (Passage & { start: number })[] = [];
  let from = 0;
  /** Matches the end of a block that may contain empty lines, such as code. */
  let end: RegExp | undefined;
  let afterBlank = true;
  /** Lines with at least this indentation belong to the list above them. */
  let listIndent = Infinity;
  /** Whether indented lines may belong to a list. */
  let isUnsure = false;

  const cut = (to: number) => {
    let last = to;
    while (from < to && BLANK.test(lines[from]!)) from++;
    while (!end && last > from && BLANK.test(lines[last - 1]!)) last--;
    if (last > from) {
      const start = starts[from]!;
      const text = lines.slice(from, last).join("\n");
      const source = markdown.slice(start, starts[last - 1]! + lines[last - 1]!.length);
      passages.push({ text, source, start, gap: "" });
    }
    from = to;
  };

  for (const [index, line] of lines.entries()) {
    if (end) {
      if (end.test(line)) end = undefined;
      afterBlank = false;
      continue;
    }
    if (BLANK.test(line)) {
      afterBlank = true;
      continue;
    }

    const item = RULE.test(line) ? null : LIST_ITEM.exec(line);
    // Indented lines and list items may continue what is above the empty line.
    if (afterBlank && !item && /^\S/.test(line)) {
      cut(index);
      listIndent = Infinity;
      isUnsure = false;
    }
    const indent = /^ */.exec(line)![0].length;
    if (indent < listIndent) {
      if (item) {
        if (!afterBlank && listIndent === Infinity && !SURE_ITEM.test(line)) isUnsure = true;
        listIndent = item[0].length + (/\S$/.test(item[0]) ? 1 : 0);
      } else {
        if (listIndent < Infinity) isUnsure = true;
        const opened = endOfBlock(line);
        if (opened && indent > 0 && isUnsure) break;
        end = opened;
      }
    } else if (isUnsure && endOfBlock(line)) {
      break;
    }
    afterBlank = false;
  }
  cut(lines.length);

  for (const [index, passage] of passages.entries()) {
    const end = passage.start + passage.source.length;
    passage.gap = markdown.slice(end, passages[index + 1]?.start);
  }
  return { start: markdown.slice(0, passages[0]?.start), passages };
}

export function linesOf(text: string): { lines: string[]; starts: number[] } {
  const lines: string[] = [];
  const starts = [0];
  for (const ending of text.matchAll(/\r\n|\r|\n/g)) {
    lines.push(text.slice(starts.at(-1), ending.index));
    starts.push(ending.index + ending[0].length);
  }
  lines.push(text.slice(starts.at(-1)));
  return { lines, starts };
}

function endOfBlock(line: string): RegExp | undefined {
  const fence = FENCE.exec(line)?.[1];
  if (fence) return new RegExp(`^ {0,3}[${fence[0]}]{${fence.length},}[ \\t]*$`);
  const html = OPEN_HTML.find(([start]) => start.test(line));
  return html && !html[1].test(line) ? html[1] : undefined;
}
