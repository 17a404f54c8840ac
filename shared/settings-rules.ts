// What counts as a valid setting. Only valid fields get through, whoever wrote them, so a damaged
// record never keeps the application from starting.

import type { ModelInfo, ModelPricing } from "./agent.ts";
import type { CalendarHome } from "./calendar.ts";
import { isChimeId } from "./chimes.ts";
import { isRetiredServerUrl, sameServer, VELMORA_SERVER_URL } from "./server-address.ts";
import {
  CONTEXT_MODES,
  MODEL_PROVIDERS,
  WEB_SEARCH_PROVIDERS,
  type ActiveModel,
  type LastChimes,
  type ModelServer,
  type ServerModel,
  type Settings,
} from "./settings.ts";
import { isRecord } from "./json.ts";

/** Stands in a settings file for the address of the account server, which may move. */
export const ACCOUNT_SERVER = "account-server:";
/**
 * Stored servers and active models carry this id. renamedServer updates the shown name and address
 * but leaves the id, so a different value here would cut saved choices off from their server.
 */
const DEFAULT_SERVER_ID = "corvanth";
const DEFAULT_LOCAL_MODEL = "qwen3.5-0.8b-q4_k_m";

/**
 * sanitizeServers and sanitizeActiveModel both use this id for records from before the server
 * list, which is what links the rebuilt server to its model.
 */
const LEGACY_SERVER_ID = "default";
const LEGACY_SERVER_NAME = "Model server";
const LEGACY_DEFAULT_URLS = ["http://127.0.0.1:8484", "http://localhost:8484"];

/** The account server also serves models, so a new installation has nothing to set up. */
function defaultServer(accountServerUrl: string): ModelServer {
  return { id: DEFAULT_SERVER_ID, name: "Velmora", url: accountServerUrl, models: [] };
}

/**
 * The active id has to equal the id of the one server listed, or resolveActiveServer would find it
 * only through its fallback.
 */
export function defaultSettings(accountServerUrl: string): Settings {
  return {
    modelProvider: "server",
    localModel: DEFAULT_LOCAL_MODEL,
    localThinking: true,
    servers: [defaultServer(accountServerUrl)],
    activeModel: { serverId: DEFAULT_SERVER_ID, modelId: "" },
    maxSteps: 30,
    contextMode: "prioritize-cache",
    autoContext: true,
    defaultCalendarHome: { kind: "local" },
    webSearch: { provider: "server" },
  };
}

/**
 * Checks each field by itself, so one bad value costs only that field: { maxSteps: 0, autoContext:
 * false } gives { autoContext: false }. The result is partial, and the caller has to supply what
 * is missing.
 */
export function sanitizeSettings(raw: unknown, accountServerUrl: string): Partial<Settings> {
  if (!isRecord(raw)) return {};
  // This comes first because the active model has to follow if the old default server is replaced.
  const { servers, repointed } = sanitizeServers(raw, accountServerUrl);

  return withoutAbsent({
    modelProvider: oneOf(MODEL_PROVIDERS, raw.modelProvider),
    localModel: typeof raw.localModel === "string" ? raw.localModel : undefined,
    localThinking: typeof raw.localThinking === "boolean" ? raw.localThinking : undefined,
    servers,
    activeModel: sanitizeActiveModel(raw, repointed),
    maxSteps: isPositive(raw.maxSteps) ? raw.maxSteps : undefined,
    contextMode: oneOf(CONTEXT_MODES, raw.contextMode),
    autoContext: typeof raw.autoContext === "boolean" ? raw.autoContext : undefined,
    defaultCalendarHome: sanitizeCalendarHome(raw.defaultCalendarHome),
    webSearch: sanitizeWebSearch(raw.webSearch),
    lastChimes: sanitizeLastChimes(raw.lastChimes),
    alarmZone: typeof raw.alarmZone === "string" ? raw.alarmZone : undefined,
    alarmClockAheadMs:
      typeof raw.alarmClockAheadMs === "number" ? raw.alarmClockAheadMs : undefined,
  });
}

/**
 * An "mcp" home needs both ids, as neither can be guessed. Fields that don't belong to the kind
 * are dropped.
 */
export function sanitizeCalendarHome(value: unknown): CalendarHome | undefined {
  if (!isRecord(value)) return undefined;
  if (value.kind === "local") return { kind: "local" };
  const { kind, serverId, calendarId } = value;
  if (kind !== "mcp" || !isFilled(serverId) || !isFilled(calendarId)) return undefined;
  return { kind: "mcp", serverId, calendarId };
}

function sanitizeWebSearch(value: unknown): Settings["webSearch"] | undefined {
  const provider = isRecord(value) ? oneOf(WEB_SEARCH_PROVIDERS, value.provider) : undefined;
  return provider && { provider };
}

/**
 * The server that answers the chat. If the chosen one no longer exists, it is the last one: the
 * account server comes first, and nobody has chosen that it reads the chat.
 */
export function resolveActiveServer(settings: Settings): ModelServer | undefined {
  const { servers, activeModel } = settings;
  // With servers "a" and "b" and a stored choice of "c", this gives "b". It is undefined only when
  // the list is empty.
  return servers.find((server) => server.id === activeModel.serverId) ?? servers.at(-1);
}

/**
 * False for on-device models, even while the account server is still the active one. sameServer
 * ignores trailing slashes and treats a retired address as the current one.
 */
export function isAnsweredBy(accountServerUrl: string, settings: Settings): boolean {
  const { url = "" } = resolveActiveServer(settings) ?? {};
  return settings.modelProvider === "server" && sameServer(url, accountServerUrl);
}

/**
 * The long names match anywhere in an id, the short ones in the last group only as whole words:
 * "tts-1" is excluded, but "base512" isn't, although it contains "e5".
 */
const NO_CHAT =
  /embed|whisper|transcribe|dall-e|gpt-image|moderation|rerank|realtime|davinci|babbage|\b(tts|bge|e5|gte|minilm|sora)\b/i;

/** Few servers say what a model is for, and many first list those that only read or draw. */
export function canChat({ id, kind }: Pick<ModelInfo, "id" | "kind">): boolean {
  // A stated kind outweighs the id; the pattern decides only when there is none.
  return kind ? kind === "chat" : !NO_CHAT.test(id);
}

/**
 * offeredModels returns either nothing but routes or no route at all, so its first entry answers
 * for the whole list.
 */
export function hasRoutes(server: ModelServer | undefined): boolean {
  return offeredModels(server)[0]?.ownedBy === "route";
}

/** The models for the menu. A server's routes pick a model themselves, so they replace the rest. */
export function offeredModels(server: ModelServer | undefined): ServerModel[] {
  // A model added by hand stays in the menu even if its name looks unfit for chat.
  const models = (server?.models ?? []).filter((model) => model.manual || canChat(model));
  const routes = models.filter((model) => model.ownedBy === "route");
  return routes.length > 0 ? routes : models;
}

/** A conversation keeps its model if the server has it. Without routes, a server can't choose. */
export function modelToAsk(wanted: string, server: ModelServer, chosenId: string): string {
  // An empty choice means "auto". Say the server lists only "m1", which is no route, and "x" is
  // wanted: with no choice the result is "m1", but with a missing choice "y" it stays "x", so an
  // explicit choice isn't silently swapped for another model.
  const chosen = chosenId || "auto";
  const has = (id: string) => server.models.some((model) => model.id === id);
  if (has(wanted)) return wanted;
  if (has(chosen)) return chosen;
  const [first] = offeredModels(server);
  return first && chosen === "auto" && !hasRoutes(server) ? first.id : wanted;
}

/** A server's models after a refresh: what it lists, then those added by hand that it doesn't. */
export function mergeServerModels(stored: ServerModel[], fetched: ModelInfo[]): ServerModel[] {
  // A listed model replaces a stored one with the same id and counts as not added by hand. If the
  // server later stops listing it, the next merge drops it.
  const listed = new Set(fetched.map((model) => model.id));
  return [
    ...fetched.map(({ ownedBy, ...model }) => ({
      ...model,
      manual: false,
      ...(ownedBy && { ownedBy }),
    })),
    ...stored.filter((model) => model.manual && !listed.has(model.id)),
  ];
}

/**
 * Goes back from the stored form: the manual mark is dropped, and a missing owner becomes an empty
 * string because ModelInfo requires the field.
 */
export function serverModelsToModelInfo(models: ServerModel[]): ModelInfo[] {
  return models.map(({ manual: _, ownedBy = "", ...model }) => ({ ...model, ownedBy }));
}

/** The settings as the assistant may see them. */
export type PublicSettings = Omit<
  Settings,
  "servers" | "autoContext" | "lastChimes" | "alarmZone" | "alarmClockAheadMs"
> & {
  servers: { id: string; name: string; url: string; models: string[]; lastError?: string }[];
};

/**
 * Fields are copied by name, so a new required setting fails to compile until it is either
 * returned here or omitted from PublicSettings. Models shrink to their ids, and an empty or null
 * lastError is left out.
 */
export function publicSettings(settings: Settings): PublicSettings {
  const { modelProvider, localModel, localThinking, servers, activeModel } = settings;
  const { maxSteps, contextMode, defaultCalendarHome, webSearch } = settings;
  return {
    modelProvider,
    localModel,
    localThinking,
    servers: servers.map(({ id, name, url, models, lastError }) => ({
      id,
      name,
      url,
      models: models.map((model) => model.id),
      ...(lastError && { lastError }),
    })),
    activeModel,
    maxSteps,
    contextMode,
    defaultCalendarHome,
    webSearch,
  };
}

/**
 * `repointed` is true only when the untouched old default was swapped for the account server.
 * sanitizeActiveModel needs it to move the choice along.
 */
function sanitizeServers(
  raw: Record<string, unknown>,
  accountServerUrl: string,
): { servers?: ModelServer[]; repointed: boolean } {
  if (!Array.isArray(raw.servers)) {
    // Older records named a server by its address alone.
    if (typeof raw.serverUrl !== "string") return { repointed: false };
    const server = { id: LEGACY_SERVER_ID, name: LEGACY_SERVER_NAME, url: raw.serverUrl };
    return { servers: [{ ...server, models: [] }], repointed: false };
  }

  const servers = raw.servers
    .map(sanitizeServer)
    .filter((server) => server !== undefined)
    .map(renamedServer);
  // This must run before the addresses are cleaned and after sanitizeServer has filled in names
  // and models, since it compares exact values.
  if (isUntouchedLegacyDefault(servers)) {
    return { servers: [defaultServer(accountServerUrl)], repointed: true };
  }
  const urlOf = ({ url }: ModelServer) =>
    url === ACCOUNT_SERVER ? accountServerUrl : cleanServerAddress(url);
  const cleaned = servers.map((server) => ({ ...server, url: urlOf(server) }));
  // An empty list counts as absent, so laying the result over the defaults keeps their server.
  return { ...(servers.length > 0 && { servers: cleaned }), repointed: false };
}

/** A public host name such as "api.example.com", which should never be used without encryption. */
const PUBLIC_NAME =
  /^([a-z0-9-]+\.)+(?!(local|lan|home|internal|localdomain|arpa)\b)[a-z]{2,}(\/|$)/i;

/** People leave out the beginning of an address, or copy the part that clients add. */
function cleanServerAddress(text: string): string {
  // Slashes go first so that the ending can match, and again because removing it may expose more:
  // "api.example.com//v1/" becomes "api.example.com//v1", then "api.example.com/", then
  // "api.example.com".
  const address = text
    .trim()
    .replace(/\/+$/, "")
    .replace(/(\/v1(\/chat\/completions|\/models)?|\/chat\/completions)$/, "")
    .replace(/\/+$/, "");
  // "localhost:8420" must not be read as a kind of address called "localhost:".
  if (!address || address.includes("://")) return address;
  // "api.example.com" gets https; "nas.local" and "localhost:8420" get http.
  return `${PUBLIC_NAME.test(address) ? "https" : "http"}://${address}`;
}

/**
 * Only a missing id discards a server, since nothing could refer to it. Other damaged fields get a
 * substitute, and damaged models are dropped one by one.
 */
function sanitizeServer(value: unknown): ModelServer | undefined {
  if (!isRecord(value) || !isFilled(value.id)) return undefined;
  const { id, name, url, models, lastError } = value;
  return {
    id,
    name: isFilled(name) ? name : id,
    url: typeof url === "string" ? url : "",
    models: Array.isArray(models)
      ? models.map(sanitizeServerModel).filter((model) => model !== undefined)
      : [],
    ...((lastError === null || typeof lastError === "string") && { lastError }),
  };
}

/**
 * Unknown numbers become null, while optional fields are left out. An unrecognised kind is dropped
 * too, which makes canChat judge by the id.
 */
function sanitizeServerModel(value: unknown): ServerModel | undefined {
  if (!isRecord(value) || !isFilled(value.id)) return undefined;
  const { kind, displayPrice, displayContext } = value;
  return {
    id: value.id,
    manual: value.manual === true,
    contextWindow: finiteOrNull(value.contextWindow),
    maxOutputTokens: finiteOrNull(value.maxOutputTokens),
    pricing: sanitizePricing(value.pricing),
    cacheTtlSeconds: finiteOrNull(value.cacheTtlSeconds),
    ...(typeof value.ownedBy === "string" && { ownedBy: value.ownedBy }),
    ...((kind === "chat" || kind === "embedding") && { kind }),
    ...(isFilled(displayPrice) && { displayPrice }),
    ...(isFilled(displayContext) && { displayContext }),
  };
}

/**
 * A price needs both directions, or there is none. A missing cache scale becomes 1, the full input
 * price, but a stored 0 stays, as ?? replaces only null here.
 */
function sanitizePricing(value: unknown): ModelPricing | null {
  if (!isRecord(value)) return null;
  const inputPerMTok = finiteOrNull(value.inputPerMTok);
  const outputPerMTok = finiteOrNull(value.outputPerMTok);
  if (inputPerMTok === null || outputPerMTok === null) return null;
  const cacheHitInputScale = finiteOrNull(value.cacheHitInputScale) ?? 1;
  return { inputPerMTok, outputPerMTok, cacheHitInputScale };
}

/**
 * The name changes only if both id and name are the old defaults, so a name the user typed is
 * kept.
 */
function renamedServer(server: ModelServer): ModelServer {
  const isOldName = server.id === DEFAULT_SERVER_ID && server.name === "Corvanth";
  return {
    ...server,
    name: isOldName ? "Velmora" : server.name,
    url: isRetiredServerUrl(server.url) ? VELMORA_SERVER_URL : server.url,
  };
}

/**
 * Any edit, such as another name, a model or a second server, makes this false and keeps the
 * user's entry.
 */
function isUntouchedLegacyDefault(servers: ModelServer[]): boolean {
  const [server, ...others] = servers;
  return (
    server !== undefined &&
    others.length === 0 &&
    server.id === LEGACY_SERVER_ID &&
    server.name === LEGACY_SERVER_NAME &&
    LEGACY_DEFAULT_URLS.includes(server.url) &&
    server.models.length === 0
  );
}

/**
 * Doesn't check that the server exists; resolveActiveServer deals with a stale id.
 */
function sanitizeActiveModel(
  raw: Record<string, unknown>,
  repointed: boolean,
): ActiveModel | undefined {
  const { activeModel: active, model, servers } = raw;
  if (isRecord(active) && isFilled(active.serverId)) {
    const moved = repointed && active.serverId === LEGACY_SERVER_ID;
    return {
      serverId: moved ? DEFAULT_SERVER_ID : active.serverId,
      modelId: typeof active.modelId === "string" ? active.modelId : "",
    };
  }
  // The single `model` field counts only in records without a server list.
  if (typeof model !== "string" || Array.isArray(servers)) return undefined;
  return { serverId: LEGACY_SERVER_ID, modelId: model };
}

function sanitizeLastChimes(value: unknown): LastChimes | undefined {
  if (!isRecord(value)) return undefined;
  const { timer, alarm } = value;
  // Each chime is checked separately, so an unknown timer sound doesn't cost the alarm its own.
  const chimes = { ...(isChimeId(timer) && { timer }), ...(isChimeId(alarm) && { alarm }) };
  return Object.keys(chimes).length > 0 ? chimes : undefined;
}

function isFilled(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

/**
 * Zero, negative numbers, NaN and Infinity fail; fractions pass.
 */
function isPositive(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value) && value > 0;
}

function finiteOrNull(value: unknown): number | null {
  return typeof value === "number" && Number.isFinite(value) ? value : null;
}

/**
 * Returns the entry from the list rather than the input, which gives the narrow type without a
 * cast.
 */
function oneOf<const Known extends string>(known: readonly Known[], value: unknown) {
  return known.find((candidate) => candidate === value);
}

/** Undefined fields would replace valid ones when the record is laid over another. */
function withoutAbsent<T extends object>(record: T): { [K in keyof T]?: Exclude<T[K], undefined> } {
  // false, null and empty strings are valid values and stay.
  const present = Object.entries(record).filter(([, value]) => value !== undefined);
  return Object.fromEntries(present) as { [K in keyof T]?: Exclude<T[K], undefined> };
}
