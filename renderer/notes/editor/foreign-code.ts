// Code as code editors put it on the clipboard: a page whose lines stand in blocks or before
// line ends, in a typeface of equal widths.

const CODE = "[style*='white-space: pre'], [style*='white-space:pre'], pre";
const EQUAL_WIDTHS = /font-family:[^;]*(?:mono|courier|consolas|menlo|code)/i;

export function tidyCode(page: Document): void {
  for (const place of page.querySelectorAll<HTMLElement>(CODE)) {
    if (!place.isConnected) continue;
    const isOfEditor = EQUAL_WIDTHS.test(place.getAttribute("style") ?? "");
    const lines = linesOf(place);
    if (!isOfEditor || place.querySelector("code")) continue;
    const text = lines.replace(/^\n+|\s+$/g, "");
    // A word or a piece of a line goes into the sentence.
    if (!text.includes("\n")) {
      const words = page.createElement("span");
      words.textContent = text.trim();
      place.replaceWith(words);
      continue;
    }
    const block = page.createElement("pre");
    block.textContent = text;
    place.replaceWith(block);
  }
}

function linesOf(place: HTMLElement): string {
  // An empty line has no block of its own.
  const lines = [...place.children].filter(({ tagName }) => /^(?:DIV|BR)$/.test(tagName));
  if (lines.some(({ tagName }) => tagName === "DIV")) {
    return lines.map(({ textContent }) => textContent.replace(/\n$/, "")).join("\n");
  }
  for (const end of place.querySelectorAll("br")) end.replaceWith("\n");
  return place.textContent;
}
