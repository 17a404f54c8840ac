// Recognises code that was copied from other programs. It arrives as HTML in which each line is a
// block, a paragraph or ends with a line break, in a font whose letters all have the same width.

const PLACES = "[style*='white-space: pre'], [style*='white-space:pre'], pre";
/** Tables and lists stay what they are, whatever their font. */
const PARTS = "td, th, li";
const LINES = "div, p, li, tr";
const FONT = /font(?:-family)?:([^;]*)/i;
const EQUAL_WIDTHS = /mono|courier|consolas|menlo|monaco|code/i;

export function tidyCode(page: Document): void {
  bringInFonts(page);
  tidyParagraphs(page);
  const allWords = page.body.textContent.trim();
  for (const place of page.querySelectorAll<HTMLElement>(PLACES)) {
    if (!place.isConnected || (!place.matches("pre") && place.querySelector(PARTS))) continue;
    if (place.querySelector("code") || !isOfEqualWidths(place)) {
      if (place.matches("pre")) tidyBlock(place);
      continue;
    }
    const text = linesOf(place).replace(/^\n+|\s+$/g, "");
    if (place.matches(PARTS)) {
      if (text.includes("\n")) place.replaceChildren(blockOf(page, text));
    } else if (text.includes("\n")) place.replaceWith(blockOf(page, text));
    else if (place.tagName !== "SPAN" && text.trim() === allWords) {
      // A word or a part of a line continues the sentence into which it is pasted.
      const words = page.createElement("span");
      words.textContent = text.trim();
      place.replaceWith(words);
    } else if (place.tagName === "PRE") tidyBlock(place);
  }
}

/** Some programs set the font of code in a style sheet, or with tags of their own. */
function bringInFonts(page: Document): void {
  for (const font of page.querySelectorAll<HTMLElement>("font[face]")) {
    font.style.fontFamily ||= font.getAttribute("face")!;
  }
  const sheets = [...page.querySelectorAll("style")].map(({ textContent }) => textContent).join();
  for (const [, selector, style] of sheets.matchAll(/([a-z]+(?:\.\w+)?)\s*\{([^{}]*)\}/gi)) {
    if (!EQUAL_WIDTHS.test(FONT.exec(style!)?.[1] ?? "")) continue;
    for (const element of page.querySelectorAll<HTMLElement>(selector!)) {
      element.style.fontFamily ||= "monospace";
    }
  }
}

function isOfEqualWidths(place: Element): boolean {
  const letters = place.ownerDocument.createTreeWalker(place, NodeFilter.SHOW_TEXT);
  let hasWords = false;
  while (letters.nextNode()) {
    const { textContent, parentElement } = letters.currentNode;
    if (!textContent!.trim()) continue;
    const named = parentElement!.closest("[style*='font-family'], [style*='font:']");
    const font = FONT.exec(named?.getAttribute("style") ?? "")?.[1];
    if (!font || !EQUAL_WIDTHS.test(font)) return false;
    hasWords = true;
  }
  return hasWords;
}

/** Word processors use a paragraph for each line, which would lose its indentation as text. */
function tidyParagraphs(page: Document): void {
  let lines: Element[] = [];
  for (const line of page.querySelectorAll("p:not([style*='mso-list'], li *, table *)")) {
    if (line.querySelector("img") || (line.textContent.trim() && !isOfEqualWidths(line))) continue;
    if (lines.at(-1)?.nextElementSibling !== line) {
      makeBlock(lines);
      lines = [];
    }
    lines.push(line);
  }
  makeBlock(lines);
}

function makeBlock(lines: readonly Element[]): void {
  const text = lines
    .map(wordsOf)
    .join("\n")
    .replace(/^\n+|\n+$/g, "");
  // Letters are sometimes written in such a font too, so the text itself has to look like code.
  if (!text.includes("\n") || !/^\s+\S|[{};]$/m.test(text)) return;
  lines[0]!.before(blockOf(lines[0]!.ownerDocument, text));
  for (const line of lines) line.remove();
}

/** The text of a paragraph. Line breaks in the HTML source mean nothing. */
function wordsOf(paragraph: Element): string {
  const copy = paragraph.cloneNode(true) as Element;
  for (const end of copy.querySelectorAll("br")) end.replaceWith("\u2028");
  return copy.textContent
    .split("\u2028")
    .map((line) => line.replace(/^[\r\n]+/, "").replace(/[\r\n]+/g, " "))
    .join("\n")
    .trimEnd();
}

/** Code on web pages may contain buttons and a title, and its last line ends with a line break. */
function tidyBlock(block: HTMLElement): void {
  const [code, ...more] = block.querySelectorAll("div code");
  const hasOwnWords = [...block.childNodes].some((one) => one instanceof Text && one.data.trim());
  if (code && !more.length && !hasOwnWords) block.replaceChildren(code);
  if (block.querySelector(`br, ${LINES}`)) {
    // This element names the language.
    const holder = block.querySelector("code") ?? block;
    holder.textContent = linesOf(block);
    if (holder !== block) block.replaceChildren(holder);
  }
  let last: Node = block;
  while (last.lastChild) last = last.lastChild;
  if (last instanceof Text) last.data = last.data.replace(/\n$/, "");
}

function linesOf(place: Element): string {
  const isOfBlocks = [...place.children].some((child) => child.matches(LINES));
  const parts: string[] = [];
  for (const one of place.childNodes) {
    if (one instanceof Text && (!isOfBlocks || one.data.trim())) parts.push(one.data);
    if (!(one instanceof Element)) continue;
    const text = one.matches("br") ? "\n" : linesOf(one);
    if (one.matches(LINES)) {
      if (parts.at(-1)?.endsWith("\n") === false) parts.push("\n");
      parts.push(text.endsWith("\n") ? text : `${text}\n`);
    } else if (text) parts.push(text);
  }
  return parts.join("");
}

function blockOf(page: Document, text: string): HTMLElement {
  const block = page.createElement("pre");
  block.textContent = text.replaceAll("\u00a0", " ");
  return block;
}
