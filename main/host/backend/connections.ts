// The workspace's connections to outside servers, and their tools for the assistant. Saved
// connections are made again at each start, but only a user's request may open a sign-in page.

import { join } from "node:path";
import type {
  ConnectionInfo,
  McpServerConfig,
  PendingCalendar,
} from "../../../shared/connections.ts";
import { googleCalendarConfig, isGoogleCalendarConfig } from "../../calendar/google/config.ts";
import { GoogleCalendarConnection } from "../../calendar/google/google-calendar.ts";
import { CONNECTIONS_FILE, McpConfigStore } from "../../connections/config-store.ts";
import type { CredentialStore } from "../../connections/credential-store.ts";
import {
  DesktopGoogleTokenSource,
  googleRefreshKey,
  type GoogleCalendarOAuth,
} from "../../connections/google-calendar-auth.ts";
import {
  adoptLegacyGoogleCalendarFiles,
  isLegacyGoogleCalendarConfig,
} from "../../connections/legacy-google-calendar.ts";
import { wireToolName, type McpHost } from "../../connections/mcp-host.ts";
import { oauthCredentialId } from "../../connections/remote-oauth.ts";
import type { TextCipher } from "../../crypto/sealed-file.ts";
import { settledWithin } from "../../lib/async.ts";
import type { Clock } from "../../lib/clock.ts";
import { errorText } from "../../lib/errors.ts";
import type { ToolRegistry } from "../../tools/tool-registry.ts";
import { MCP_CATALOG } from "./connection-catalogue.ts";
import type { CalendarOperations } from "./calendar.ts";
import type { EventHub } from "./event-hub.ts";

const ACCOUNT_PERMISSIONS = "https://myaccount.google.com/permissions";
/** A user who connects a calendar waits at most this long for its events. */
const FIRST_MIRROR_MS = 20_000;
/**
 * The mark of tools that belong to this class in the shared registry. changed() takes out whatever
 * begins with it and registers the host's current tools, so a tool registered elsewhere under such
 * a name would disappear at the next change.
 */
const TOOL_PREFIX = "mcp__";

const NOT_CONFIGURED =
  "Google sign-in isn't configured in this build (missing GOOGLE_CALENDAR_OAUTH_CLIENT_ID/SECRET, or GOOGLE_OAUTH_CLIENT_ID/SECRET to fall back on).";
const NO_KEYRING =
  "Google Calendar can't be connected: this computer has no keyring to encrypt its sign-in with, and it won't be stored unencrypted. Set up GNOME Keyring or KWallet, then restart the app.";

export interface ConnectionOperationsOptions {
  dataDir: string;
  /** Encrypts the saved connections if the workspace has a password. */
  cipher?: TextCipher;
  host: McpHost;
  credentials: CredentialStore;
  registry: ToolRegistry;
  events: Pick<EventHub, "emit">;
  calendar: CalendarOperations;
  googleCalendarOAuth?: GoogleCalendarOAuth;
  /** The clock that all devices share, because they change the same calendar. */
  now?: Clock;
}

export class ConnectionOperations {
  readonly #options: ConnectionOperationsOptions;
  readonly #host: McpHost;
  readonly #configs: McpConfigStore;
  /**
   * Ids whose removal is under way. Their entries are still in the store, but list() and
   * #savedConfig() treat them as gone, so a connection attempt that is still running can notice
   * the removal.
   */
  readonly #removing = new Set<string>();
  /**
   * Set by close() and never reset. Work that was waiting at that moment checks it before it
   * touches the registry or emits events.
   */
  #closed = false;

  constructor(options: ConnectionOperationsOptions) {
    this.#options = options;
    this.#host = options.host;
    this.#configs = new McpConfigStore(join(options.dataDir, CONNECTIONS_FILE), options.cipher);
  }

  /**
   * The rows come from the saved entries, not from the host, so a connection that failed or was
   * never made still appears, as disconnected.
   */
  async list(): Promise<ConnectionInfo[]> {
    const kept = this.#configs.list().filter(({ id }) => !this.#removing.has(id));
    return Promise.all(kept.map((config) => this.#rowOf(config)));
  }

  /**
   * Goes by the store alone. Unlike in list(), an id that is being removed still counts until its
   * entry is deleted.
   */
  isSaved(id: string): boolean {
    return this.#configs.get(id) !== undefined;
  }

  pendingCalendars(): PendingCalendar[] {
    return this.#options.calendar.pending(this.#configs.list());
  }

  /**
   * Nothing is written until all checks have passed. A server that then can't be reached doesn't
   * make this fail: the connection stays saved, and its row shows the state.
   */
  async add(input: { config: McpServerConfig; secret?: string }): Promise<ConnectionInfo[]> {
    const { config, secret } = input;
    const { id, transport } = config;
    if (!id) throw new Error("connection id is required");
    // With other characters, the id could match the stored secrets of another connection.
    if (!/^[a-zA-Z0-9_-]+$/.test(id)) {
      throw new Error("A connection id can only have letters, digits, _ and -.");
    }
    if (this.#configs.get(id)) {
      throw new Error(
        `There is a connection "${id}" already. Remove it first, or take another id.`,
      );
    }
    // Checked before saving. Afterwards, the user would have to type everything again.
    if (transport.type === "stdio" && !transport.command) {
      throw new Error("Enter the command that starts the server.");
    }
    // URL.parse gives null for text without a scheme, so "example.com/mcp" ends up as "" and is
    // refused. "localhost:3000" does parse, but with "localhost:" as its protocol, and is refused
    // too.
    if (transport.type === "http" && !/^https?:$/.test(URL.parse(transport.url)?.protocol ?? "")) {
      throw new Error("Enter the server's whole address, such as https://example.com/mcp.");
    }
    // If an earlier removal was interrupted, there may be secrets that the new server must not get.
    await this.#deleteCredentials(id);
    // Stored before the entry, so that a failure here leaves no saved connection without its
    // secret.
    if (secret) await this.#options.credentials.set(id, secret);
    this.#configs.put(config);
    return this.connect(id);
  }

  /**
   * Tries a calendar's stored sign-in first and opens the sign-in page only if there is none or
   * the attempt has shown it to be dead. Other servers get one interactive attempt.
   */
  async connect(id: string): Promise<ConnectionInfo[]> {
    const config = this.#savedConfig(id);
    if (!config) throw new Error(`no such connection: ${id}`);
    if (isGoogleCalendarConfig(config)) {
      // Called only for its error, which should come before anything is tried.
      this.#googleOAuth();
      const hasGrant = await this.#connectGoogleCalendar(id);
      // The order matters: #grantIsDead() judges by what the attempt above left behind. After a
      // mere network failure the token is still stored, so no sign-in page opens.
      if (!hasGrant || (await this.#grantIsDead(id))) await this.#signInGoogleCalendar(id);
    } else {
      await this.#connectServer(config, true);
    }
    return this.#afterConnect(id);
  }

  /**
   * Unlike connect(), this asks for a new sign-in even if one is stored. The connection's id comes
   * from the template, so signing in again renews the same connection.
   */
  async connectFromCatalogue(key: string): Promise<ConnectionInfo[]> {
    const entry = MCP_CATALOG.find((known) => known.key === key);
    if (!entry) throw new Error(`no such catalog entry: ${key}`);
    if (entry.oauthFlow !== "google-calendar") {
      throw new Error(`catalog entry "${key}" has no in-app sign-in flow`);
    }
    if (!entry.template) throw new Error(`catalog entry "${key}" has no connection template`);
    const { id } = entry.template;
    await this.#signInGoogleCalendar(id);
    // If this fails, new events are simply created where they were before.
    await this.#options.calendar.adopt(id).catch(() => {});
    return this.#afterConnect(id);
  }

  /**
   * The entry and its credentials stay, so reconnectSaved() connects it again at the next start.
   */
  async disconnect(id: string): Promise<ConnectionInfo[]> {
    await this.#host.disconnect(id);
    this.#options.calendar.release(id);
    this.changed();
    return this.list();
  }

  /**
   * The saved entry goes last. If the process ends earlier, the user can still see and remove it.
   */
  async remove(id: string): Promise<ConnectionInfo[]> {
    const { calendar, events } = this.#options;
    // Must come before the first await. A connect() that is still waiting then finds no saved
    // entry and disconnects again.
    this.#removing.add(id);
    try {
      await this.#host.disconnect(id);
      calendar.release(id);
      await calendar.forget(id);
      await this.#deleteCredentials(id);
      this.#configs.remove(id);
    } finally {
      // Also runs if a step has failed. The entry is then still saved, so the connection shows up
      // in the list again and its removal can be repeated.
      this.#removing.delete(id);
    }
    this.changed();
    events.emit({ type: "docs-changed" });
    return this.list();
  }

  /** Connects all saved servers at the same time. Resolves when each is connected or has failed. */
  async reconnectSaved(): Promise<void> {
    // Must be finished before the list is read, because it rewrites old calendar entries into the
    // form that isGoogleCalendarConfig() is asked about below.
    await this.#adoptLegacyGoogleCalendar();
    await Promise.all(
      this.#configs.list().map(async (config) => {
        // Neither branch opens a sign-in page. A calendar without a stored sign-in gives false,
        // which is ignored here, and stays disconnected.
        if (isGoogleCalendarConfig(config)) await this.#connectGoogleCalendar(config.id);
        else await this.#connectServer(config, false);
        this.changed();
        if (!this.#closed) void this.#options.calendar.refresher.refresh();
      }),
    );
  }

  /**
   * Brings the registry in line with the host by clearing all outside tools and registering the
   * current ones. Clearing first also drops the tools of servers that are gone.
   */
  changed(): void {
    if (this.#closed) return;
    const { registry, events } = this.#options;
    for (const { name } of registry.list()) {
      if (name.startsWith(TOOL_PREFIX)) registry.unregister(name);
    }
    for (const tool of this.#host.tools()) registry.register(tool);
    events.emit({ type: "mcp-changed" });
  }

  async close(): Promise<void> {
    // Set before the host closes its connections, so that status changes caused by the closing no
    // longer reach the registry or the screens.
    this.#closed = true;
    await this.#host.closeAll();
  }

  /**
   * Announces the connection at once, then gives its events a limited time to arrive and announces
   * again. If the time runs out, the mirroring goes on and still emits its own event when it ends.
   */
  async #afterConnect(id: string): Promise<ConnectionInfo[]> {
    const { calendar, events } = this.#options;
    this.changed();
    const mirrored = calendar.mirror(id).then((hasChanged) => {
      if (hasChanged && !this.#closed) events.emit({ type: "docs-changed" });
    });
    await settledWithin(mirrored, FIRST_MIRROR_MS);
    this.changed();
    return this.list();
  }

  /** Connects a server. A failure is shown with the connection. */
  async #connectServer(config: McpServerConfig, interactive: boolean): Promise<void> {
    await this.#host.connect(config, { interactive }).catch(() => {});
    await this.#dropIfRemoved(config.id);
  }

  /**
   * Called after each attempt to connect. remove() may have disconnected the id while the attempt
   * was still running, and the attempt could then have brought it back.
   */
  async #dropIfRemoved(id: string): Promise<void> {
    if (!this.#savedConfig(id)) await this.#host.disconnect(id);
  }

  /** Undefined if the connection is being removed. Then nothing connects to it any more. */
  #savedConfig(id: string): McpServerConfig | undefined {
    return this.#removing.has(id) ? undefined : this.#configs.get(id);
  }

  /** Returns false if there is no stored sign-in. */
  async #connectGoogleCalendar(
    id: string,
    initial?: { accessToken: string; expiresAt: number },
  ): Promise<boolean> {
    const { credentials, googleCalendarOAuth: client, now } = this.#options;
    const key = googleRefreshKey(id);
    const refreshToken = client && (await credentials.get(key));
    // Read after the await above, because the connection may have been removed while the token was
    // fetched.
    const saved = this.#savedConfig(id);
    // The connection was removed in the meantime, unless the user has just signed in.
    if (!client || !refreshToken || this.#closed || (!saved && !initial)) return false;

    const label = saved?.label ?? "Google Calendar";
    const connection = new GoogleCalendarConnection({
      id,
      label,
      tokens: new DesktopGoogleTokenSource({
        client,
        refreshToken,
        store: credentials,
        key,
        initial,
        fetch: client.fetch,
      }),
      fetch: client.fetch,
      onStatus: () => this.changed(),
      seams: { now },
    });
    // For a first sign-in this creates the entry. There is no await since the saved entry was
    // read, so a removal can't finish in between and have its entry written again.
    this.#configs.put(connection.config);
    await this.#host.registerLocal(connection);
    await connection.connect().catch(() => {});
    await this.#dropIfRemoved(id);
    // True even if connecting failed, since it only tells that a sign-in was stored.
    // #grantIsDead() finds out whether that one still works.
    return true;
  }

  /** Whether Google has refused the stored sign-in, which is then deleted. */
  async #grantIsDead(id: string): Promise<boolean> {
    if (this.#host.get(id)?.status === "connected") return false;
    return (await this.#options.credentials.get(googleRefreshKey(id))) === undefined;
  }

  /**
   * Whatever can be checked beforehand is checked before authorize(), so that nobody signs in for
   * nothing.
   */
  async #signInGoogleCalendar(id: string): Promise<void> {
    const { credentials } = this.#options;
    const oauth = this.#googleOAuth();
    // Only an explicit false stops the sign-in. A store without this method gives undefined and
    // passes.
    if (credentials.encryptsAtRest?.() === false) throw new Error(NO_KEYRING);
    const tokens = await oauth.authorize();
    if (this.#closed) throw new Error("The workspace was closed during the sign-in.");
    // Without a refresh token there would be nothing to store, and the connection couldn't be made
    // again at the next start.
    if (!tokens.refresh_token) {
      throw new Error(
        `Google didn't return a refresh token. Remove this app's access at ${ACCOUNT_PERMISSIONS} and connect again.`,
      );
    }
    // Must come before connecting, because #connectGoogleCalendar() reads the token from the
    // store. The access token passed to it also permits a connection that has no saved entry yet.
    await credentials.set(googleRefreshKey(id), tokens.refresh_token);
    await this.#connectGoogleCalendar(id, {
      accessToken: tokens.access_token,
      expiresAt: tokens.expiry_date,
    });
  }

  #googleOAuth(): GoogleCalendarOAuth {
    const { googleCalendarOAuth } = this.#options;
    if (!googleCalendarOAuth) throw new Error(NOT_CONFIGURED);
    return googleCalendarOAuth;
  }

  async #adoptLegacyGoogleCalendar(): Promise<void> {
    const { dataDir, credentials } = this.#options;
    try {
      await adoptLegacyGoogleCalendarFiles(dataDir, credentials);
    } catch (error) {
      console.error(
        "[backend] adopting the legacy Google Calendar token failed:",
        errorText(error),
      );
    }
    // Runs even if adopting the files has failed. Id and label are kept, so credentials stored
    // under the id still belong to the entry.
    for (const config of this.#configs.list()) {
      if (isLegacyGoogleCalendarConfig(config)) {
        this.#configs.put(googleCalendarConfig(config.id, config.label));
      }
    }
  }

  async #deleteCredentials(id: string): Promise<void> {
    // One connection can have secrets under three keys: the id itself for the secret given to
    // add(), one for Google's refresh token and one for the sign-in at a remote server.
    for (const key of [id, googleRefreshKey(id), oauthCredentialId(id)]) {
      await this.#options.credentials.delete(key);
    }
  }

  async #rowOf({ id, label, transport, auth }: McpServerConfig): Promise<ConnectionInfo> {
    const connection = this.#host.get(id);
    const kind = auth?.kind ?? "none";
    // Read only to learn whether there is one. The row carries hasSecret, not the secret itself.
    const secret = kind === "apiKey" ? await this.#options.credentials.get(id) : undefined;
    return {
      id,
      label,
      transport: transport.type,
      auth: kind,
      status: connection?.status ?? "disconnected",
      error: connection?.error ?? null,
      tools: (connection?.tools ?? []).map(({ name, description }) => ({
        wireName: wireToolName(id, name),
        originalName: name,
        description,
      })),
      hasSecret: Boolean(secret),
    };
  }
}
