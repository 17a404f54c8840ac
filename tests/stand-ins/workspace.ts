// An open workspace without the application around it.

import { VELMORA_SERVER_URL } from "../../shared/server-address.ts";
import { join } from "node:path";
import {
  createChatHistoryTool,
  createExpandResultTool,
} from "../../main/agent/transcript-tools.ts";
import { SqliteTaskStore } from "../../main/agent/task-store.ts";
import { type ToolDefinition, ToolRegistry } from "../../main/tools/tool-registry.ts";
import { DocumentStore } from "../../main/documents/document-store.ts";
import type { CalendarFacade } from "../../main/calendar/calendar-facade.ts";
import type { BackendOptions } from "../../main/host/backend/types.ts";
import { eventTools } from "../../main/host/backend/event-tools.ts";
import { Extensions } from "../../main/host/backend/extensions.ts";
import { settingsTools } from "../../main/host/settings-tools.ts";
import { SettingsStore } from "../../main/workspaces/settings-store.ts";
import { alarmPlugin } from "../../main/plugins/alarms.ts";
import { bookmarksPlugin } from "../../main/plugins/bookmarks.ts";
import { createLocator, locationPlugin } from "../../main/plugins/location.ts";
import { spotlightPlugin } from "../../main/plugins/spotlight.ts";
import { timerPlugin } from "../../main/plugins/timers.ts";
import { createToolSet } from "../../main/plugins/tool-set.ts";
import { weatherPlugin } from "../../main/plugins/weather.ts";
import { workspacePlugin } from "../../main/plugins/workspaces.ts";
import { SearchService } from "../../main/search/search-service.ts";
import {
  createMemorySearchTool,
  createSearchTool,
  createWebfetchTool,
  createWebsearchTool,
} from "../../main/search/search-tools.ts";

/**
 * The options for `DesktopBackend.create`, for somebody who is signed in as "ann" and uses this
 * folder.
 */
export function backendOptions(
  folder: string,
  overrides: Partial<BackendOptions> = {},
): BackendOptions {
  // The overrides are spread last and only one level deep, so a test that passes its own
  // `accountManager` replaces the whole object, including what comes from `ACCOUNT`. To change one
  // member, it has to spread the rest itself.
  return {
    dataDir: folder,
    workspaceId: "default",
    settings: new SettingsStore(join(folder, "settings.json"), VELMORA_SERVER_URL),
    accountManager: {
      ...ACCOUNT,
      tokenSource: () => ({ token: async () => "secret", refresh: async () => false }),
      attachWorkspace: () => {},
      detachWorkspace: () => {},
      realtimeConnected: () => false,
      reconcileSharedWorkspaces: async () => false,
      // A sync fails as a rejected promise, whereas `sharing` below throws at the call itself. A
      // test that gets to either one without an override therefore sees an error, not an empty
      // success.
      syncNow: () => Promise.reject(new Error("nothing syncs here")),
      sharing() {
        throw new Error("nothing is shared here");
      },
    },
    workspaceTools: NO_WORKSPACES,
    isShared: () => false,
    // Each request for a grant is answered with no, so a test that needs a yes has to override
    // this.
    confirmGrant: async () => false,
    fireEffects: () => {},
    ...overrides,
  };
}

/**
 * Both functions below and above share this one object, and spreading it copies only the top
 * level: `remoteWrites`, `clock` and `devices` are the same objects for all backends in the
 * process, so a test must not change them in place. The id "laptop" stands here three times and
 * has to stay the same in each, or the computer would not find itself under `devices.own`.
 */
const ACCOUNT = {
  installId: async () => "laptop",
  currentAccountId: () => "ann",
  currentDeviceId: () => "laptop",
  readOpenWorkspace: async () => true,
  remoteWrites: {
    dataOfDeleted: () => undefined,
    collectionsOf: () => [],
    isFromOthers: () => false,
    // Subscribing gives back a function, so that a caller can end the subscription as usual; the
    // listener itself is never called.
    onRoundEnd: () => () => {},
  },
  clock: { aheadMs: 0, now: Date.now, onChange: () => () => {} },
  devices: {
    own: "laptop",
    nameOf: () => undefined,
    gone: async () => new Set<string>(),
    onChange: () => () => {},
  },
};

/**
 * The active id equals the `workspaceId` in `backendOptions`. Nothing is remembered: after
 * `create` the list is still empty.
 */
const NO_WORKSPACES: BackendOptions["workspaceTools"] = {
  account: () => null,
  list: () => [],
  activeId: () => "default",
  create: () => "new",
  changed: () => {},
};

/** All tools of the application, to look at and not to run. */
export async function builtInTools(): Promise<ToolDefinition[]> {
  const documents = new DocumentStore(":memory:");
  const tasks = new SqliteTaskStore(":memory:");
  const search = new SearchService();
  // The registry passed in here starts empty and is not read afterwards; the tools of the
  // extensions reach the result through `extensions.plugins()`.
  const extensions = new Extensions({
    documents,
    registry: new ToolRegistry(),
    search,
    account: ACCOUNT,
    dataDir: "",
    isShared: () => false,
    confirmGrant: async () => false,
    docsChanged: () => {},
  });
  const toolSet = createToolSet({ store: documents }, [
    timerPlugin(),
    alarmPlugin(),
    spotlightPlugin(),
    weatherPlugin(createLocator()),
    locationPlugin(createLocator()),
    workspacePlugin(NO_WORKSPACES, async () => true),
    ...extensions.plugins(),
    bookmarksPlugin,
  ]);
  const tools = [
    ...toolSet.tools,
    // Their calendars are only needed to run them.
    ...eventTools({} as CalendarFacade),
    ...settingsTools(new SettingsStore("", VELMORA_SERVER_URL), async () => true),
    createSearchTool(search, documents),
    createWebsearchTool(search),
    createWebfetchTool(search),
    createMemorySearchTool(search, documents),
    createExpandResultTool(tasks),
    createChatHistoryTool(tasks),
  ];
  // The definitions are complete by now, so the stores can go. Names, descriptions and schemas
  // stay readable, but the tools still refer to these closed stores.
  search.close();
  tasks.close();
  documents.close();
  return tools;
}
