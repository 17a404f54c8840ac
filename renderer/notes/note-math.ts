// Distinguishes formulas between dollar signs from prices: "$5 and $10" isn't a formula. There is
// no space on the inner side of a "$", and none ends a formula directly before a digit.

import type { Parents } from "mdast";
import { mathFromMarkdown, mathToMarkdown, type InlineMath } from "mdast-util-math";
import { defaultHandlers, type Handle, type Options } from "mdast-util-to-markdown";
import { math } from "micromark-extension-math";
import type { Construct, Extension, State, Tokenizer } from "micromark-util-types";
import type { Processor } from "unified";

const DOLLAR = 36;
const isDigit = (code: number | null): boolean => code !== null && code >= 48 && code <= 57;

/** False for "$5 and $", true for "$x^2$". */
const isFormula = (text: string): boolean => /^\$(?!\s)[^]*[^\s]\$$/.test(text);

export function noteMath(): Extension {
  const extension = math();
  const inline = extension.text![DOLLAR] as Construct;
  const tokenize: Tokenizer = function (effects, ok, nok) {
    const start = this.now();
    const close: State = (code) => {
      const text = this.sliceSerialize({ start, end: this.now() });
      const isSingle = text[1] !== "$";
      return isSingle && (isDigit(code) || !isFormula(text)) ? nok(code) : ok(code);
    };
    return inline.tokenize.call(this, effects, close, nok);
  };
  return { ...extension, text: { [DOLLAR]: { ...inline, tokenize } } };
}

/** Used for the formatted page instead of remark-math. */
export function remarkNoteMath(this: Processor): void {
  const data = this.data() as Record<string, unknown[] | undefined>;
  (data["micromarkExtensions"] ??= []).push(noteMath());
  (data["fromMarkdownExtensions"] ??= []).push(mathFromMarkdown());
}

declare module "mdast-util-to-markdown" {
  interface ConstructNameMap {
    plainDollars: "plainDollars";
  }
}

/** `writeParagraph` writes everything except the dollar signs. */
export function noteMathToMarkdown(writeParagraph: Handle): Options {
  const { handlers, unsafe } = mathToMarkdown();
  const { handlers: wide } = mathToMarkdown({ singleDollarTextMath: false });
  const inlineMath: Handle = (node: InlineMath, parent, state, info) => {
    const value = node.value.trim();
    if (!value) return "$$ $$";
    // A "$" at its edge needs a space beside it, which a formula between single ones can't have.
    const { inlineMath: write } = (/^\$|\$$/.test(value) ? wide : handlers)!;
    return write!({ ...node, value }, parent, state, info);
  };
  return {
    handlers: {
      paragraph: withPlainDollars(writeParagraph),
      heading: withPlainDollars(defaultHandlers.heading),
      math: handlers!["math"]!,
      inlineMath: Object.assign(inlineMath, { peek: () => "$" }),
    },
    unsafe: (unsafe ?? []).map((pattern) =>
      pattern.character === "$" && pattern.inConstruct === "phrasing"
        ? { ...pattern, notInConstruct: "plainDollars" }
        : pattern,
    ),
  };
}

const MAYBE_FORMULA = /\$\$|\$\S(?:[^$]*[^\s$])?\$(?!\d)/;

/** Prices keep their "$" without a backslash if it can't be mistaken for a formula. */
function withPlainDollars(write: Handle): Handle {
  return (node: Parents, parent, state, info) => {
    const exit = state.enter("plainDollars");
    const written = write(node, parent, state, info);
    exit();
    return MAYBE_FORMULA.test(written) ? write(node, parent, state, info) : written;
  };
}
