// A workspace is deleted on one computer while the other is away for so long that the server
// has forgotten what was written in it.

import { afterAll, expect, test } from "vitest";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, household } from "../stand-ins/device.ts";

// The host reads its address while it loads.
const server = await startTestServer();
process.env.ASSISTANT_SERVER_URL = server.url;
const { startHost } = await import("../../main/host/start.ts");
afterAll(() => server.close());

const cases = [
  { name: "new words bring it back, and both computers say so", writes: true },
  { name: "it goes without any, and its window moves on", writes: false },
];
for (const { name, writes } of cases) {
  test(`a workspace deleted during a long absence: ${name}`, async () => {
    const home = household(server, startHost);
    const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
    const created = await laptop.page.workspaceCreate({ name: "Novel" });
    const id = created.status === "open" ? created.activeId : "";
    await laptop.page.docsCreate({ type: "note", title: "Chapter 1" });
    await eventually(() => desk.page.workspaceSwitch(id));
    await eventually(async () => expect(await desk.titles()).toEqual(["Chapter 1"]));

    const fault = { status: 503 };
    const mend = server.fail(/\/v1\//, fault, { times: 1e9, device: desk.deviceId });
    if (writes) await desk.page.docsCreate({ type: "note", title: "Chapter 2" });
    await desk.quit();
    await laptop.page.workspaceSwitch("default");
    await laptop.page.workspaceDelete(id);
    const { accountId } = await laptop.page.syncNow();
    server.pruneLog(accountId!, id, 1e9);
    mend();
    await desk.start();

    const names = writes ? ["Family", "Novel"] : ["Family"];
    await eventually(async () => {
      for (const { page } of [laptop, desk]) {
        await page.syncNow();
        expect((await page.workspacesList()).map((workspace) => workspace.name)).toEqual(names);
      }
      const { news = [] } = await desk.page.workspaceState();
      expect(news.join()).toContain(writes ? "It stays" : "was deleted on another");
    });
    expect(await desk.titles()).toEqual(writes ? ["Chapter 1", "Chapter 2"] : []);
    const told = (await laptop.page.workspaceState()).news?.join();
    expect(told?.includes("is back") ?? false).toBe(writes);
    await home.close();
  });
}
