// The assistant's tools for workspaces, from the chat to the other person's device.

import { afterAll, afterEach, expect, test } from "vitest";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, household, type Device, type Household } from "../stand-ins/device.ts";
import { startModelServer } from "../stand-ins/model-server.ts";

// The host reads its server's address while it loads.
const server = await startTestServer();
// The host is loaded with a dynamic import below because a static import is evaluated before any
// statement of this file, and the address would not be set yet.
process.env.ASSISTANT_SERVER_URL = server.url;
const { startHost } = await import("../../main/host/start.ts");
const model = await startModelServer();
const homes: Household[] = [];

// Taking the homes out with splice empties the shared list, so a home is closed once and not again
// after the next test. This hook runs before afterAll, so homes close while both servers still
// answer.
afterEach(async () => {
  for (const home of homes.splice(0)) await home.close();
});
afterAll(async () => {
  await model.close();
  await server.close();
});

/** Somebody whose assistant makes the given calls. */
async function person(email: string) {
  const home = household(server, startHost, email);
  homes.push(home);
  const device = await home.device("laptop");
  await device.page.settingsUpdate({
    modelProvider: "server",
    servers: [{ id: "own", name: "Own", url: model.url, models: [], lastError: null }],
    activeModel: { serverId: "own", modelId: "stand-in" },
  });
  // Before something is shared, removed or left, the user is asked.
  device.page.onEvent((event) => {
    // useTool is still waiting for chatSend when a request arrives, so the approval has to come
    // from this handler and not from the test body.
    if (event.type === "grant-request") void device.page.grantRespond(event.id, true);
  });
  return { device, email, use: (tool: string, input: object) => useTool(device, tool, input) };
}

/**
 * Runs one tool through a whole chat: the first scripted reply makes the call, the second ends the
 * run with text. The model server is shared by all persons, so await each use before starting the
 * next.
 */
async function useTool({ page }: Device, name: string, input: object): Promise<unknown> {
  model.reply({ calls: [{ name, arguments: input }] }, { text: "Done." });
  const { id, status, error } = await page.chatSend({ text: name });
  expect({ status, error }).toEqual({ status: "completed", error: null });
  const { messages } = await page.transcriptGet(id);
  // This takes the first tool message of the transcript, which is the right one only while a
  // chatSend without an id begins a fresh conversation.
  const { content } = messages.find(({ role }) => role === "tool")!;
  try {
    return JSON.parse(content!);
  } catch {
    return content;
  }
}

test("the assistant shares a new workspace with somebody, whose assistant joins it", async () => {
  const ada = await person("ada@home.example");
  const ben = await person("ben@home.example");

  const created = await ada.use("workspace_create", { name: "Garden club", invite: [ben.email] });
  expect(created).toMatchObject({ sharing: "shared-by-you", invited: [ben.email] });
  const { id } = created as { id: string };
  // The refusal comes back as the tool's result, not as a failed chat: useTool has already checked
  // that the run completed without an error.
  const plant = await ada.use("todo_add", { title: "Plant roses", space: "garden club" });
  expect(plant).toMatchObject({ error: expect.stringContaining("is another workspace") });
  expect(await ada.use("workspace_members", { workspace: "garden club" })).toMatchObject({
    people: [{ email: ada.email, role: "owner", you: true }],
    invited: [{ email: ben.email }],
  });

  expect(await ben.use("workspace_list", {})).toMatchObject({
    invites: [{ workspace: "Garden club", from: ada.email }],
  });
  const joined = await ben.use("workspace_join", { invite: ada.email });
  expect(joined).toMatchObject({ workspace: "Garden club", sharing: "joining" });
  // Joining goes on after the tool has answered "joining", so the list is asked again until the
  // state changes.
  await eventually(async () => {
    const { workspaces } = (await ben.use("workspace_list", {})) as { workspaces: object[] };
    expect(workspaces).toContainEqual(expect.objectContaining({ sharing: "shared-with-you" }));
  });
  const { page } = ben.device;
  expect((await page.workspaceState()).activeId).toBe("default");
  // His assistant also answers in that workspace.
  await page.workspaceSwitch((await page.workspacesList()).find(({ shared }) => shared)!.id);
  expect(await ben.use("todo_list", {})).toEqual({ todos: [] });
  await page.workspaceSwitch("default");

  // The address is given in capitals but the answer must carry it as Ben registered it, so the
  // match has to ignore case.
  const address = ben.email.toUpperCase();
  expect(
    await ada.use("workspace_remove_member", { workspace: id, person: address }),
  ).toMatchObject({
    removed: ben.email,
  });
  // Removal reaches Ben's device later, and he keeps the workspace under its name as a private
  // one.
  await eventually(async () => {
    const { workspaces } = (await ben.use("workspace_list", {})) as { workspaces: object[] };
    expect(workspaces).toContainEqual(
      expect.objectContaining({ name: "Garden club", sharing: "private" }),
    );
  });
  expect(await ada.use("workspace_unshare", { workspace: id })).toMatchObject({
    sharing: "private",
  });
});
