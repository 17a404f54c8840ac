// A small account server for one's own machine. It signs people in, passes keys from device to
// device, and keeps the logs of encrypted changes. It listens on the loopback address only.

import { mkdirSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { isRecord, parseJson } from "../shared/json.ts";
import { accountPages } from "./account-page.ts";
import { accountRoutes, eraseDueAccounts } from "./accounts.ts";
import { addressRoutes } from "./addresses.ts";
import { backupRoutes } from "./backups.ts";
import { changeLogRoutes, pruneLog } from "./change-log.ts";
import { collectionRoutes } from "./collections.ts";
import { callerOf, deviceRoutes, dropSilentDevices } from "./devices.ts";
import { localProvider, outsideProvider, type OutsideProvider } from "./identity.ts";
import { inviteRoutes } from "./invites.ts";
import { completeChat, listModels, type ModelOptions } from "./models.ts";
import { routesNotOffered } from "./not-offered.ts";
import { NoticeHub } from "./notices.ts";
import type { Page } from "./pages.ts";
import { dropOldPairings, pairingRoutes } from "./pairings.ts";
import {
  MINUTE_MS,
  notFound,
  Refusal,
  type Caller,
  type Notice,
  type Route,
  type ServerContext,
} from "./routes.ts";
import { sharedWorkspaceRoutes } from "./shared-workspaces.ts";
import { openStore } from "./store.ts";
import { dropOldTransfers, transferRoutes } from "./transfers.ts";
import { dropOldRequests, vaultRequestRoutes } from "./vault-requests.ts";

/**
 * The whole object is also passed on as ModelOptions to listModels and completeChat.
 */
export interface AccountServerOptions extends ModelOptions {
  /** 0 takes any free port. */
  port: number;
  /**
   * Made if missing, readable by its owner alone, and home to the file account-server.db.
   */
  dataDir: string;
  /**
   * The clock that the handlers get through the context. The timer for the regular clean-up
   * doesn't follow it.
   */
  now?: () => number;
  accessTtlMs?: number;
  /** Days until a deletion takes effect; 0 deletes at once. */
  deletionDays?: number;
  /** The address of whoever signs in without naming one. */
  autoSignInAs?: string;
  /** An outside provider of identities. Without one, this server believes every address. */
  provider?: OutsideProvider;
  /** For tests: decides whether a request fails. `line` is its method and path. */
  fault?: (line: string, device?: string) => Fault | undefined;
  /**
   * Gets the method, the path without its query, and the status. An answer that is cut off before
   * its end never finishes, so it leaves no line.
   */
  log?: (line: string) => void;
}

/**
 * How a request can go wrong: refused before anything is done, not answered at all, broken off
 * within the answer, or carried out with the answer lost.
 */
export type Fault = { status: number } | "stall" | "stall body" | "lose answer";

export interface AccountServer {
  url: string;
  close(): Promise<void>;
  pruneLog(owner: string, workspace: string, upToSeq: number): void;
}

/**
 * 64 MiB, or 67,108,864 bytes. A body of exactly this size still passes.
 */
const MAX_BODY_BYTES = 64 * 1024 * 1024;
const CLEAN_UP_MS = 60 * MINUTE_MS;
const LOOPBACK_HOST = /^(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/i;

/**
 * Opens the store, builds the routes around one shared context, and resolves only once the port is
 * listening. A port that is taken makes the promise reject.
 */
export async function startAccountServer(options: AccountServerOptions): Promise<AccountServer> {
  const { port, dataDir, now = () => Date.now(), log = () => {} } = options;
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const store = openStore(join(dataDir, "account-server.db"));
  const hub = new NoticeHub();
  const http = createServer((request, response) => void serve(request, response));
  // If connections closed after a few seconds, one might end just as a busy device writes into it.
  http.keepAliveTimeout = MINUTE_MS;
  // A function, because with port 0 the real number is known only after listening has begun.
  // Before that, address() is null and this would throw.
  const url = () => `http://127.0.0.1:${(http.address() as AddressInfo).port}`;

  // What the present transaction wants to tell others. All requests share this one list, which
  // works because commit runs from start to end without awaiting. Anything queued outside a commit
  // is dropped by the next one.
  let afterCommit: (() => void)[] = [];
  const context: ServerContext = {
    store,
    now,
    url,
    accessTtlMs: options.accessTtlMs ?? 60 * MINUTE_MS,
    deletionDays: options.deletionDays ?? 0,
    notify: (from: Caller, notice: Notice, accounts?: string[]) =>
      afterCommit.push(() => hub.send(from, notice, accounts)),
    disconnect: (device) => afterCommit.push(() => hub.disconnect(device)),
  };
  /** Stores everything that a request changes, or nothing. Others are told only after that. */
  const commit = <T>(work: () => T): T => {
    // If an earlier transaction threw, its notices are still here. They tell of changes that were
    // not stored, so they must not go out now.
    afterCommit = [];
    const result = store.transaction(work);
    for (const tell of afterCommit) tell();
    return result;
  };

  const { provider } = options;
  // findRoute takes the first match, so the order counts: a route further up wins over one with
  // the same method and pattern in routesNotOffered.
  const routes = [
    ...accountRoutes(
      context,
      provider ? outsideProvider(provider) : localProvider(store.signingKey, url),
    ),
    ...(provider ? [] : addressRoutes(context, options.autoSignInAs)),
    ...deviceRoutes(context),
    ...pairingRoutes(context),
    ...vaultRequestRoutes(context),
    ...changeLogRoutes(context),
    ...transferRoutes(context),
    ...inviteRoutes(context),
    ...collectionRoutes(context),
    ...sharedWorkspaceRoutes(context),
    ...backupRoutes(context),
    ...routesNotOffered(context),
  ].map((route) => ({ route, pattern: patternOf(route.path) }));
  // Pages get commit itself, since their answers bypass answerJson, which wraps the other handlers
  // in it.
  const pages: Page[] = accountPages(context, provider !== undefined, commit);

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const [path = "/", search] = (request.url ?? "/").split("?");
    response.on("finish", () => log(`${request.method} ${path} ${response.statusCode}`));
    try {
      if (!LOOPBACK_HOST.test(request.headers.host ?? "")) {
        throw new Refusal(403, "This server answers on its own machine only.", "host");
      }
      const page = pages.find((page) => page.path === path && page.method === request.method);
      if (page) {
        // Pages take form fields, so they are looked up before answerJson, which would refuse such
        // a body.
        const form = new URLSearchParams((await readBody(request)).toString("utf8"));
        // The await matters: without it, a rejected answer would slip past the catch below, and
        // the browser would get no reply.
        return await page.answer({ response, form });
      }
      await answerJson(request, response, path, new URLSearchParams(search));
    } catch (error) {
      refuse(response, error);
    }
  }

  async function answerJson(
    request: IncomingMessage,
    response: ServerResponse,
    path: string,
    query: URLSearchParams,
  ): Promise<void> {
    const body = await readJsonBody(request);
    // These two stay outside the route list because completeChat writes to the response itself,
    // and neither runs in a transaction.
    const models = path === "/v1/models" || path === "/v1/chat/completions";
    const found = models ? undefined : findRoute(routes, request.method ?? "", path);
    if (!found && !models) throw notFound();

    // Only an explicit signedIn: false opens a route to strangers. A route that doesn't set it
    // needs a token, and so do the model paths, where found is undefined.
    const caller = found?.route.signedIn === false ? undefined : signedIn(request);
    if (!found) {
      if (path === "/v1/models") return send(response, 200, await listModels(options));
      return completeChat(options, body, response);
    }
    // On an open route caller is undefined, and spreading it adds nothing, so such a handler gets
    // no account or device.
    const call = { ...caller!, params: found.params, query, body };
    const fault = options.fault?.(`${request.method} ${path}`, caller?.device);
    if (fault === "stall") return;
    if (typeof fault === "object") throw new Refusal(fault.status, "A test made this fail.");

    // Slow work goes into prepare, which is awaited before the transaction opens. The handler
    // itself has to be synchronous: commit would take a promise for the result and end the
    // transaction too early.
    const prepared = await found.route.prepare?.(call);
    const answer = commit(() => found.route.handle(call, prepared));
    // By now the change is stored and the others are told; only the caller doesn't learn of it.
    // This lets a test see what happens when a client repeats such a request.
    if (fault === "lose answer") return void response.destroy();
    if (fault === "stall body") return void response.writeHead(200).write("{");
    // A handler that returns nothing, as the one for unsharing does, is answered with { ok: true
    // }.
    send(response, 200, answer ?? { ok: true });
  }

  function signedIn(request: IncomingMessage): Caller {
    const token = /^Bearer (.+)$/.exec(request.headers.authorization ?? "")?.[1];
    // This needs commit although it looks like a mere check, because callerWith may erase accounts
    // first. Without a token the store isn't touched.
    const caller = token && commit(() => callerWith(token));
    if (!caller) throw new Refusal(401, "Sign in first.", "unauthorized");
    return caller;
  }

  function callerWith(token: string): Caller | undefined {
    // Erasing comes first, so that an account whose time is up can't use its token until the next
    // clean-up.
    eraseDueAccounts(context);
    return callerOf(context, token);
  }

  http.on("upgrade", (request: IncomingMessage, socket, head: Buffer) => {
    // Nobody else listens to this socket any more. Without this, a caller who hangs up now would
    // end the whole server.
    socket.on("error", () => socket.destroy());
    const isOurs = request.url === "/v1/sync/socket";
    if (!isOurs || !LOOPBACK_HOST.test(request.headers.host ?? "")) return void socket.destroy();
    // The hub gets the same token check as the requests, so a socket opens under the same
    // conditions.
    hub.accept(request, socket, head, (token) => commit(() => callerWith(token)));
  });

  const cleaning = setInterval(() => {
    commit(() => {
      eraseDueAccounts(context);
      dropSilentDevices(context);
      dropOldPairings(context);
      dropOldRequests(context);
      dropOldTransfers(context);
    });
  }, CLEAN_UP_MS);

  await new Promise<void>((resolve, reject) => {
    // Listening comes last, when routes, pages and the upgrade handler are in place.
    http.once("error", reject).listen(port, "127.0.0.1", resolve);
  });

  return {
    url: url(),
    pruneLog: (owner, workspace, upToSeq) =>
      commit(() => pruneLog(context, owner, workspace, upToSeq)),
    // The order counts. http.close waits for open connections, and idle or stalled ones could hold
    // it up, so they are cut off. Upgraded sockets aren't among those, which is why the hub closes
    // its own first. The store goes last, after the server has ended.
    async close() {
      clearInterval(cleaning);
      hub.close();
      const closed = new Promise((resolve) => http.close(resolve));
      http.closeAllConnections();
      await closed;
      store.close();
    },
  };
}

function patternOf(path: string): RegExp {
  // "/v1/shared-workspaces/:owner/:workspace/keys" becomes a pattern with the groups owner and
  // workspace. Each takes one segment that isn't empty.
  return new RegExp(`^${path.replace(/:(\w+)/g, "(?<$1>[^/]+)")}$`);
}

function findRoute(
  routes: { route: Route; pattern: RegExp }[],
  method: string,
  path: string,
): { route: Route; params: Record<string, string> } | undefined {
  for (const { route, pattern } of routes) {
    // A known path with the wrong method matches nothing and ends as a 404.
    const match = route.method === method ? pattern.exec(path) : null;
    if (!match) continue;
    // Decoding follows the matching, so "a%2Fb" stays one segment and reaches the handler as
    // "a/b".
    const params = Object.entries(match.groups ?? {}).map(([name, part]) => [name, decode(part)]);
    return { route, params: Object.fromEntries(params) as Record<string, string> };
  }
  return undefined;
}

function decode(segment: string): string {
  try {
    // A broken escape such as "%zz" throws here and counts as an unknown address, not as a failure
    // of the server.
    return decodeURIComponent(segment);
  } catch {
    throw notFound();
  }
}

/** Web pages can send forms across sites, but no JSON. */
async function readJsonBody(request: IncomingMessage): Promise<Record<string, unknown>> {
  const type = request.headers["content-type"] ?? "";
  if (request.method !== "GET" && !type.startsWith("application/json")) {
    throw new Refusal(400, "This address takes JSON only.", "malformed");
  }
  const text = (await readBody(request)).toString("utf8");
  // An empty body becomes an empty object, so handlers can look up fields without checking for a
  // body.
  if (text.trim() === "") return {};
  const body = parseJson(text);
  if (isRecord(body)) return body;
  throw new Refusal(400, "The request is not a JSON object.", "malformed");
}

async function readBody(request: IncomingMessage): Promise<Buffer> {
  // This is checked before the reading starts, so that the answer still arrives.
  if (Number(request.headers["content-length"]) > MAX_BODY_BYTES) throw tooLarge();
  const pieces: Buffer[] = [];
  let length = 0;
  for await (const piece of request as AsyncIterable<Buffer>) {
    length += piece.length;
    // The length header may be missing, as in a chunked request. It then turns into NaN, which is
    // never above the limit, so the bytes are counted as well.
    if (length > MAX_BODY_BYTES) throw tooLarge();
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}

function tooLarge(): Refusal {
  return new Refusal(413, "The request is too large.", "too_large");
}

function send(response: ServerResponse, status: number, body: Record<string, unknown>): void {
  response
    .writeHead(status, { "content-type": "application/json", "cache-control": "no-store" })
    .end(JSON.stringify(body));
}

function refuse(response: ServerResponse, error: unknown): void {
  // Once the headers are out, the status can't change. Cutting the connection shows the client
  // that the answer is incomplete.
  if (response.headersSent) return void response.destroy();
  if (error instanceof Refusal) return send(response, error.status, error.body);
  // The details go to the console only; the client gets a general message.
  console.error("[account-server]", error);
  const message = "The account server ran into a problem. Try again in a moment.";
  send(response, 500, { error: { message, type: "internal" } });
}
