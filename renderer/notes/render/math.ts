import katex from "katex";
import { errorText } from "../../lib/error-text.ts";

/** Typesets a formula into an element. A faulty one is drawn as such, in its place. */
export function renderKatex(element: HTMLElement, source: string, display: boolean): void {
  const formula = source.trim();
  if (!formula) {
    element.className = "zuravu-pm-math-empty";
    element.textContent = display ? "empty equation" : "∅";
    return;
  }
  element.className = "";
  try {
    // Not strict: it would log every letter it does not know, and draws them anyway.
    katex.render(formula, element, { displayMode: display, throwOnError: false, strict: false });
  } catch (failure) {
    element.className = "zuravu-pm-math-err";
    element.textContent = errorText(failure);
  }
}
