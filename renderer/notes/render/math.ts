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
    // As text: the browser limits how deep a page's elements lie in each other, and only so. Some
    // hundred roots within roots made the window crash.
    element.innerHTML = katex.renderToString(formula, {
      displayMode: display,
      throwOnError: false,
      // It would log every letter it does not know, and draws them anyway.
      strict: false,
    });
  } catch (failure) {
    element.className = "zuravu-pm-math-err";
    element.textContent = errorText(failure);
  }
}
