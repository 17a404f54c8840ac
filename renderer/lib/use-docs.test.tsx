import { expect, test } from "vitest";
import type { Document } from "../../shared/documents.ts";
import { aDocument, createFakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { held, mountPage } from "../../tests/stand-ins/page.tsx";
import { useDocs } from "./use-docs.ts";

function Titles({ types = ["note"] }: { types?: string[] }) {
  const { docs, error } = useDocs([...types]);
  return (
    <p>
      {docs.map((doc) => doc.id).join(" ")} {error}
    </p>
  );
}

test("a late answer or failure never replaces a newer one", async () => {
  const bridge = createFakeBridge();
  const asked = [held<Document[]>(), held<Document[]>(), held<Document[]>()];
  let next = 0;
  bridge.answer({ docsList: () => asked[next++]!.promise });
  const page = await mountPage(<Titles />, bridge);
  await page.settle(() => {
    bridge.push({ type: "docs-changed" });
    bridge.push({ type: "docs-changed" });
  });

  await page.settle(() => asked[2]!.resolve([aDocument({ type: "note", id: "new" })]));
  await page.settle(() => asked[0]!.resolve([aDocument({ type: "note", id: "old" })]));
  await page.settle(() => asked[1]!.reject(new Error("gone")));
  expect(page.text().trim()).toBe("new");
});

test("changes that come faster than they are read pile up no reads, and the last one is shown", async () => {
  const bridge = createFakeBridge();
  const asked: ReturnType<typeof held<Document[]>>[] = [];
  bridge.answer({
    docsList: () => {
      asked.push(held<Document[]>());
      return asked.at(-1)!.promise;
    },
  });
  const page = await mountPage(<Titles />, bridge);
  await page.settle(() => {
    for (let change = 0; change < 20; change++) bridge.push({ type: "docs-changed" });
  });
  expect(asked).toHaveLength(3);

  const answer = (at: number, id: string) =>
    page.settle(() => asked[at]!.resolve([aDocument({ type: "note", id })]));
  await answer(2, "during");
  expect(page.text().trim()).toBe("during");
  expect(asked).toHaveLength(4);
  await answer(3, "after");
  expect(page.text().trim()).toBe("after");
  expect(asked).toHaveLength(4);
});

test("a failed read keeps the last list; types are joined in their order and read once", async () => {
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
