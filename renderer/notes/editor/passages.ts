// Cuts markdown into passages that mean the same when each is read alone. Reading takes
// seconds for a very long note; passages can be read a few at a time, and again only where
// the text has changed. When in doubt there is no cut.

const BLANK = /^[ \t]*$/;
const RULE = /^ {0,3}([-*_])[ \t]*(?:\1[ \t]*){2,}$/;
const LIST_ITEM = /^ {0,3}(?:[-+*]|\d{1,9}[.)])(?: {1,4}(?=\S)|[ \t]|$)/;
/** Below a paragraph other items are text. */
const SURE_ITEM = /^ {0,3}(?:[-+*]|1[.)])[ \t]+\S/;
const FENCE = /^ {0,3}(`{3,}(?!.*`)|~{3,}|\${2,}(?!.*\$))/;
const OPEN_HTML: readonly (readonly [start: RegExp, end: RegExp])[] = [
  [/^ {0,3}<(?:script|pre|style|textarea)(?=[\s>]|$)/i, /<\/(?:script|pre|style|textarea)>/i],
  [/^ {0,3}<!--/, /-->/],
  [/^ {0,3}<\?/, /\?>/],
  [/^ {0,3}<!\[CDATA\[/, /\]\]>/],
  [/^ {0,3}<![a-z]/i, />/i],
];

/** The passages in their order, without the empty lines between them. */
export function passagesOf(markdown: string): string[] {
  const lines = markdown.split(/\r\n|\r|\n/);
  const passages: string[] = [];
  let from = 0;
  /** Ends a block that goes on over empty lines, such as code. */
  let end: RegExp | undefined;
  let afterBlank = true;
  /** Lines with this indent belong to the list above them. */
  let listIndent = Infinity;
  /** Whether indented lines may belong to a list. */
  let isUnsure = false;

  const cut = (to: number) => {
    const passage = lines.slice(from, to).join("\n");
    const text = end ? passage : passage.replace(/(?:\n[ \t]*)+$/, "");
    if (!BLANK.test(text)) passages.push(text);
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
    // Indented lines and further items may go on with what is above the empty line.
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
  return passages;
}

function endOfBlock(line: string): RegExp | undefined {
  const fence = FENCE.exec(line)?.[1];
  if (fence) return new RegExp(`^ {0,3}[${fence[0]}]{${fence.length},}[ \\t]*$`);
  const html = OPEN_HTML.find(([start]) => start.test(line));
  return html && !html[1].test(line) ? html[1] : undefined;
}
