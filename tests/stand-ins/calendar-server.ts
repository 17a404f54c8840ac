// Simulates a connected calendar without a server, in both styles of arguments.

import type { Connections, McpConnectionLike } from "../../main/connections/types.ts";
import { PluginError } from "../../main/lib/errors.ts";

type Args = Record<string, unknown>;

export interface CalendarServerOptions {
  id?: string;
  /**
   * The style of the tools. "-" accepts calendars, notes and repeats; "_" little more than a title
   * and times.
   */
  style?: "-" | "_";
  /** When absent, the server can't list its calendars. */
  calendars?: Args[];
  paginated?: boolean;
  /** The tools that this server doesn't have. */
  without?: string[];
}

export function calendarServer(options: CalendarServerOptions = {}) {
  const { id = "google-calendar", style = "-", calendars, paginated = true } = options;
  const { without = [] } = options;
  const named = (...words: string[]) => words.join(style);
  const events = new Map<string, Args>();
  const calls: { name: string; args: Args }[] = [];
  const server = {
    events,
    calls,
    /** Each answer waits for this. */
    delay: () => Promise.resolve(),
    failing: new Set<string>(),
    status: "connected" as McpConnectionLike["status"],
  };

  const answers: Record<string, (args: Args) => unknown> = {
    [named("list", "events")]: () => ({ events: [...events.values()] }),
    [named("create", "event")]: (args) => {
      const event = { id: `e${events.size + 1}`, ...args };
      events.set(event.id, event);
      return { event };
    },
    [named("update", "event")]: ({ eventId, id: plainId, ...changes }) => {
      const key = String(eventId ?? plainId);
      events.set(key, { ...events.get(key), ...changes });
      return "done";
    },
    [named("delete", "event")]: ({ eventId, id: plainId }) => {
      events.delete(String(eventId ?? plainId));
      return "done";
    },
    ...(calendars && { [named("list", "calendars")]: () => ({ calendars }) }),
  };
  for (const name of without) delete answers[name];

  const connection: McpConnectionLike = {
    config: { id, label: id, transport: { type: "http", url: `http://${id}.test` } },
    get status() {
      return server.status;
    },
    error: undefined,
    tools: Object.keys(answers).map((name) => ({ name, description: "", inputSchema: {} })),
    paginatedEventList: paginated,
    connect: async () => {},
    close: async () => {},
    async callTool(name, given) {
      const args = JSON.parse(JSON.stringify(given)) as Args;
      calls.push({ name, args });
      // The answer contains what was there when the request arrived.
      const answer = server.failing.has(name) ? undefined : answers[name]?.(args);
      await server.delay();
      if (answer === undefined) throw new PluginError(`${name} failed`);
      return answer;
    },
  };
  return Object.assign(server, { connection });
}

export function connectionsOf(connections: McpConnectionLike[]): Connections {
  return {
    get: (id: string) => connections.find(({ config }) => config.id === id),
    list: () => connections,
  };
}
