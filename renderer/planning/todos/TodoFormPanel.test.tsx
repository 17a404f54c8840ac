import { expect, test } from "vitest";
import { aDocument, createFakeBridge } from "../../../tests/stand-ins/fake-bridge.ts";
import { mountPage } from "../../../tests/stand-ins/page.tsx";
import type { Document } from "../../../shared/documents.ts";
import type { TodoData } from "../../../shared/todos.ts";
import { sendUnsaved } from "../../lib/leaving.ts";
import { TodoFormPanel } from "./TodoFormPanel.tsx";

test("a tag that is still being typed when the window closes is kept with the rest", async () => {
  const todo = aDocument({ type: "todo", id: "call", data: { status: "open" } });
  const ignore = () => {};
  const page = await mountPage(
    <TodoFormPanel
      editing={todo as Document<TodoData>}
      isReadOnly={false}
      knownTags={[]}
      onClose={ignore}
      onError={ignore}
      onDelete={ignore}
    />,
    createFakeBridge([todo]),
  );
  const newTag = '[aria-label="New tag"]';
  document.querySelector<HTMLInputElement>(newTag)!.focus();
  await page.type(newTag, "home");
  // The browser leaves React no time to draw in between.
  await page.settle(sendUnsaved);
  expect(page.bridge.docs.get("call")!.tags).toEqual(["home"]);
});
