// The connection over which the account server sends notices that something is new. They don't
// contain the changes themselves, so without the connection these only arrive later.

import type { SyncNotice } from "../../shared/account.ts";
import { parseJson } from "../../shared/json.ts";
import { systemTimers, type Timers } from "../lib/clock.ts";
import { DEFAULT_WORKSPACE } from "../sync/client/partitions.ts";

const CONNECT_TIMEOUT_MS = 15_000;
const FIRST_RETRY_MS = 1_000;
const LONGEST_RETRY_MS = 60_000;

export interface SyncSocketOptions {
  /** Both are read for each attempt, because they may change. */
  serverUrl: () => string;
  accessToken: () => string | undefined;
  onNotice: (notice: SyncNotice) => void;
  onConnectionChange?: (connected: boolean) => void;
  /** The server couldn't be reached or has refused. The next attempt follows automatically. */
  onFailedAttempt?: () => void;
  connect?: (url: string, protocols: string[]) => WebSocketLike;
  timers?: Timers;
  random?: () => number;
}

export interface WebSocketLike {
  onopen: (() => void) | null;
  onmessage: ((event: { data: unknown }) => void) | null;
  onclose: (() => void) | null;
  onerror: (() => void) | null;
  close(): void;
}

/**
 * Keeps a connection between start and stop. A loss, a refusal and a timeout all run the same
 * function, which drops the socket and plans the next attempt. #connect does nothing while there
 * is a socket, and #retryLater nothing while a retry waits.
 */
export class SyncSocketClient {
  readonly #options: SyncSocketOptions;
  readonly #timers: Timers;
  #socket: WebSocketLike | undefined;
  #isOpen = false;
  #isStopped = true;
  /** How many attempts have failed since the last successful one. */
  #attempts = 0;
  #cancelRetry: (() => void) | undefined;
  #cancelTimeout: (() => void) | undefined;

  constructor(options: SyncSocketOptions) {
    this.#options = options;
    this.#timers = options.timers ?? systemTimers;
  }

  get connected(): boolean {
    return this.#isOpen;
  }

  /**
   * A waiting retry is left to its timer. After a stop this connects at once, but the count of
   * failed attempts stays, so the pauses go on growing from there.
   */
  start(): void {
    this.#isStopped = false;
    if (!this.#cancelRetry) this.#connect();
  }

  stop(): void {
    this.#isStopped = true;
    this.#cancelRetry?.();
    this.#cancelRetry = undefined;
    this.#drop();
  }

  #connect(): void {
    if (this.#isStopped || this.#socket) return;
    const { accessToken, serverUrl, connect = openWebSocket, onNotice } = this.#options;
    const token = accessToken();
    // Nothing was sent, so onFailedAttempt isn't called; the token is asked for again after the
    // pause.
    if (!token) return this.#retryLater();
    const url = socketUrl(serverUrl());
    // Ends the attempts, because no retry is planned here. Only another start reads the address
    // again.
    if (!url) return;

    let socket: WebSocketLike;
    try {
      socket = connect(url, [`bearer.${token}`]);
    } catch {
      this.#retryLater();
      return this.#options.onFailedAttempt?.();
    }
    this.#socket = socket;
    // An error is usually followed by a close. #drop has removed the handlers by then, so one loss
    // counts as one attempt. It also clears #isOpen, which is why that is read first.
    const lose = () => {
      const wasOpen = this.#isOpen;
      this.#drop();
      this.#retryLater();
      if (!wasOpen) this.#options.onFailedAttempt?.();
    };
    this.#cancelTimeout = this.#timers.after(CONNECT_TIMEOUT_MS, lose);
    socket.onopen = () => {
      this.#cancelTimeout?.();
      this.#isOpen = true;
      this.#attempts = 0;
      this.#options.onConnectionChange?.(true);
    };
    socket.onmessage = ({ data }) => {
      const notice = parseNotice(data);
      if (notice) onNotice(notice);
    };
    socket.onclose = lose;
    socket.onerror = lose;
  }

  #drop(): void {
    const socket = this.#socket;
    const wasOpen = this.#isOpen;
    this.#socket = undefined;
    this.#isOpen = false;
    this.#cancelTimeout?.();
    if (socket) {
      // A late event of this socket would otherwise run lose, and drop the connection that has
      // followed it.
      socket.onopen = socket.onmessage = socket.onclose = null;
      // Closing a socket that is still connecting is reported as an error.
      socket.onerror = () => {};
      try {
        socket.close();
      } catch {
        // It is already closed.
      }
    }
    if (wasOpen) this.#options.onConnectionChange?.(false);
  }

  #retryLater(): void {
    if (this.#isStopped || this.#cancelRetry) return;
    const { random = Math.random } = this.#options;
    // The first pauses are about 1, 2 and 4 seconds; the seventh would be 64 and is cut to 60. The
    // random factor from 0.8 to 1.2 comes after the limit, so that one lasts 48 to 72 seconds.
    const base = Math.min(LONGEST_RETRY_MS, FIRST_RETRY_MS * 2 ** this.#attempts++);
    // Partly random, or all devices would connect at the same moment after the server's restart.
    this.#cancelRetry = this.#timers.after(Math.round(base * (0.8 + 0.4 * random())), () => {
      // Cleared first, or #retryLater would return early if this attempt fails, and no other would
      // follow.
      this.#cancelRetry = undefined;
      this.#connect();
    });
  }
}

function openWebSocket(url: string, protocols: string[]): WebSocketLike {
  return new WebSocket(url, protocols) as unknown as WebSocketLike;
}

export function socketUrl(serverUrl: string): string | undefined {
  const address = serverUrl.trim().replace(/\/+$/, "");
  // The captured “s” turns https into wss; for http it is empty, which gives ws. Without a match,
  // rest is undefined and so is the result.
  const [, secure, rest] = /^http(s?):\/\/(.+)$/.exec(address) ?? [];
  return rest && `ws${secure}://${rest}/v1/sync/socket`;
}

/**
 * The casts in parseNotice rest on these two lists: a change that isn't named here makes the
 * notice undefined.
 */
const WORKSPACE_CHANGES = ["invited", "accepted", "admitted", "removed", "left", "unshared"];
const SHARE_CHANGES = ["invited", "accepted", "granted", "revoked", "left", "changes"];

/**
 * Builds a new object from known fields, so anything else that was sent is left out. The client
 * ignores a notice for which this returns undefined.
 */
export function parseNotice(data: unknown): SyncNotice | undefined {
  // A notice is short. A long text would only keep the program busy.
  const message = typeof data === "string" ? parseJson(data.slice(0, 10_000)) : data;
  if (typeof message !== "object" || message === null) return undefined;
  const fields = message as Record<string, unknown>;
  // A wrong type or an empty text counts as absent, so an empty owner isn't passed on.
  const text = (name: string) => {
    const value = fields[name];
    return typeof value === "string" && value !== "" ? value : undefined;
  };
  const from = text("from") ?? "";
  const workspace = text("workspace") ?? DEFAULT_WORKSPACE;
  const owner = text("owner");
  const change = text("change") ?? "";

  switch (fields.type) {
    case "changes": {
      const { latest } = fields;
      if (typeof latest !== "number") return undefined;
      return { type: "changes", latest, from, workspace, ...(owner && { owner }) };
    }
    case "relay-request": {
      const transferId = text("transferId");
      return transferId ? { type: "relay-request", transferId, from, workspace } : undefined;
    }
    case "devices-changed":
      return { type: "devices-changed", from };
    case "vault-key-request": {
      const requestId = text("requestId");
      return requestId ? { type: "vault-key-request", requestId, from } : undefined;
    }
    case "shared-workspace": {
      // The sent workspace is checked, because the variable already holds the default if there was
      // none.
      if (!owner || !text("workspace") || !WORKSPACE_CHANGES.includes(change)) return undefined;
      return { type: "shared-workspace", owner, workspace, change } as SyncNotice;
    }
    case "share": {
      if (!SHARE_CHANGES.includes(change)) return undefined;
      const collection = text("collection");
      return { type: "share", change, ...(collection && { collection }) } as SyncNotice;
    }
    default:
      return undefined;
  }
}
