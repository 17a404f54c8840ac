import type { Root, RootContent } from "hast";
import { common, createLowlight } from "lowlight";

const lowlight = createLowlight(common);

const MOST_LETTERS = 200_000;
/** Without a name every language is tried. */
const LETTER_WITHOUT_NAME = 5;
/** Some languages look from each bracket to the end of its line. */
const ENDLESS_LINE = /^.{2000}/m;

/** Whether its colours would hold up the window for seconds. */
export const isTooLongForColours = (code: string, isNamed: boolean): boolean =>
  code.length * (isNamed ? 1 : LETTER_WITHOUT_NAME) > MOST_LETTERS || ENDLESS_LINE.test(code);

/** Shows code with its words coloured; in its own language, else in the one it looks like. */
export function highlightInto(target: HTMLElement, code: string, lang: string): void {
  target.textContent = code;
  const isNamed = lowlight.registered(lang);
  if (!code.trim() || isTooLongForColours(code, isNamed)) return;
  try {
    const tree = isNamed ? lowlight.highlight(lang, code) : lowlight.highlightAuto(code);
    // Text that looks like no language at all comes back as nothing.
    if (tree.children.length) target.replaceChildren(...toPage(tree.children));
  } catch {
    // The plain text is there already.
  }
}

function toPage(nodes: Root["children"]): globalThis.Node[] {
  return nodes.flatMap((node: RootContent): globalThis.Node[] => {
    if (node.type === "text") return [document.createTextNode(node.value)];
    if (node.type !== "element") return [];
    const span = document.createElement("span");
    const classes = node.properties.className;
    if (Array.isArray(classes)) span.className = classes.join(" ");
    span.append(...toPage(node.children));
    return [span];
  });
}
