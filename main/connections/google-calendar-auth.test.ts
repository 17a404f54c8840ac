/*
 * Tests the renewal of access tokens and the exchange of a code, without a network. `google` plays
 * back prepared answers and records what was sent, and `source` builds a token source on top of it
 * with a clock that the test sets. The refresh token lies in a real file store, which shows
 * whether a refused renewal has deleted it.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { FileCredentialStore } from "./credential-store.ts";
import { DesktopGoogleTokenSource, exchangeCodeForTokens } from "./google-calendar-auth.ts";

const KEY = "google-calendar.refresh";
let folder: string;
let store: FileCredentialStore;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "google-"));
  store = new FileCredentialStore(join(folder, "credentials.json"));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Each request takes the next answer. One request too many throws, so a test also fails if a token
 * is renewed when it shouldn't be. A string is sent as it is, for answers that aren't JSON.
 */
function google(...answers: { status?: number; body: unknown }[]) {
  const sent: URLSearchParams[] = [];
  const send = (async (_: string, init: RequestInit) => {
    sent.push(init.body as URLSearchParams);
    const { status = 200, body } = answers.shift()!;
    return new Response(typeof body === "string" ? body : JSON.stringify(body), { status });
  }) as typeof fetch;
  return { send, sent };
}

/**
 * With `expiresAt` at 0 there is no initial token, so the first call has to renew.
 */
function source(send: typeof fetch, now: () => number, expiresAt = 0) {
  return new DesktopGoogleTokenSource({
    client: { clientId: "app", clientSecret: "app-secret" },
    refreshToken: "refresh-1",
    store,
    key: KEY,
    ...(expiresAt && { initial: { accessToken: "first", expiresAt } }),
    fetch: send,
    now,
  });
}

test("a token is used until a minute before its end, then renewed", async () => {
  const { send, sent } = google({ body: { access_token: "second" } });
  let now = 0;
  const tokens = source(send, () => now, 100_000);
  // The token ends at 100,000 ms and the margin is 60,000, so it is used while the clock is below
  // 40,000.
  now = 39_000;
  expect(await tokens.accessToken()).toBe("first");
  now = 41_000;
  expect(await tokens.accessToken()).toBe("second");
  expect(Object.fromEntries(sent[0]!)).toMatchObject({
    refresh_token: "refresh-1",
    grant_type: "refresh_token",
  });
  // If Google doesn't say how long a token is valid, it is an hour.
  now += 3_539_000;
  // Renewed at 41,000, the token ends at 3,641,000 and is used until 3,581,000. The clock is now
  // at 3,580,000, one second before that.
  expect(await tokens.accessToken()).toBe("second");
});

/**
 * Of these, only "invalid_grant" means that the sign-in is over. The others may pass, so the
 * refresh token must stay. The message takes the description first, then the error, then the raw
 * text.
 */
const refusals = [
  { body: { error: "invalid_grant" }, message: "needs to be connected again", isKept: false },
  { body: { error: "x", error_description: "Later" }, message: "(400): Later", isKept: true },
  { body: "<html>Bad gateway", message: "(400): <html>Bad gateway", isKept: true },
];
for (const { body, message, isKept } of refusals) {
  test(`a refused renewal, ${message}, ${isKept ? "keeps" : "drops"} the sign-in`, async () => {
    await store.set(KEY, "refresh-1");
    const { send } = google({ status: 400, body });
    await expect(source(send, () => 0).accessToken()).rejects.toThrow(message);
    expect(await store.get(KEY)).toBe(isKept ? "refresh-1" : undefined);
  });
}

test("an old connection's end leaves a newer sign-in alone", async () => {
  // The source below still holds "refresh-1". It deletes the stored token only if it is the same
  // one.
  await store.set(KEY, "refresh-2");
  const { send } = google({ status: 400, body: { error: "invalid_grant" } });
  await expect(source(send, () => 0).accessToken()).rejects.toThrow();
  expect(await store.get(KEY)).toBe("refresh-2");
});

test("a consent gives its tokens with their end, and an answer without one fails", async () => {
  const { send } = google({ body: { access_token: "a", expires_in: 10 } }, { body: {} });
  const client = { clientId: "app", clientSecret: "s", redirectUri: "http://127.0.0.1:1" };
  // Ten seconds from a clock at 5 ms gives 5 + 10 × 1000 = 10,005.
  const tokens = await exchangeCodeForTokens("code", client, { fetch: send, now: () => 5 });
  expect(tokens).toMatchObject({ access_token: "a", token_type: "Bearer", expiry_date: 10_005 });
  await expect(exchangeCodeForTokens("code", client, { fetch: send })).rejects.toThrow(
    "no access_token",
  );
});
