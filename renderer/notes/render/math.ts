import katex from "katex";
import { errorText } from "../../lib/error-text.ts";

/** Draws a formula in an element. If it contains an error, that is shown in its place. */
export function renderKatex(element: HTMLElement, source: string, display: boolean): void {
  const formula = source.trim();
  if (!formula) {
    element.className = "zuravu-pm-math-empty";
    element.textContent = display ? "empty equation" : "∅";
    return;
  }
  element.className = "";
  try {
    // Inserted as text, because only then does the browser limit how deeply elements are nested. A
    // few hundred nested roots used to crash the window.
    element.innerHTML = katex.renderToString(formula, {
      displayMode: display,
      throwOnError: false,
      // Otherwise the library would log every unknown letter, although it draws them.
      strict: false,
    });
  } catch (failure) {
    element.className = "zuravu-pm-math-err";
    element.textContent = errorText(failure);
  }
}
