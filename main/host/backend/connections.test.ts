// With tool servers that others wrote, run as the application runs them.

import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ConnectionInfo, McpServerConfig } from "../../../shared/connections.ts";
import { startEverythingServer } from "../../../tests/stand-ins/everything-server.ts";
import { startModelServer, type ModelServer } from "../../../tests/stand-ins/model-server.ts";
import { backendOptions } from "../../../tests/stand-ins/workspace.ts";
import { FileCredentialStore } from "../../connections/credential-store.ts";
import { DesktopBackend } from "./backend.ts";

const MODULES = join(import.meta.dirname, "../../../node_modules/@modelcontextprotocol");

let folder: string;
let model: ModelServer;
let backend: DesktopBackend;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "connections-"));
  model = await startModelServer({ models: [{ id: "auto", owned_by: "route" }] });
  await open();
});

afterEach(async () => {
  await backend.close();
  await model.close();
  rmSync(folder, { recursive: true });
});

async function open(key?: Uint8Array) {
  const options = backendOptions(folder, {
    credentials: new FileCredentialStore(join(folder, "mcp-credentials.json")),
    ...(key && { encryption: { key } }),
  });
  options.settings.update({
    servers: [{ id: "own", name: "Own", url: model.url, models: [] }],
    activeModel: { serverId: "own", modelId: "" },
    autoContext: false,
  });
  backend = await DesktopBackend.create(options);
}

const everything: McpServerConfig = {
  id: "everything",
  label: "Everything",
  transport: {
    type: "stdio",
    command: process.execPath,
    args: [join(MODULES, "server-everything/dist/index.js"), "stdio"],
  },
};

/** A server of one line of code. */
function script(id: string, code: string): McpServerConfig {
  return {
    id,
    label: id,
    transport: { type: "stdio", command: process.execPath, args: ["-e", code] },
  };
}

function rowOf(rows: ConnectionInfo[], id: string): ConnectionInfo {
  return rows.find((row) => row.id === id)!;
}

/** What the model was answered when it loaded and called this tool. */
async function called(name: string, args: Record<string, unknown>): Promise<string> {
  model.reply(
    { calls: [{ name: "load_tools", arguments: { names: [name] } }] },
    { calls: [{ name, arguments: args }] },
    { text: "Done." },
  );
  const { id } = await backend.chat.send({ text: "Use it" });
  const results = backend.chat.transcript(id).messages.filter(({ role }) => role === "tool");
  return results.at(-1)!.content!;
}

test("the assistant uses the tools of a local server, also after a restart", async () => {
  const rows = await backend.connections.add({ config: everything });
  expect(rowOf(rows, "everything")).toMatchObject({ status: "connected", error: null });
  expect(await called("mcp__everything__echo", { message: "hello" })).toContain("hello");
  expect(
    await called("mcp__everything__get-structured-content", { location: "Chicago" }),
  ).toContain("temperature");

  await backend.close();
  await open();
  await vi.waitFor(async () => {
    expect(rowOf(await backend.connections.list(), "everything").status).toBe("connected");
  }, 10_000);
  expect(await called("mcp__everything__get-sum", { a: 2, b: 40 })).toContain("42");
});

test("the assistant reads a folder through the file server, and nothing beside it", async () => {
  const shared = join(folder, "shared");
  await backend.connections.add({
    config: {
      id: "files",
      label: "Files",
      transport: {
        type: "stdio",
        command: process.execPath,
        args: [join(MODULES, "server-filesystem/dist/index.js"), folder],
      },
    },
  });
  writeFileSync(shared, "Buy tea");
  expect(await called("mcp__files__read_text_file", { path: shared })).toContain("Buy tea");
  expect(await called("mcp__files__read_text_file", { path: "/etc/hostname" })).toContain("error");
});

test("a remote server is used with its key, over both transports", async () => {
  for (const [id, sse] of [
    ["remote", false],
    ["older", true],
  ] as const) {
    await using server = await startEverythingServer(sse ? "sse" : "streamableHttp");
    const rows = await backend.connections.add({
      config: {
        id,
        label: id,
        transport: { type: "http", url: server.url, sse },
        auth: { kind: "apiKey" },
      },
      secret: "key-of-mine",
    });
    expect(rowOf(rows, id)).toMatchObject({ status: "connected", hasSecret: true });
    expect(await called(`mcp__${id}__echo`, { message: "far away" })).toContain("far away");
    await backend.connections.disconnect(id);
  }
});
