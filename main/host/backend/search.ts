// Sets up the search of a workspace in its documents, its conversations and the web.

import { resolveActiveServer } from "../../../shared/settings-rules.ts";
import type { SqliteTaskStore } from "../../agent/task-store.ts";
import type { ToolRegistry } from "../../tools/tool-registry.ts";
import type { DocumentStore } from "../../documents/document-store.ts";
import { CALENDAR_SOURCE_TYPE } from "../../calendar/calendar-sources.ts";
import { MIRROR_LEASE_TYPE } from "../../calendar/mirror-lease.ts";
import { documentStoreDatasource, transcriptDatasource } from "../../search/datasources.ts";
import type { SearchService } from "../../search/search-service.ts";
import {
  createMemorySearchTool,
  createSearchTool,
  createWebfetchTool,
  createWebsearchTool,
} from "../../search/search-tools.ts";
import { typesWhere } from "../../../shared/document-types.ts";
import { LiveSearchUnavailableError, type SearchFilter } from "../../search/types.ts";
import { duckDuckGoDatasource, webDatasource } from "../../search/web-datasources.ts";
import { tokenSourceFor, type ModelLogins } from "../model-access.ts";
import type { SettingsStore } from "../../workspaces/settings-store.ts";

/**
 * Collects the document types whose own searchScope equals the given one, so a new type joins a
 * scope by its definition and not by a change here.
 */
const typesIn = (scope: string) => typesWhere(({ searchScope }) => searchScope === scope);

/**
 * Maps a scope that the search tool accepts to the filter it stands for. "local" takes every type
 * in the documents, "history" only conversations, and "memory" limits both the type and the
 * source.
 */
export const HOST_SCOPES: Record<string, SearchFilter> = {
  "notes+calendar": { types: typesIn("notes+calendar") },
  local: { sources: ["docs"] },
  history: { sources: ["transcripts"] },
  memory: { types: typesIn("memory"), sources: ["docs"] },
};

/** Servers that have no search, according to their answer. All workspaces share this. */
const withoutSearch = new Set<string>();

export interface SearchSetup {
  search: SearchService;
  documents: DocumentStore;
  tasks: SqliteTaskStore;
  registry: ToolRegistry;
  settings: SettingsStore;
  logins: ModelLogins;
}

/** Documents and conversations are indexed in the background, after the workspace has opened. */
export async function startSearch(setup: SearchSetup): Promise<void> {
  const { search, documents, tasks, registry } = setup;
  // Calendar sources and mirror leases are kept out of the index, so no search returns them.
  await search.addDatasource(
    documentStoreDatasource(documents, { leftOut: [CALENDAR_SOURCE_TYPE, MIRROR_LEASE_TYPE] }),
    { background: true },
  );
  await search.addDatasource(transcriptDatasource(tasks), { background: true });
  // Both functions read the settings at each call, so a change of server or provider counts
  // without reopening the workspace.
  const webServer = () => resolveActiveServer(setup.settings.get())?.url ?? "";
  const searchesItself = () => setup.settings.get().webSearch.provider === "duckduckgo";
  // The web can't be indexed beforehand, so this source only answers live queries.
  await search.addDatasource({
    id: "web",
    capability: "query-only",
    async liveSearch(query, limit) {
      // Remembered before the await: if the user changes the server during a search, the failure
      // still counts against the server that was asked. With DuckDuckGo it is undefined, so no
      // model server gets the blame.
      const server = searchesItself() ? undefined : webServer();
      try {
        return await webProvider(setup).liveSearch(query, limit);
      } catch (error) {
        // Other errors don't mark the server, so its search stays on offer after them. The error
        // is thrown on in either case, so the caller learns of it.
        if (server && error instanceof LiveSearchUnavailableError) withoutSearch.add(server);
        throw error;
      }
    },
    readDoc: (url) => webProvider(setup).readDoc(url),
  });

  registry.register(createSearchTool(search, documents));
  registry.register(
    createWebsearchTool(
      search,
      () => searchesItself() || (webServer() !== "" && !withoutSearch.has(webServer())),
    ),
  );
  registry.register(createWebfetchTool(search));
  registry.register(createMemorySearchTool(search, documents));

  // Started only after all three sources have been added.
  search.startEmbedLoop();
  // A failure is tried again. Until then, the search uses only words.
  void search.whenIndexed().then(() => search.pumpEmbeddings().catch(() => {}));
}

/** The provider is looked up for each search, so a changed setting counts at once. */
function webProvider({ settings, logins }: SearchSetup) {
  // Read once, so that the provider and the server come from the same state of the settings.
  const current = settings.get();
  if (current.webSearch.provider === "duckduckgo") return duckDuckGoDatasource();
  const server = resolveActiveServer(current);
  if (!server) return webDatasource({ baseUrl: "" });
  return webDatasource({ baseUrl: server.url, auth: tokenSourceFor(server, logins) });
}
