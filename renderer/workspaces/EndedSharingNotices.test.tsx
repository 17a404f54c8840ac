/*
 * Mounts the notices with no workspaces and no account, so whatever they show can come only from
 * the host's list of ended shares.
 */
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

  // Changing the answer alone shows nothing new. The pushed event makes the component ask again,
  // and as the share has no people, the text is the one for a receiver.
  bridge.answer({ sharesEnded: () => [ended] });
  await page.settle(() => bridge.push({ type: "workspace-switched", activeId: "home" }));
  expect(page.text()).toContain("You and ada@example.org no longer share “Recipes”.");
  expect(page.text()).toContain("copy it to another workspace");
});
