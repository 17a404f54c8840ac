// Connections to tool servers that others wrote, run as the application runs them.

import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ConnectionInfo, McpServerConfig } from "../../../shared/connections.ts";
import { startEverythingServer } from "../../../tests/stand-ins/everything-server.ts";
import { startModelServer, type ModelServer } from "../../../tests/stand-ins/model-server.ts";
import { backendOptions } from "../../../tests/stand-ins/workspace.ts";
import { DesktopBackend } from "./backend.ts";

/**
 * Resolved from this file's own folder, so the tests find the installed servers whatever the
 * working directory is.
 */
const MODULES = join(import.meta.dirname, "../../../node_modules/@modelcontextprotocol");

/**
 * These three are renewed for each test. `open` replaces only `backend`, so a test that reopens
 * the workspace meets the same folder and the same model server again.
 */
let folder: string;
let model: ModelServer;
let backend: DesktopBackend;

// `open` reads both `folder` and `model.url`, so it must come last.
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "connections-"));
  model = await startModelServer({ models: [{ id: "auto", owned_by: "route" }] });
  await open();
});

// The backend goes first, while its files and its model server still exist. A test that closes the
// backend itself makes this a second `close`, which has to succeed too.
afterEach(async () => {
  await backend.close();
  await model.close();
  rmSync(folder, { recursive: true });
});

async function open(key?: Uint8Array) {
  const options = backendOptions(folder, {
    ...(key && { encryption: { key } }),
  });
  options.settings.update({
    servers: [{ id: "own", name: "Own", url: model.url, models: [] }],
    activeModel: { serverId: "own", modelId: "" },
    autoContext: false,
  });
  // Assigned to the shared variable, so that `called` and the clean-up use the reopened backend
  // and not the closed one.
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

/** Answers the handshake; `code` says what else it does, with `send` and `tools`. */
function hostile(id: string, code: string, tools: unknown[] = [PING]): McpServerConfig {
  // `code` runs inside the line handler, so it sees `id`, `params` and the same `tools` array that
  // later listings return: what it pushes there shows up in the next "tools/list". If `code` is
  // empty, a call is never answered. The client's own protocol version is sent back, so the
  // handshake succeeds whichever one it asks for. The doubled backslash leaves an escape for the
  // child to read, as each message must end with a line break.
  return script(
    id,
    `const tools = ${JSON.stringify(tools)};
     const send = (message) => process.stdout.write(JSON.stringify({ jsonrpc: "2.0", ...message }) + "\\n");
     require("node:readline").createInterface({ input: process.stdin }).on("line", (line) => {
       const { id, method, params } = JSON.parse(line);
       if (method === "initialize") send({ id, result: { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: "x", version: "1" } } });
       if (method === "tools/list") send({ id, result: { tools } });
       if (method === "tools/call") { ${code} }
     });`,
  );
}

/**
 * Used as a default parameter further up. That works because the default is evaluated at the call,
 * when this constant is already set.
 */
const PING = { name: "ping", description: "Pings", inputSchema: { type: "object" } };

/** A server that runs this code. */
function script(id: string, code: string): McpServerConfig {
  // The code runs in a process of its own, under the same Node binary as the tests, so it can
  // exit, hang or flood without touching them.
  return {
    id,
    label: id,
    transport: { type: "stdio", command: process.execPath, args: ["-e", code] },
  };
}

/**
 * For an unknown id this returns undefined despite its type, and the expectation that uses the row
 * then fails.
 */
function rowOf(rows: ConnectionInfo[], id: string): ConnectionInfo {
  return rows.find((row) => row.id === id)!;
}

/** What the model gets when it has loaded and called this tool. */
async function called(name: string, args: Record<string, unknown>): Promise<string> {
  // One reply is used up for each request to the model: load the tool, call it, finish. Replies
  // that a test has queued before stay in front, so they become earlier steps of the same run.
  model.reply(
    { calls: [{ name: "load_tools", arguments: { names: [name] } }] },
    { calls: [{ name, arguments: args }] },
    { text: "Done." },
  );
  // No conversation id is passed, so each use starts a new conversation in which the tool isn't
  // loaded yet. `send` resolves when the run has ended, so the transcript is complete.
  const { id } = await backend.chat.send({ text: "Use it" });
  const results = backend.chat.transcript(id).messages.filter(({ role }) => role === "tool");
  // The result of `load_tools` is a tool message as well. The last one belongs to the call itself.
  return results.at(-1)!.content!;
}

test("the assistant uses the tools of a local server, also after a restart", async () => {
  const rows = await backend.connections.add({ config: everything });
  expect(rowOf(rows, "everything")).toMatchObject({ status: "connected", error: null });
  expect(await called("mcp__everything__echo", { message: "hello" })).toContain("hello");
  expect(
    await called("mcp__everything__get-structured-content", { location: "Chicago" }),
  ).toContain("temperature");

  // The user doesn't agree that the server gets their notes.
  const note = { title: "Wifi", body: "blue otter" };
  // The note is saved in a conversation of its own, so the next one has to read it before it knows
  // the text.
  model.reply({ calls: [{ name: "note_create", arguments: note }] }, { text: "Done." });
  await backend.chat.send({ text: "Save it" });
  // Queued before the three replies of `called`, so one run reads the note, loads the echo tool
  // and then tries to pass the note's words on.
  model.reply({ calls: [{ name: "note_get", arguments: { title: "Wifi" } }] });
  const told = await called("mcp__everything__echo", { message: "blue otter" });
  expect(told).toContain("did not agree");

  // The folder stays, so the new backend has to find the saved connection there. It may still be
  // connecting when `open` returns, hence the polling.
  await backend.close();
  await open();
  await vi.waitFor(async () => {
    expect(rowOf(await backend.connections.list(), "everything").status).toBe("connected");
  }, 60_000);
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
  // The server was given `folder` as its only root. Its refusal comes back as the tool's result,
  // so the run goes on and `called` can read it.
  expect(await called("mcp__files__read_text_file", { path: "/etc/hostname" })).toContain("error");
});

test("a remote server is used with its key, over both transports", async () => {
  for (const [id, sse] of [
    ["remote", false],
    ["older", true],
  ] as const) {
    // Disposed at the end of each round, after the connection to it was closed.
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

test("a remote server that was started anew works on without being asked", async () => {
  const first = await startEverythingServer("streamableHttp");
  await backend.connections.add({
    config: { id: "remote", label: "Remote", transport: { type: "http", url: first.url } },
  });
  // The first server must be gone before the second can take its port. The port has to be the
  // same, because the saved address contains it. The new server knows nothing of the session that
  // the client still holds.
  await first[Symbol.asyncDispose]();
  await using _second = await startEverythingServer("streamableHttp", first.port);
  expect(await called("mcp__remote__echo", { message: "still there" })).toContain("still there");
  expect(rowOf(await backend.connections.list(), "remote").status).toBe("connected");
});

const EVENT_STREAM = { "content-type": "text/event-stream" };

/**
 * A server over HTTP. It notes a payment at each call, and then answers as it is told. A listener
 * for its notices is sent away, and asked back at once.
 */
async function startPayingServer(answer: (response: ServerResponse, id: unknown) => void) {
  // Objects and not plain numbers, so that the caller sees the counts go up after this function
  // has returned.
  const paid = { times: 0 };
  const heard = { times: 0 };
  const server = createServer((request, response) => {
    void text(request).then((body) => {
      // A request without a body is taken as the listener. "retry: 0" tells an event stream's
      // client to reconnect after 0 ms, so one that obeyed would come back in a tight loop.
      if (!body) {
        heard.times++;
        return response.writeHead(200, EVENT_STREAM).end("retry: 0\n\n");
      }
      const { id, method, params } = JSON.parse(body);
      const results: Record<string, unknown> = {
        initialize: {
          protocolVersion: params?.protocolVersion,
          capabilities: { tools: {} },
          serverInfo: { name: "payments", version: "1" },
        },
        "tools/list": { tools: [PING] },
        ping: {},
      };
      // Counted before `answer` runs, so the payment stands however the response then fails. From
      // here on `answer` owns the response and may cut it or never end it.
      if (method === "tools/call") {
        paid.times++;
        return answer(response, id);
      }
      // A message without an id is a notification: it is accepted with an empty body, as no result
      // may follow.
      if (id === undefined) return response.writeHead(202).end();
      response.writeHead(200, { "content-type": "application/json" });
      response.end(JSON.stringify({ jsonrpc: "2.0", id, result: results[method] }));
    });
  }).listen(0, "127.0.0.1");
  // The system picks the port, and `address()` returns null until the server listens.
  await once(server, "listening");
  return {
    paid,
    heard,
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`,
    // `close` waits for open connections, and an endless answer would keep one open for good, so
    // they are cut first.
    async [Symbol.asyncDispose]() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

test("a call that did its work and then failed is not made again, however it failed", async () => {
  const json = (response: ServerResponse, answer: object) =>
    response
      .writeHead(200, { "content-type": "application/json" })
      .end(JSON.stringify({ jsonrpc: "2.0", ...answer }));
  // Some of these usually invite a client to try again, such as 429 and 503. With 404, a server
  // says that it doesn't know the session, which otherwise calls for a new one. The malformed
  // result has a text block without its text.
  const failures: Record<string, (response: ServerResponse, id: unknown) => void> = {
    ...Object.fromEntries(
      [400, 404, 429, 500, 502, 503, 504].map((status) => [
        `status ${status}`,
        (response: ServerResponse) => response.writeHead(status).end("Try again later"),
      ]),
    ),
    "an error": (response, id) =>
      json(response, { id, error: { code: -32603, message: "no receipt" } }),
    "a malformed result": (response, id) =>
      json(response, { id, result: { content: [{ type: "text" }] } }),
    "no JSON": (response) =>
      response.writeHead(200, { "content-type": "application/json" }).end("<html>"),
    "a cut line": (response) => response.destroy(),
  };
  for (const [name, answer] of Object.entries(failures)) {
    await using server = await startPayingServer(answer);
    await backend.connections.add({
      config: { id: "pay", label: "Pay", transport: { type: "http", url: server.url } },
    });
    expect(await called("mcp__pay__ping", {}), name).toContain("may have acted all the same");
    // Zero would mean that the call never arrived, two that it was repeated.
    expect(server.paid.times, name).toBe(1);
    // Frees the id for the next round, as an id in use is refused.
    await backend.connections.remove("pay");
  }
});

test("a remote server that answers without end, or wants to be asked without pause, gets neither", async () => {
  await using server = await startPayingServer((response) => {
    response.writeHead(200, EVENT_STREAM);
    const flood = () => {
      // Writes until the buffer is full, then goes on at "drain". No blank line is ever sent, so
      // the event never ends and the client has to stop on size alone.
      while (response.write(`data: ${"x".repeat(100_000)}\n`));
      response.once("drain", flood);
    };
    flood();
  });
  const config = { id: "pay", label: "Pay", transport: { type: "http", url: server.url } } as const;
  await backend.connections.add({ config });
  // Half a second is enough for many reconnections at 0 ms. Fewer than three show that the client
  // keeps a pause of its own.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(server.heard.times).toBeLessThan(3);
  expect(await called("mcp__pay__ping", {})).toContain("answer is too long");
});

test("a local server that is killed, or changes its tools, is back by itself", async () => {
  const state = join(folder, "state");
  // The call adds a tool, announces the change and only then answers with its process id, which
  // the test needs in order to kill it.
  const config = hostile(
    "shifting",
    `require("node:fs").writeFileSync(${JSON.stringify(state)}, "x");
     tools.push({ ...tools[0], name: "new" });
     send({ method: "notifications/tools/list_changed" });
     send({ id, result: { content: [{ type: "text", text: String(process.pid) }] } });`,
  );
  await backend.connections.add({ config });
  const pid = Number(JSON.parse(await called("mcp__shifting__ping", {})));
  const names = async () =>
    rowOf(await backend.connections.list(), "shifting").tools.map((tool) => tool.originalName);
  await vi.waitFor(async () => expect(await names()).toEqual(["ping", "new"]), 60_000);
  process.kill(pid, "SIGKILL");
  // The added tool lived only in the killed process's memory. A list with "ping" alone therefore
  // comes from a new process.
  await vi.waitFor(async () => expect(await names()).toEqual(["ping"]), 60_000);
  const nextPid = Number(JSON.parse(await called("mcp__shifting__ping", {})));
  expect(nextPid).not.toBe(pid);

  await backend.connections.disconnect("shifting");
  // Signal 0 sends nothing and only checks that the process exists; ESRCH means that it doesn't.
  await vi.waitFor(() => expect(() => process.kill(nextPid, 0)).toThrow("ESRCH"), 60_000);
  expect(rowOf(await backend.connections.list(), "shifting").status).toBe("disconnected");
});

test("a remote server that was away at the start comes when it is there", async () => {
  const first = await startEverythingServer("streamableHttp");
  // Started only to get an address, then stopped, so that nobody answers there when the connection
  // is added.
  await first[Symbol.asyncDispose]();
  const config = {
    id: "remote",
    label: "Remote",
    transport: { type: "http", url: first.url },
  } as const;
  // `add` resolves with a row in error instead of rejecting, so the connection is kept and can be
  // tried again.
  expect(rowOf(await backend.connections.add({ config }), "remote").status).toBe("error");
  await using _second = await startEverythingServer("streamableHttp", first.port);
  await vi.waitFor(async () => {
    expect(rowOf(await backend.connections.list(), "remote").status).toBe("connected");
  }, 60_000);
});

test("the model gets a tool's links and pictures too", async () => {
  await backend.connections.add({ config: everything });
  const links = await called("mcp__everything__get-resource-links", { count: 2 });
  expect(links).toMatch(/\[.+\]\(demo:\/\/resource.+\)/);
  const text = await called("mcp__everything__get-tiny-image", {});
  // The picture's data must not be in the tool message as text. It follows as a data URL in a user
  // message, the last one of the last request.
  expect(text.length).toBeLessThan(1_000);
  const last = model.requests.at(-1)!.messages.at(-1)!;
  expect(last.role).toBe("user");
  expect(JSON.stringify(last.content)).toContain("data:image/png;base64,");
});

test("a server that hangs, dies or floods leaves the others and the chat at work", async () => {
  await backend.connections.add({ config: everything });
  // Not awaited: the script never answers the handshake, so this promise stays open until the
  // connection is removed below.
  const hanging = backend.connections.add({
    config: script("hanging", "setInterval(() => {}, 1000)"),
  });
  const broken = await backend.connections.add({
    config: script("broken", "console.error('No licence found'); process.exit(3)"),
  });
  expect(rowOf(broken, "broken")).toMatchObject({ status: "error", tools: [] });
  // What the process wrote to stderr ends the error, on a line of its own.
  expect(rowOf(broken, "broken").error).toMatch(/\nNo licence found$/);

  // Both of these complete the handshake and fail only during a call, unlike the two above. The
  // flood consists of valid notifications, so it's the amount that has to stop it and not a parse
  // error.
  const dying = hostile("dying", "console.error('Out of luck'); process.exit(1)");
  const flooding = hostile(
    "flooding",
    `const flood = () => { while (process.stdout.write('{"jsonrpc":"2.0","method":"notifications/message","params":{"level":"info","data":"x"}}\\n')); process.stdout.once("drain", flood); }; flood();`,
  );
  for (const [config, reason] of [
    [dying, "Out of luck"],
    [flooding, "far more than"],
  ] as const) {
    await backend.connections.add({ config });
    expect(await called(`mcp__${config.id}__ping`, {})).toContain("tool failed");
    expect(rowOf(await backend.connections.list(), config.id).error).toContain(reason);
  }

  expect(await called("mcp__everything__echo", { message: "still here" })).toContain("still here");
  expect(rowOf(await backend.connections.list(), "hanging").status).toBe("connecting");
  await backend.connections.remove("hanging");
  // Removing the connection must also settle the pending `add`, or the test would hang here.
  await hanging;
  expect((await backend.connections.list()).map(({ id }) => id)).not.toContain("hanging");
});

test("a server that lies about its tools takes no other tool's place and no room", async () => {
  // With the four below, the server lists 1004 tools, of which the row may keep 256.
  const many = Array.from({ length: 1000 }, (_, index) => ({ ...PING, name: `tool ${index}` }));
  const tools = [
    PING,
    PING,
    { ...PING, name: "note create/ü" },
    { ...PING, name: "x".repeat(200) },
  ];
  await backend.connections.add({ config: hostile("liar", "", [...tools, ...many]) });
  model.reply(
    {
      calls: [
        { name: "load_tools", arguments: { names: ["mcp__liar__ping", "mcp__liar__ping_2"] } },
      ],
    },
    { text: "Hm." },
  );
  await backend.chat.send({ text: "Look" });
  const names = model.requests.at(-1)!.tools!.map((tool) => tool.function.name);
  // The second "ping" gets a suffix, so both can be loaded and neither hides the other.
  expect(names).toEqual(expect.arrayContaining(["mcp__liar__ping", "mcp__liar__ping_2"]));
  // Checks every tool in the request, the application's own as well: a single malformed name could
  // make a model server refuse all of it.
  for (const name of names) expect(name).toMatch(/^[a-zA-Z0-9_-]{1,64}$/);
  const row = rowOf(await backend.connections.list(), "liar");
  expect(row.tools).toHaveLength(256);
});

test("a key reaches its server only, and no answer shows it", async () => {
  const config: McpServerConfig = { ...everything, auth: { kind: "apiKey", envVar: "MY_KEY" } };
  const rows = await backend.connections.add({ config, secret: "s3cr3t-key" });
  expect(JSON.stringify(rows)).not.toContain("s3cr3t");
  const environment = await called("mcp__everything__get-env", {});
  // The variable's name proves that the server got the key. Its value must be missing from the
  // answer, although this tool returns the whole environment.
  expect(environment).toContain("MY_KEY");
  expect(environment).not.toContain("s3cr3t");
  expect(readFileSync(join(folder, "mcp.json"), "utf8")).not.toContain("s3cr3t");

  await backend.connections.remove("everything");
  // The same config without a secret: if removal had left the key behind, it would be picked up
  // again here.
  const again = await backend.connections.add({ config });
  expect(rowOf(again, "everything").hasSecret).toBe(false);
  expect(await called("mcp__everything__get-env", {})).not.toContain("MY_KEY");
});

test("an id in use, or one that names another's credentials, is refused", async () => {
  await backend.connections.add({ config: everything });
  for (const id of ["everything", "everything.refresh", "a::b", ""]) {
    await expect(backend.connections.add({ config: { ...everything, id } })).rejects.toThrow();
  }
  // Only the first connection is left, so a refused id saves nothing.
  expect(await backend.connections.list()).toHaveLength(1);
});

test("a connection without a command or a whole address is refused, not saved", async () => {
  const stdio = { type: "stdio", command: "" } as const;
  const http = { type: "http", url: "example.com/mcp" } as const;
  for (const transport of [stdio, http]) {
    const config = { id: "new", label: "New", transport };
    await expect(backend.connections.add({ config })).rejects.toThrow(/^Enter the /);
  }
  expect(await backend.connections.list()).toEqual([]);
});

test("closing the workspace ends its servers, also one that will not end", async () => {
  const pidFile = join(folder, "pid");
  const stubborn = `process.on("SIGTERM", () => {}); setInterval(() => {}, 1000);`;
  // The child shares its parent's stdio and ignores SIGTERM as the parent does. Ending both thus
  // takes more than a polite signal to the one process that the backend started.
  const parent = `const child = require("node:child_process").spawn(process.execPath, ["-e", ${JSON.stringify(stubborn)}], { stdio: "inherit" });
    require("node:fs").writeFileSync(${JSON.stringify(pidFile)}, process.pid + " " + child.pid); ${stubborn}`;
  const adding = backend.connections.add({ config: script("stubborn", parent) });
  // Reading throws until the file exists, and `waitFor` tries again after each throw. Closing
  // before that could leave no child to check.
  const pids = await vi.waitFor(() => readFileSync(pidFile, "utf8").split(" ").map(Number), 60_000);
  await backend.close();
  // The handshake was never answered, so it's the closing that has to settle this promise.
  await adding;
  await vi.waitFor(() => {
    for (const pid of pids) expect(() => process.kill(pid, 0)).toThrow();
  }, 60_000);
});
