import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startTestServer } from "../stand-ins/account-server.ts";
import { HostProcess } from "../stand-ins/host-processes.ts";
import { randomFrom } from "../stand-ins/random.ts";

const NUMBERS = [0, -1, 0.5, 7, 1e6, 2 ** 53, 1e300, null];
const TEXTS = ["", "../../x", "default", "_registry", "AAAA", "not base64!", "active", "owner"];

/** Passes on all requests. Once it begins to lie, it changes the server's answers. */
async function startLiar(target: string, seed: number) {
  const random = randomFrom(seed);
  const pick = <T>(items: readonly T[]): T => items[Math.floor(random() * items.length)]!;
  const heard: unknown[] = [];
  const sent: string[] = [];
  const liar = { url: "", isLying: false, sent, close: () => {} };

  const twist = (value: unknown): unknown => {
    if (random() < 0.02) return pick([undefined, null, [], {}, pick(heard)]);
    if (Array.isArray(value)) {
      const items = value.map(twist);
      if (random() < 0.2) items.reverse();
      if (random() < 0.2) items.push(...items, pick(heard));
      return items;
    }
    if (typeof value === "object" && value !== null) {
      heard.push(value);
      return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, twist(part)]));
    }
    if (random() > 0.15) return value;
    return typeof value === "number" ? pick([...NUMBERS, value + 1, value - 1]) : pick(TEXTS);
  };

  const pass = async (request: IncomingMessage) => {
    let body = "";
    for await (const piece of request) body += String(piece);
    sent.push(body);
    const { "content-type": type = "application/json", authorization } = request.headers;
    const response = await fetch(target + request.url, {
      method: request.method,
      headers: { "content-type": type, ...(authorization && { authorization }) },
      ...(body && { body }),
    });
    const text = await response.text();
    // Without a valid session nothing else could be tested.
    const isLie = liar.isLying && !/refresh|logout/.test(request.url!);
    return {
      status: response.status,
      text: isLie ? JSON.stringify(twist(JSON.parse(text))) : text,
    };
  };
  const http = createServer((request, response) => {
    pass(request).then(
      ({ status, text }) => response.writeHead(status).end(text ?? "null"),
      () => response.destroy(),
    );
  });
  await new Promise<void>((resolve) => http.listen(0, "127.0.0.1", resolve));
  liar.url = `http://127.0.0.1:${(http.address() as AddressInfo).port}`;
  liar.close = () => void http.close().closeAllConnections();
  return liar;
}

test.each([1, 2])(
  "whatever a server says, it reads nothing, and the device deletes nothing and goes on, lies %i",
  async (seed) => {
    const server = await startTestServer();
    const liar = await startLiar(server.url, seed);
    const profile = mkdtempSync(join(tmpdir(), "lied-to-"));
    const environment = { ...server.settings, ASSISTANT_SERVER_URL: liar.url };
    const start = () => HostProcess.start({ profile, email: "ada@home.example", environment });
    let host = await start();
    try {
      await host.page.accountSignInWithGoogle({ deviceName: "laptop" });
      await host.page.accountSetupVault();
      const { activeId } = (await host.page.workspaceCreate({ name: "Work" })) as {
        activeId: string;
      };
      const titles = Array.from({ length: 10 }, (_, note) => `Secret ${note}`);
      for (const title of titles) await host.page.docsCreate({ type: "note", title });
      await host.page.syncNow();
      const workspaces = (await host.page.workspacesList()).map(({ id }) => id).sort();

      liar.isLying = true;
      for (let round = 0; round < 25; round++) {
        const title = `Secret ${titles.length}`;
        titles.push(title);
        await host.page.docsCreate({ type: "note", title });
        await host.page.syncNow();
        await host.page.sharedWorkspaceReconcile().catch(() => {});
        await host.page.sharesReconcile().catch(() => {});
        if (round % 10 !== 9) continue;
        await host.quit();
        host = await start();
        await host.page.workspaceSwitch(activeId);
      }
      const kept = await host.page.docsList({ type: "note" });
      expect(kept.map(({ title }) => title).sort()).toEqual(titles.sort());
      const listed = (await host.page.workspacesList()).map(({ id }) => id);
      expect(listed).toEqual(expect.arrayContaining(workspaces));
      expect(liar.sent.filter((body) => body.includes("Secret"))).toEqual([]);
    } finally {
      await host.quit();
      liar.close();
      await server.close();
      rmSync(profile, { recursive: true, force: true });
    }
  },
  180_000,
);
