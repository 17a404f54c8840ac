// The built-in tools as a model uses them. They are called by name with JSON text, through the
// registry, with a real store in memory.

import { randomUUID } from "node:crypto";
import { ToolRegistry } from "../../main/tools/tool-registry.ts";
import { DocumentStore } from "../../main/documents/document-store.ts";
import type { PluginDefinition } from "../../main/tools/plugin-host.ts";
import { CalendarFacade } from "../../main/calendar/calendar-facade.ts";
import { eventTools } from "../../main/host/backend/event-tools.ts";
import { connectionsOf } from "./calendar-server.ts";
import { documentStoreDatasource } from "../../main/search/datasources.ts";
import { SearchService } from "../../main/search/search-service.ts";
import { createMemorySearchTool } from "../../main/search/search-tools.ts";
import { createToolSet } from "../../main/plugins/tool-set.ts";

export async function openTools(plugins: PluginDefinition[] = [], file = ":memory:") {
  // Each write gets its own time, so that the order "latest first" is always the same.
  let time = Date.parse("2024-01-01T12:00:00Z");
  const store = new DocumentStore(file, { now: () => (time += 1000) });
  const toolSet = createToolSet({ store }, plugins);
  const registry = new ToolRegistry(toolSet.tools);
  const settings = {
    get: () => ({ defaultCalendarHome: { kind: "local" } as const }),
    update: () => {},
  };
  const facade = new CalendarFacade({
    store,
    host: connectionsOf([]),
    settings,
    sourceKeyOf: () => undefined,
    connectedElsewhere: () => [],
    resync: async () => {},
    onDocsChanged: () => {},
    onError: () => {},
  });
  const search = new SearchService();
  await search.addDatasource(documentStoreDatasource(store));
  // The backend adds the same.
  for (const tool of eventTools(facade)) registry.register(tool);
  registry.register(createMemorySearchTool(search, store));

  let replies = 0;
  const execute = async (name: string, args: object, isMeant: boolean) => {
    // A real model takes longer to ask than the index needs to be updated.
    await search.flush();
    const call = registry.asRead({
      id: randomUUID(),
      type: "function",
      function: { name, arguments: JSON.stringify(args) },
    });
    const placeOf = () => ({ reply: ++replies, index: 0, isMeant });
    const { ok, content } = await registry.executeCall(call, "task-1", { retries: 0 }, { placeOf });
    const result = JSON.parse(content);
    const refusal = ok ? result.question : result.error.replace("tool failed (permanent): ", "");
    return { refusal, result };
  };
  return {
    store,
    toolSet,
    registry,
    /** The result as the model reads it, for a call that succeeds. The user agrees to any loss. */
    async call(name: string, args: object = {}) {
      const { refusal, result } = await execute(name, args, true);
      if (refusal) throw new Error(refusal);
      return result;
    },
    /** What the model is told when nothing was done, without what the registry adds before it. */
    async refusal(name: string, args: object = {}): Promise<string> {
      const { refusal } = await execute(name, args, false);
      if (!refusal) throw new Error(`${name} was not refused`);
      return refusal;
    },
  };
}
