/*
 * Mounts formatted texts on a page and checks what ends up in the DOM: which elements and links
 * exist, which days list items carry, and when the text is left as written.
 */
import { expect, test } from "vitest";
import { mountPage } from "../../tests/stand-ins/page.tsx";
import { NoteMarkdown } from "../notes/render/NoteMarkdown.tsx";
import { MarkdownText } from "./MarkdownText.tsx";

async function drawn(text: string): Promise<HTMLElement> {
  return (await mountPage(<MarkdownText text={text} />)).root;
}

test("nothing a model writes runs, loads or leads into the application", async () => {
  const page = await drawn(`<script>alert(1)</script> <img src=x onerror=alert(1)>

[run](javascript:alert(1)) [data](data:text/html,hi) [file](file:///etc/passwd) [here](settings)

![secret](https://evil.example/?q=diary)

[web](https://example.com) <me@example.com>`);

  expect(page.querySelectorAll("script, img, iframe")).toHaveLength(0);
  expect(page.textContent).toContain("<script>alert(1)</script>");
  const links = [...page.querySelectorAll("a")].map((link) => [
    link.textContent,
    link.getAttribute("href"),
  ]);
  // The whole list is compared, so the script, data, file and relative links above must have lost
  // their anchors, not just their addresses.
  expect(links).toEqual([
    // A picture would be loaded at once and could send data in its address. A link does nothing
    // until the user clicks it.
    ["secret", "https://evil.example/?q=diary"],
    ["web", "https://example.com"],
    ["me@example.com", "mailto:me@example.com"],
  ]);
});

test("an answer and a note show the days that are written there", async () => {
  // Plain markdown numbers a list from its first item, which would make the second one 14 instead
  // of 20.
  const text = "13. Mai A\n20. Mai B";
  for (const page of [await drawn(text), (await mountPage(<NoteMarkdown text={text} />)).root]) {
    expect([...page.querySelectorAll("li")].map(({ value }) => value)).toEqual([13, 20]);
  }
});

test("an answer that is still growing is drawn as far as it goes", async () => {
  // The code fence is never closed, so the last line still belongs to the code and must not be
  // read as a table.
  const page = await drawn("Here:\n\n```js\nconst a = 1;\n| not | a table");
  expect(page.querySelector("pre")?.textContent).toContain("| not | a table");
  expect((await drawn(" \n ")).textContent.trim()).toBe("");
});

test("an answer that is too deep to be read stands as it was written", async () => {
  // 3000 nested quotes. The exact comparison proves that no marker was consumed.
  const text = `Here it is:\n\n${"> ".repeat(3000)}`;
  expect((await drawn(text)).textContent).toBe(text);
});

test("a photo in a document is named, however many letters it has", async () => {
  // The result has to be the name alone. If the long address counted as nesting, the whole source
  // would be shown instead.
  const page = await drawn(`![Cat](data:image/png;base64,${"A".repeat(120_000)})`);
  expect(page.textContent).toBe("Cat");
});
