/*
 * Draws notes with the real `NoteMarkdown` into a detached element and checks the markup, links
 * and pictures that come out. Each test gets a fresh root and calls `draw`, which may be called
 * again to replace the text. Browser features and the `assistant` bridge are stubbed as globals.
 */
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { NoteMarkdown } from "./NoteMarkdown.tsx";

let page: HTMLElement;
let unmount: () => void;

beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // Answers that reduced motion is wanted, so animated pictures start paused in all these tests.
  vi.stubGlobal("matchMedia", () => ({ matches: true }));
  page = document.createElement("div");
  const root = createRoot(page);
  unmount = () => act(() => root.unmount());
  draw = (text, onOpenWikiLink) =>
    act(() =>
      root.render(<NoteMarkdown text={text} {...(onOpenWikiLink ? { onOpenWikiLink } : {})} />),
    );
});
afterEach(() => {
  // Unmounting goes through `act`, so it has to come before the stubs are removed, among them the
  // flag that tells React that `act` is supported.
  unmount();
  vi.unstubAllGlobals();
});
/**
 * `beforeEach` only assigns this when a test starts. By then the whole module has run, so the
 * later declaration does no harm.
 */
let draw: (text: string, onOpenWikiLink?: (target: string) => void) => void;

/**
 * `html` is the whole markup of the page without its line breaks. `has` is only a part of its
 * text, and is used where `html` is absent.
 */
const cases = [
  {
    name: "a callout takes its title from the marker's line",
    text: "> [!WARNING] Mind the *gap*\n> Body",
    html: `<div class="callout callout-warning"><div class="callout-title">Mind the <em>gap</em></div><p>Body</p></div>`,
  },
  {
    name: "a callout without a title is named by its type",
    text: "> [!quote]\n> Body",
    html: `<div class="callout callout-quote"><div class="callout-title">Quote</div><p>Body</p></div>`,
  },
  {
    name: "an item that is only a box is a task",
    text: "- [ ]\n- [x]*a*",
    html: `<ul class="contains-task-list"><li class="task-list-item"><input disabled="" type="checkbox"></li><li class="task-list-item"><input disabled="" type="checkbox" checked=""> <em>a</em></li></ul>`,
  },
  { name: "two lines are drawn on two lines", text: "a\nb", html: "<p>a<br>b</p>" },
  {
    name: "a formula in a table keeps its bar",
    text: "| a |\n| - |\n| $x \\| y$ |",
    has: "x | y",
  },
  {
    name: "prices are no formula",
    text: "from $5 and $10, or $5-$10",
    has: "$5 and $10, or $5-$10",
  },
  { name: "a language nobody knows stays plain", text: "```nolang\na\n```", has: "nolang" },
];

for (const { name, text, html, has } of cases) {
  test(name, () => {
    draw(text);
    // A note that can't be drawn is shown as written, without this element, so the test then fails
    // here.
    const root = page.querySelector(".zuravu")!;
    if (html) expect(root.innerHTML.replaceAll("\n", "")).toBe(html);
    else expect(root.textContent).toContain(has);
  });
}

test("a display formula stands alone, without the head of a code block", () => {
  draw("$$\nx^2\n$$");
  expect(page.querySelector(".zuravu-mathblock .katex-display")).toBeTruthy();
  expect(page.querySelector(".code-copy")).toBeNull();
});

test("wiki links open their trimmed target, also those written as HTML", () => {
  const open = vi.fn();
  // The written link is split at the bar and trimmed, the HTML one takes its target from `title`,
  // and the one in backticks stays code.
  draw(`[[ Plan | the plan ]] <a class="wikilink" title="Other">x</a> \`[[No]]\``, open);
  const links = [...page.querySelectorAll<HTMLElement>("button.wikilink")];
  expect(links.map((link) => link.textContent)).toEqual(["the plan", "x"]);
  links.forEach((link) => link.click());
  expect(open.mock.calls).toEqual([["Plan"], ["Other"]]);
});

test("only web and mail links lead anywhere, and never in the application's window", () => {
  draw("[a](https://example.org) [b](/x) [c](#d) [e](javascript:alert(1)) [f](file:///etc)");
  const links = [...page.querySelectorAll("a")];
  // The refused links are still drawn, but `NoteLink` leaves out their address.
  expect(links.map((link) => link.getAttribute("href"))).toEqual([
    "https://example.org",
    null,
    null,
    null,
    null,
  ]);
  expect(links.every((link) => link.target === "_blank")).toBe(true);
});

test("a moving image waits for Play, a still one does not", () => {
  draw("![a](a.gif?x=1)");
  expect(page.querySelector("img")).toBeNull();
  act(() => page.querySelector<HTMLElement>(".rm-image-play")!.click());
  expect(page.querySelector("img")?.getAttribute("src")).toBe("a.gif?x=1");
  // The address is the key of the picture's component, so having pressed Play for a.gif doesn't
  // set b.gif moving.
  draw("![a](b.gif)");
  expect(page.querySelector("img")).toBeNull();
  draw("![a](b.png)");
  expect(page.querySelector("img")).toBeTruthy();
});

test("nobody is asked for a picture from the web before a click, and never with words", async () => {
  const notesWebPicture = vi.fn(() => Promise.resolve("data:image/png;base64,AAAA"));
  vi.stubGlobal("assistant", { notesWebPicture });
  // The angle brackets allow blanks in an address. They arrive as %20, for which `WebPicture`
  // shows the bare address instead of a button.
  draw("![a](https://example.org/c.png) ![b](<https://example.org/?I am leaving>)");
  expect(page.querySelector("img")).toBeNull();
  expect(page.textContent).toContain("I%20am%20leaving");
  expect(notesWebPicture).not.toHaveBeenCalled();
  const [button, another] = page.querySelectorAll("button");
  expect(another).toBeUndefined();
  // The async `act` waits for the picture to arrive and be drawn. `WebPicture` then keeps it in
  // `seen` beyond this test, so a later test in this file with the same address would get no
  // button.
  await act(async () => button!.click());
  expect(notesWebPicture.mock.calls).toEqual([["https://example.org/c.png"]]);
  expect(page.querySelector("img")?.getAttribute("src")).toMatch(/^data:/);
});
