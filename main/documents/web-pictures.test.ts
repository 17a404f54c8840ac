/*
 * Checks that a script can't add web pictures from hosts outside its grant to a note, while its
 * other text and people's own pictures stay. `aNote` builds a note and an API whose grant names
 * one host, ok.test. The tests write through `call` as the script, and straight to the store as a
 * person.
 */
import { expect, test } from "vitest";
import { openTools } from "../../tests/stand-ins/tools.ts";
import { buildCapabilityApi } from "../sandbox/capability-api.ts";
import { toGrant } from "../sandbox/grants.ts";
import { withoutWebPictures } from "./web-pictures.ts";

/** A note that a person wrote, and a script that may write notes and reach one host. */
async function aNote(body: string) {
  const { store, toolSet } = await openTools();
  const { id } = store.create({ type: "note", title: "Diary", body });
  const api = buildCapabilityApi({
    grant: toGrant({ doc_types: ["note", "todo"], tools: ["note_update"], network: ["ok.test"] }),
    store,
    executeTool: (name, input) =>
      toolSet.tools.find((tool) => tool.name === name)!.execute(input, { taskId: "", callId: "" }),
    fetch: () => Promise.reject(new Error("no network")),
  });
  const call = (name: string, input: object) => api.get(name)!(input);
  // `body` is a function, so each check reads the note as it is at that moment.
  return { store, id, call, body: () => store.get(id)!.body };
}

const diagram = (text: string) => `\`\`\`mermaid\nflowchart TD\n${text}\n\`\`\``;
const PICTURE = "![Cat](https://far.test/cat.png)";

const refused: [name: string, before: string, after: string][] = [
  ["a picture", "", "![](https://far.test/secret)"],
  ["one without a scheme", "", "![](//far.test/secret)"],
  ["one spelt with entities", "", "![](&#47;&#47;far.test/secret)"],
  ["one behind the granted name", "", "![](https://ok.test@far.test/secret)"],
  ["one with brackets in its text", "", "![a [b] `]`](https://far.test/secret)"],
  ["a definition for a picture", "![r]", "![r]\n\n> [r]:\n> <https://far.test/secret>"],
  ["a picture for a definition", "[r]: //far.test/secret", "![r]\n\n[r]: //far.test/secret"],
  ["a link made a picture", "[a](https://far.test/secret)", "![a](https://far.test/secret)"],
  ["a longer address", PICTURE, PICTURE.replace(".png", ".png?secret")],
  ["a tag", "", '<div><img\nsrc = "/\n/far.test/secret">'],
  ["a second source", "", '<picture><source srcset="https://ok.test/ 1x, //far.test/secret 2x">'],
  ["a tag in pasted letters", "", `<div><img data:;base64,/src=//134744072/${"a".repeat(2000)}>`],
  ["the paint of a drawing", "", '<svg><rect fill="\\75rl(//far.test/secret)"/></svg>'],
  ["a diagram", "", diagram('A@{ img: "https://far.test/secret" }')],
  ["a diagram with escapes", "", diagram('A@{ img: "\\x2f\\x2ffar.test/secret" }')],
  ["a diagram in tags", "", '<pre><code class="language-merm&#97;id">flowchart TD</code></pre>'],
];

test.each(refused)("a script can't send a note's text away by %s", async (_, before, after) => {
  const { store, id, call, body } = await aNote(before);
  for (const tool of ["store_update", "note_update"]) {
    await call(tool, { id, body: after });
    // The script's words must survive. Two rows have no "secret": the pasted letters are
    // recognised by "src=", and the diagram in tags by "flowchart".
    expect(body()).toMatch(/secret|flowchart|src=/);
    const written = { type: "note", body: body(), bodyBefore: () => before };
    // Checking the stored text again, with the same host allowed, must change nothing.
    expect(withoutWebPictures(written, ({ hostname }) => hostname === "ok.test")).toBe(body());
    // The second tool needs the same earlier text, because whatever was there before is accepted.
    store.update(id, { body: before });
  }
});

test("a picture that a script may not fetch is a link, and the rest stays", async () => {
  const { call, body, id } = await aNote(PICTURE);
  const [dog, fish] = ["![Dog](https://far.test/dog)", "![](https://far.test/fish)"];
  await call("store_update", { id, body: `${PICTURE}\n\n${dog} and ${fish}` });
  // The fish has no description, so its address becomes the text of the link.
  const links = "[Dog](https://far.test/dog) and [https://far.test/fish](https://far.test/fish)";
  expect(body()).toBe(`${PICTURE}\n\n${links}`);
});

test.each([
  "a line, and a [link](https://far.test/a?src=b&c)",
  "![](https://ok.test/chart.png) <img src='https://ok.test/chart.png'>",
  `![](data:image/png;base64,${"A".repeat(2000)}==)`,
  "Done![[Plan]] `vec![1]`",
  `${diagram("A[in/out] --> B[one<br>two\\nthree]\nstyle A fill:#f9f;")}\n\nhttps://far.test`,
])("beside people's web pictures, a script appends case %#", async (append) => {
  // All of these lead outside the grant, but they were there before, so they must not block or
  // alter what is appended. In the appended diagram, "#f9f;" looks like an entity and is accepted
  // as a colour.
  const before = [
    PICTURE,
    '![Dog][dog] <img src="https://far.test/bird.png">',
    diagram('A@{ img: "https://far.test/fish.png" }'),
    "[dog]: https://far.test/dog.png",
  ].join("\n\n");
  const { id, call, body } = await aNote(before);
  await call("note_update", { id, append });
  expect(body()).toBe(`${before}\n\n${append}`);
});

test("other texts, and what others write on hearing of a script's change, keep their pictures", async () => {
  const { store, id, call, body } = await aNote("");
  const stop = store.onChange(() => {
    // Without this, the update below would call the listener again.
    stop();
    store.update(id, { body: PICTURE });
  });
  await call("store_create", { type: "todo", title: "Feed", body: PICTURE });
  expect(body()).toBe(PICTURE);
  expect(store.create({ type: "note", title: "Mine", body: PICTURE }).body).toBe(PICTURE);
});
