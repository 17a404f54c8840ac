/*
 * Mounts small components on a fake bridge and checks which reads the hooks ask for and what the
 * page then shows. A pushed docs-changed event sets a reader going, and the recorded requests tell
 * whether it read whole lists, named documents or nothing. The tests about opening again put a
 * KeptLists provider around the list, so that its reader can leave its state there when the
 * component goes.
 */
import { useState } from "react";
import { expect, test } from "vitest";
import type { Document } from "../../shared/documents.ts";
import { aDocument, createFakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { held, mountPage } from "../../tests/stand-ins/page.tsx";
import { KeptLists, useKeptLists } from "./kept-lists.ts";
import { useDocHeads, useDocs } from "./use-docs.ts";

function Titles({ types = ["note"] }: { types?: string[] }) {
  // The copy is a new array on every drawing. The hook compares the joined names, so it keeps its
  // reader. If it compared arrays, each answer would draw anew, make another reader and read again
  // without end.
  const { docs, error } = useDocs([...types]);
  return (
    <p>
      {docs.map((doc) => doc.id).join(" ")} {error}
    </p>
  );
}

test("changes that come faster than they are read pile up no reads, and the last one is shown", async () => {
  const bridge = createFakeBridge();
  const asked: ReturnType<typeof held<Document[]>>[] = [];
  bridge.answer({
    docsList: () => {
      // Each request waits for its own promise, so the test decides when a read ends.
      asked.push(held<Document[]>());
      return asked.at(-1)!.promise;
    },
  });
  const page = await mountPage(<Titles />, bridge);
  await page.settle(() => {
    for (let change = 0; change < 20; change++) bridge.push({ type: "docs-changed" });
  });
  // The first read is still open, so the twenty changes were only noted.
  expect(asked).toHaveLength(1);

  const answer = (at: number, id: string) =>
    page.settle(() => asked[at]!.resolve([aDocument({ type: "note", id })]));
  await answer(0, "during");
  expect(page.text().trim()).toBe("during");
  // The answer let the loop go round again: twenty changes have become one second read.
  expect(asked).toHaveLength(2);
  await answer(1, "after");
  expect(page.text().trim()).toBe("after");
  expect(asked).toHaveLength(2);
});

test("a change asks only for the documents it names, and not at all for other types", async () => {
  // Takes one digit only, as the zero before it is fixed. The times are compared as text.
  const at = (minute: number) => `2026-03-02T08:0${minute}:00.000Z`;
  const note = (id: string, minute: number) =>
    aDocument({ type: "note", id, updatedAt: at(minute) });
  const bridge = createFakeBridge([note("c", 3), note("b", 2), note("a", 1)]);
  const page = await mountPage(<Titles />, bridge);
  const change = (types: string[], ids: string[]) =>
    page.settle(() => bridge.push({ type: "docs-changed", changed: { types, ids } }));

  // The type isn't one of the list's, so the single call below is still the first read.
  await change(["todo"], ["milk"]);
  expect(bridge.calls).toHaveLength(1);

  // The answer for these three ids lacks b, which is therefore dropped. The rest is sorted by
  // time: a at minute 5, new at 4, and c, which was not read again, at 3.
  bridge.docs.delete("b");
  bridge.docs.set("a", note("a", 5));
  bridge.docs.set("new", note("new", 4));
  await change(["note"], ["a", "b", "new"]);
  expect(page.text().trim()).toBe("a new c");
  // The hook also sends withoutBody and limit as undefined, which toEqual passes over.
  expect(bridge.calls.at(-1)!.args).toEqual([{ type: "note", ids: ["a", "b", "new"] }]);

  // If a read fails, the next one also gets what it missed.
  bridge.answer({ docsList: () => Promise.reject(new Error("busy")) });
  await change(["note"], ["c"]);
  bridge.answer({ docsList: () => [note("whole", 1)] });
  // The failure dropped the known lists, so the request has no ids although the change names a.
  await change(["note"], ["a"]);
  expect(bridge.calls.at(-1)!.args).toEqual([{ type: "note" }]);
  expect(page.text().trim()).toBe("whole");
});

test("a failed read keeps the last list; types are joined in their order and read once", async () => {
  // The documents are given in the opposite order, so that only the order of the types can put a1
  // first.
  const docs = [aDocument({ type: "b", id: "b1" }), aDocument({ type: "a", id: "a1" })];
  const bridge = createFakeBridge(docs);
  const page = await mountPage(<Titles types={["a", "b"]} />, bridge);
  expect(page.text().trim()).toBe("a1 b1");
  expect(bridge.calls).toHaveLength(2);

  bridge.answer({
    docsList: () => {
      throw new Error("closed");
    },
  });
  await page.settle(() => bridge.push({ type: "docs-changed" }));
  expect(page.text().trim()).toBe("a1 b1 closed");
});

test("a list of the latest is read anew, for a deletion lets an older one move up", async () => {
  function Latest() {
    return <p>{useDocHeads("note", 1).docs.map((doc) => doc.id)}</p>;
  }
  const bridge = createFakeBridge(["new", "old"].map((id) => aDocument({ type: "note", id })));
  const page = await mountPage(<Latest />, bridge);
  expect(page.text()).toBe("new");
  bridge.docs.delete("new");
  const changed = { types: ["note"], ids: ["new"] };
  // The change names just one document, but a list with a limit is read whole. Merging the answer
  // for that id alone would leave the list empty.
  await page.settle(() => bridge.push({ type: "docs-changed", changed }));
  expect(page.text()).toBe("old");
});

/**
 * The map of kept lists belongs to this component, which stays mounted while the button takes the
 * list away and brings it back.
 */
function Frame() {
  const [shown, setShown] = useState(true);
  return (
    <KeptLists value={useKeptLists()}>
      <button onClick={() => setShown(!shown)}>Panel</button>
      {shown && <Titles />}
    </KeptLists>
  );
}

test("a screen that is opened again has its list at once, and reads only what changed meanwhile", async () => {
  const bridge = createFakeBridge([
    aDocument({ type: "note", id: "b" }),
    aDocument({ type: "note", id: "c" }),
  ]);
  const page = await mountPage(<Frame />, bridge);
  await page.click("Panel");
  bridge.docs.delete("c");
  await page.settle(() =>
    bridge.push({ type: "docs-changed", changed: { types: ["note"], ids: ["c"] } }),
  );
  // With the panel closed no reader is running, so the change is noted with the kept list and read
  // on the next opening.
  expect(bridge.calls).toHaveLength(1);

  await page.click("Panel");
  expect(page.root.querySelector("p")!.textContent.trim()).toBe("b");
  expect(bridge.calls.map(({ args }) => args[0])).toEqual([
    { type: "note" },
    { type: "note", ids: ["c"] },
  ]);
});

test("a screen that is opened again gets the very list it left, and a new one after a change", async () => {
  const bridge = createFakeBridge();
  bridge.answer({ docsList: () => [aDocument({ type: "note", id: "a" })] });
  const seen: unknown[] = [];
  function Screen() {
    // Every drawing adds its array, so the last entry is the list now on the screen.
    seen.push(useDocs("note").docs);
    return null;
  }
  function Frame() {
    const kept = useKeptLists();
    const [isOpen, setOpen] = useState(true);
    return (
      <KeptLists value={kept}>
        <button onClick={() => setOpen(!isOpen)} />
        {isOpen && <Screen />}
      </KeptLists>
    );
  }
  const page = await mountPage(<Frame />, bridge);
  const press = () => page.settle(() => document.querySelector("button")!.click());
  const left = seen.at(-1);
  await press();
  await press();
  // Compares identity, not content. An opened screen first draws the empty list and gets the kept
  // one in a layout effect, so only the last entry counts.
  expect(seen.at(-1)).toBe(left);
  // Names no documents, so all is read, and even an equal answer makes a new array.
  await page.settle(() => bridge.push({ type: "docs-changed" }));
  expect(seen.at(-1)).not.toBe(left);
});
