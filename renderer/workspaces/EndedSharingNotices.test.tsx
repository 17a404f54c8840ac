import { expect, test } from "vitest";
import { createFakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { mountPage } from "../../tests/stand-ins/page.tsx";
import { EndedSharingNotices } from "./EndedSharingNotices.tsx";

test("what ended in a workspace is told whenever that one is open, with a way to write on", async () => {
  const ended = {
    collectionId: "c1",
    title: "Recipes",
    kind: "folder",
    email: "ada@example.org",
  } as const;
  const bridge = createFakeBridge([], { sharesEnded: () => [] });
  const page = await mountPage(
    <EndedSharingNotices
      workspaces={[]}
      account={null}
      onChanged={async () => {}}
      onMembers={() => {}}
    />,
    bridge,
  );
  expect(page.text()).toBe("");

  bridge.answer({ sharesEnded: () => [ended] });
  await page.settle(() => bridge.push({ type: "workspace-switched", activeId: "home" }));
  expect(page.text()).toContain("You and ada@example.org no longer share “Recipes”.");
  expect(page.text()).toContain("copy it to another workspace");
});

test("nobody is invited again by a click that was meant for something else", async () => {
  const people = [{ email: "ben@example.org", role: "editor" as const }];
  const bridge = createFakeBridge([], {
    sharesEnded: () => [{ collectionId: "c1", title: "Recipes", people }],
    shareAddPerson: () => ({ kind: "folder", docId: "f", collectionId: "c2", people: [] }),
    shareEndedRead: () => {},
  });
  const page = await mountPage(
    <EndedSharingNotices
      workspaces={[]}
      account={null}
      onChanged={async () => {}}
      onMembers={() => {}}
    />,
    bridge,
  );
  const invited = () => bridge.calls.filter(({ key }) => key === "shareAddPerson").length;
  await page.click("Share again and invite them");
  expect(page.text()).toContain("Share it again with ben@example.org?");
  await page.click("Share again");
  expect(invited()).toBe(0);
  await page.settle(() => new Promise((done) => setTimeout(done, 1100)));
  await page.click("Share again");
  expect(invited()).toBe(1);
});
