// Recognises texts that would freeze the window: thousands of nested levels, a paragraph as long as
// a book, or one with many thousands of signs, lines or cells.

const MAX_LEVELS = 100;
const MAX_LETTERS = 100_000;
const MAX_SIGNS = 10_000;
const MAX_CELLS = 10_000;
// A sign for emphasis may match any other one, the end of a comment is searched for in the whole
// text, and formulas are drawn letter by letter.
const COSTS: Readonly<Record<string, number>> = { "*": 2, _: 2, "<!": 20, "<?": 20, $: 3 };
const FORMULA_LETTER = 10;
/** If there is a long text between two "$", they are probably prices and not a formula. */
const ENDLESS_FORMULA = /\$(?!\s)[^$]{10000,}[^$\s]\$(?!\d)|\$\$[^$]{10000,}\$\$/;
/** The start of a code or formula block. If it also ends on the same line, it isn't one. */
const FENCE = /^[\s>]*(`{3,}(?![^`]*`)|~{3,}|\${2,}(?![^$]*\$))/;
const BELOW_TABLE_HEAD = /^[ \t>|:]*-[ \t|:-]*$/;
const END_OF_TABLE = /^[ \t>]*(?:$|(?:#{1,6}|[-+*]|1[.)]) )/;
const BLOCK_MARKER = /[ \t]*(?:>|[-+*](?=\s|$)|\d{1,9}[.)](?=\s|$)|\[\^[^\]\s]+\]:)/y;

export function isTooDeep(markdown: string): boolean {
  return hasDeepBlocks(markdown) || hasDeepLinks(markdown) || hasEndlessBlock(markdown);
}

function hasEndlessBlock(markdown: string): boolean {
  let letters = 0;
  let signs = 0;
  let cells = 0;
  let table: { rows: number; columns: number } | undefined;
  let fence: string | undefined;
  for (const line of markdown.split(/\r\n|\r|\n/)) {
    const [, mark] = FENCE.exec(line) ?? [];
    if (fence ? mark?.startsWith(fence) : mark) fence = fence ? undefined : mark;
    const isFormula = fence?.startsWith("$");
    const isCode = fence && !isFormula;
    BLOCK_MARKER.lastIndex = 0;
    // Each item, heading and row is parsed separately.
    if (isCode || !line.trim() || /^\s*#|\|/.test(line) || BLOCK_MARKER.test(line)) {
      letters = signs = 0;
    }
    const bars = line.split("|").length - 1;
    cells = bars && !fence ? cells + bars : 0;
    if (cells > MAX_CELLS) return true;
    if (fence || END_OF_TABLE.test(line)) table = undefined;
    else if (bars && BELOW_TABLE_HEAD.test(line)) table ??= { rows: 0, columns: 0 };
    if (table) {
      // Short rows are filled with empty cells.
      table.columns = Math.max(table.columns, line.split(/(?<!\\)\|/).length - 1);
      if (++table.rows * table.columns > MAX_CELLS) return true;
    }
    if (isCode) continue;
    if (ENDLESS_FORMULA.test(line)) return true;
    letters += line.length * (isFormula ? FORMULA_LETTER : 1);
    signs++;
    for (const [sign] of line.matchAll(/[[\]*_$]|<[!?]/g)) signs += COSTS[sign] ?? 1;
    if (letters > MAX_LETTERS || signs > MAX_SIGNS) return true;
  }
  return false;
}

/** A quote, item or footnote is inside those above it that begin further left. */
function hasDeepBlocks(markdown: string): boolean {
  const columns: number[] = [];
  for (const line of markdown.split(/[\r\n]+/)) {
    BLOCK_MARKER.lastIndex = 0;
    while (BLOCK_MARKER.test(line)) {
      const column = BLOCK_MARKER.lastIndex;
      while (columns.length && columns.at(-1)! >= column) columns.pop();
      if (columns.push(column) > MAX_LEVELS) return true;
    }
  }
  return false;
}

/** Whether links and pictures are nested too deeply in each other's text. */
function hasDeepLinks(markdown: string): boolean {
  let open = 0;
  for (const [sign] of markdown.matchAll(/\[|\]\(?|\n[ \t]*\n/g)) {
    if (sign === "[") open++;
    else if (sign.startsWith("\n")) open = 0;
    else if (sign === "](" && open > MAX_LEVELS) return true;
    else if (open) open--;
  }
  return false;
}
