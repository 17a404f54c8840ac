// A calendar server like those that others write. It is a separate process that communicates
// through its standard input and output, and forgets everything when it ends.

import type { McpServerConfig } from "../../shared/connections.ts";

/**
 * Nothing starts here. The result only describes the command, and whoever connects with it starts
 * the process, so two connections don't share their events.
 */
export function calendarProcess(id: string): McpServerConfig {
  const tools = ["list_events", "create_event", "update_event", "delete_event"].map((name) => ({
    name,
    description: name,
    inputSchema: { type: "object" },
  }));
  // This text is the whole program of the child. It runs outside this module, so it uses
  // `require`, and the tool list is written into it as JSON. The doubled backslash leaves `\n` in
  // the child's code, which ends each message, as one line is one message. `initialize` returns
  // the version that the client asked for. A message with another method, such as a notification,
  // matches no branch and gets no answer.
  const code = `
    const events = new Map();
    const answers = {
      list_events: () => ({ events: [...events.values()] }),
      create_event: (event) => {
        const id = "e" + (events.size + 1);
        events.set(id, { id, ...event });
        return { id };
      },
      update_event: ({ id, ...changes }) => {
        events.set(id, { ...events.get(id), ...changes });
        return { id };
      },
      delete_event: ({ id }) => ({ gone: events.delete(id) }),
    };
    const send = (id, result) =>
      process.stdout.write(JSON.stringify({ jsonrpc: "2.0", id, result }) + "\\n");
    require("node:readline").createInterface({ input: process.stdin }).on("line", (line) => {
      const { id, method, params } = JSON.parse(line);
      if (method === "initialize") {
        const serverInfo = { name: "calendar", version: "1" };
        const { protocolVersion } = params;
        send(id, { protocolVersion, capabilities: { tools: {} }, serverInfo });
      }
      if (method === "tools/list") send(id, { tools: ${JSON.stringify(tools)} });
      if (method === "tools/call") {
        const text = JSON.stringify(answers[params.name](params.arguments ?? {}));
        send(id, { content: [{ type: "text", text }] });
      }
    });`;
  return {
    id,
    label: id,
    transport: { type: "stdio", command: process.execPath, args: ["-e", code] },
  };
}
