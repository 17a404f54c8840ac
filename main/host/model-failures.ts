// Explains to the user why one of their model servers can't be used, and where to change that.

import type { ModelServer } from "../../shared/settings.ts";
import { SilentServerError } from "../agent/attempt-guard.ts";
import { linkedErrors, ServerRefusal, unreachable } from "../agent/server-clients.ts";
import { isPermanent, PermanentError } from "../lib/errors.ts";

const PLACE = "Settings → Model";
/**
 * The first code comes from the system, the other two from undici, the library behind Node's
 * fetch.
 */
const TIMEOUT_CODES = ["ETIMEDOUT", "UND_ERR_CONNECT_TIMEOUT", "UND_ERR_HEADERS_TIMEOUT"];
const UNKNOWN_HOST_CODES = ["ENOTFOUND", "EAI_AGAIN"];
/**
 * Here the name was resolved, or none was needed, but no connection came about.
 */
const NOBODY_THERE_CODES = ["ECONNREFUSED", "EHOSTUNREACH", "ENETUNREACH"];

type NamedServer = Pick<ModelServer, "name" | "url">;

/**
 * Gives the sentence for a bad address, or undefined for a usable one. `sentenceFor` relies on
 * this check, because `new URL` throws on text that it can't parse.
 */
export function addressProblem({ name, url }: NamedServer): string | undefined {
  const address = URL.canParse(url) ? new URL(url) : undefined;
  // Parsing alone isn't enough: “localhost:8420” parses, with “localhost:” as its protocol, and is
  // turned down here.
  if (!address || !/^https?:$/.test(address.protocol)) {
    return `“${name}” has no valid address. Enter one like http://localhost:8420 under ${PLACE}.`;
  }
  // The address is shown and stored unencrypted.
  if (address.username || address.password) {
    return `The address of “${name}” has a name or password in it. Remove it under ${PLACE}, and enter it as the server's key.`;
  }
  return undefined;
}

/** Returns the same error if there is nothing to explain. */
export function plainFailure(error: unknown, server: NamedServer, hasKey: boolean): unknown {
  // The address comes first, since `sentenceFor` may run only with one that parses.
  const sentence = addressProblem(server) ?? sentenceFor(error, server, hasKey);
  if (!sentence) return error;
  // The new error stays permanent if the old one was, and keeps the old one as its cause.
  const Kind = isPermanent(error) ? PermanentError : Error;
  return new Kind(sentence, { cause: error });
}

function sentenceFor(
  error: unknown,
  { name, url }: NamedServer,
  hasKey: boolean,
): string | undefined {
  const { host, hostname } = new URL(url);
  if (error instanceof ServerRefusal) {
    const { status, body } = error;
    if (status === 401 || status === 403) {
      return hasKey
        ? `${host} doesn't accept the key that is saved for it. Press “Edit” at “${name}” under ${PLACE}, and enter the right one.`
        : `${host} asks for a key. Press “Edit” at “${name}” under ${PLACE}, and enter it.`;
    }
    // Model servers answer in JSON, even when they refuse.
    const isJson = /^\s*\{/.test(body ?? "");
    // A page with status 200 counts too: something answers there, but not in JSON. A 404 in JSON
    // goes on to the end of this block and keeps its own message.
    if ([200, 404, 405].includes(status) && !isJson) return noModelServer(host);
    if (status === 413 && !isJson) {
      return `This is too large for ${host}. Try a smaller picture or a shorter text.`;
    }
    // From here on the body is a string. A 500 without any body ends here, while a 404 without one
    // was handled above.
    if (body === undefined) {
      return `${host} could not list its models (${status}). Try again in a moment.`;
    }
    if (/^\s*</.test(body)) {
      return `${host} answers with an error page (${status}). The model server may be down or busy: try again later, or choose another server under ${PLACE}.`;
    }
    return undefined;
  }
  if (error instanceof SyntaxError) return noModelServer(host);

  const links = [...linkedErrors(error)];
  // The code may sit on an inner cause, so the whole chain is searched. A link without a code
  // becomes “undefined”, which is in none of the lists.
  const hasCode = (codes: string[]) =>
    links.some((link) => codes.includes(String((link as { code?: unknown }).code)));
  if (
    links.some((link) => link instanceof SilentServerError || link.name === "TimeoutError") ||
    hasCode(TIMEOUT_CODES)
  ) {
    return `${host} takes too long to answer. It may be busy, or still loading its model: try again in a moment, or choose another server under ${PLACE}.`;
  }
  if (hasCode(UNKNOWN_HOST_CODES)) {
    // The port plays no part in finding a name, so “box” is shown here and not “box:8420”.
    return `There is no server called ${hostname}. Check the address under ${PLACE}, and your connection.`;
  }
  if (hasCode(NOBODY_THERE_CODES)) {
    return `Nothing answers at ${host}. Check that the model server runs, and its address under ${PLACE}.`;
  }
  // This must come after the codes. Fetch wraps those failures in the same message, and the
  // general sentence would hide the more exact ones.
  const failedRequest = links.find((link) => link.message === "fetch failed");
  if (failedRequest) {
    return `${unreachable(url, failedRequest)}. Check the address under ${PLACE}, and your connection.`;
  }
  // With this message fetch reports that an answer has broken off.
  if (links.some((link) => link.message === "terminated")) {
    return `The connection to ${host} broke off before the answer was complete. Check that the model server still runs, and try again.`;
  }
  return undefined;
}

function noModelServer(host: string): string {
  return `${host} answers, but not as a model server. Check the address under ${PLACE}.`;
}

/**
 * The address must parse, or this throws.
 */
export function noModelsListed(url: string): string {
  return `${new URL(url).host} answers, but lists no models. Add one there, or check the address under ${PLACE}.`;
}
