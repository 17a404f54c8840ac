import { toHtml } from "hast-util-to-html";
import { common, createLowlight } from "lowlight";

const lowlight = createLowlight(common);

const MAX_LETTERS = 200_000;
/** Without a name, all languages are tried, so each letter counts this many times. */
const LETTER_WITHOUT_NAME = 5;
/** For each bracket, some languages search the whole line. */
const ENDLESS_LINE = /^.{2000}/m;

/** Whether colouring this code would block the window for seconds. */
export const isTooLongForColours = (code: string, isNamed: boolean): boolean =>
  code.length * (isNamed ? 1 : LETTER_WITHOUT_NAME) > MAX_LETTERS || ENDLESS_LINE.test(code);

/** Shows code in colour. Without the name of a language, the most likely one is used. */
export function highlightInto(target: HTMLElement, code: string, lang: string): void {
  target.textContent = code;
  const isNamed = lowlight.registered(lang);
  if (!code.trim() || isTooLongForColours(code, isNamed)) return;
  try {
    const tree = isNamed ? lowlight.highlight(lang, code) : lowlight.highlightAuto(code);
    // If the text doesn't look like any language, the result is empty.
    if (tree.children.length) target.innerHTML = toHtml(tree);
  } catch {
    // The code is already there as plain text.
  }
}
