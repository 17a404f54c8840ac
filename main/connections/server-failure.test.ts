// Uses real servers that make common mistakes, and the real client.

import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { afterAll, expect, test } from "vitest";
import { McpConnection } from "./mcp-connection.ts";

/**
 * A message without an `id` is a notice, which expects no result.
 */
type Message = { id?: number; method: string; params?: { protocolVersion: string } };
type Answer = [status: number, contentType: string, body: string];

/**
 * The handshake repeats whatever protocol version the client offered, so these tests don't depend
 * on a particular one. Any other method is answered with the tools.
 */
const result = ({ method, params }: Message, tools: unknown): unknown => {
  if (method !== "initialize") return { tools };
  const capabilities = { tools: {} };
  const { protocolVersion } = params!;
  return { protocolVersion, capabilities, serverInfo: { name: "x", version: "1" } };
};
/**
 * `tools` is left unchecked so that a test can send a malformed list. The `id` is copied because
 * the client matches answers to requests by it.
 */
const listing = (tools: unknown) => (message: Message) =>
  JSON.stringify({ jsonrpc: "2.0", id: message.id, result: result(message, tools) });

/**
 * Read anew for each request, so a test sets it before it connects.
 */
let answer: (message: Message) => Answer;
const server = createServer((request, response) => {
  void text(request).then((sent) => {
    const message = (sent ? JSON.parse(sent) : {}) as Message;
    const isNotice = message.id === undefined;
    // Notices are accepted with 202. A request without a body, as when the client asks for an
    // event stream, gets 405, which means there is none. So `answer` sees nothing but messages
    // with an `id`.
    const [status, type, body] = isNotice ? [sent ? 202 : 405, "", ""] : answer(message);
    response.writeHead(status, { "content-type": type, location: "/login" }).end(body);
  });
});
await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
afterAll(() => void server.close());
const { port } = server.address() as AddressInfo;

async function connect(): Promise<McpConnection> {
  const transport = { type: "http", url: `http://127.0.0.1:${port}/mcp` } as const;
  const connection = new McpConnection({ id: "a", label: "A", transport }, async () => ({}));
  // The tests read the failure from `connection.error`, so the rejection is dropped here. Both
  // `error` and `tools` have to survive `close`.
  await connection.connect().catch(() => {});
  await connection.close();
  return connection;
}

/**
 * About 4,000 characters, far over the 300 that may be quoted. Because it starts with `<` it
 * should not be quoted at all, which the patterns ending in `$` check.
 */
const page = `<html>${"Welcome ".repeat(500)}</html>`;
const failures: [Answer, RegExp][] = [
  [[200, "text/html", page], /^There is no tool server at this address: what comes is text\/html$/],
  [[404, "text/html", page], /^There is no tool server at this address \(HTTP 404\)$/],
  [
    [401, "text/plain", "key expired"],
    /^The server refuses the sign-in.*: key expired\. To give another key/,
  ],
  [[502, "text/html", page], /^The server has a problem \(HTTP 502\)$/],
  [[302, "text/html", page], /^The server sends on to .*\/login/],
  [[200, "application/json", "{oops"], /^The server's answer doesn't have the form of one$/],
];
for (const [given, sentence] of failures) {
  test(`an answer ${given[0]} ${given[1]} is told in a sentence`, async () => {
    answer = () => given;
    expect((await connect()).error).toMatch(sentence);
  });
}

test("a server's own words stay as they are, whatever number it gives them", async () => {
  // This 404 is the server's own number inside an HTTP 200 answer. `serverFailureText` returns
  // such text before it looks for a status. Otherwise a code of 100 or more would count as HTTP,
  // and the user would read that there is no tool server.
  const error = { code: 404, message: "The account is closed" };
  answer = ({ id }) => [200, "application/json", JSON.stringify({ jsonrpc: "2.0", id, error })];
  expect((await connect()).error).toBe("The account is closed");
});

test("an odd tool costs neither the others nor the connection", async () => {
  const good = { name: "good", description: "Good", inputSchema: { type: "object" } };
  // The nameless entry and the null are dropped. `bare` gets an empty description and schema, and
  // the last one is kept without its broken `outputSchema`, which leaves two tools.
  const tools = [{ name: "bare" }, { description: "nameless" }, null, { ...good, outputSchema: 5 }];
  const list = listing(tools);
  answer = (message) => [200, "application/json", list(message)];
  const connection = await connect();
  expect(connection.error).toBeUndefined();
  expect(connection.tools).toEqual([{ name: "bare", description: "", inputSchema: {} }, good]);
});

// `sse` picks the other transport. One transport repeats the causing error after `: TypeError: `,
// and that tail is cut off, so both must give exactly the same sentence.
for (const sse of [false, true]) {
  test(`a server that isn't there is told in plain words${sse ? ", over event streams too" : ""}`, async () => {
    const transport = { type: "http", url: "http://127.0.0.1:4/mcp", sse } as const;
    const connection = new McpConnection({ id: "a", label: "A", transport }, async () => ({}));
    await connection.connect().catch(() => {});
    await connection.close();
    expect(connection.error).toBe("Couldn't reach 127.0.0.1:4: nothing answers there");
  });
}
