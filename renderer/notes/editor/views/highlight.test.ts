/*
 * Checks that colouring keeps the text unchanged, without a language, with a known one and with an
 * unknown one.
 */
import { expect, test } from "vitest";
import { highlightInto } from "./highlight.ts";

test.each([
  ["", "hello world\nfoo"],
  ["", "let x = 1;\nreturn x;"],
  ["js", "let x = 1;"],
  ["unheard-of", "hello"],
])("code in '%s' shows every letter: %s", (lang, code) => {
  const shown = document.createElement("code");
  highlightInto(shown, code, lang);
  expect(shown.textContent).toBe(code);
});
