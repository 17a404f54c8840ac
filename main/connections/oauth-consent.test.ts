/*
 * Runs real sign-ins through `authorizeViaLoopback`, with its listener on a local port, while a
 * mocked host stands in for the browser and the app window. The tests play the browser: `begin`
 * catches the address the host is told to open, and they fetch it with a code or an error added.
 * What the fetched page says and how `outcome` settles are then checked together. The module keeps
 * one running consent for all callers, so a test must not leave its own behind.
 */
import { afterEach, expect, test, vi } from "vitest";
import { CONSENT_CANCELLED } from "../../shared/account.ts";
import {
  authorizeViaLoopback,
  cancelConsent,
  CONSENT_EXPIRED,
  onConsentChange,
  pendingConsent,
  reopenConsent,
} from "./oauth-consent.ts";

const host = { openBrowser: vi.fn<(url: string) => void>(), returnToApp: vi.fn() };

// The second consent of the replacement test is still running when that test ends. Resetting the
// mocks also drops the `openBrowser` that `begin` or the last test put in.
afterEach(() => {
  cancelConsent();
  vi.resetAllMocks();
});

/** Starts a sign-in and returns the address of its redirect, with the right state. */
async function begin(exchange = async (code: string) => `result of ${code}`, timeoutMs?: number) {
  const opened = new Promise<string>((resolve) => host.openBrowser.mockImplementation(resolve));
  const outcome = authorizeViaLoopback(
    {
      title: "Sign in with Google",
      authUrl: (redirectUri, state) => `${redirectUri}/?state=${state}`,
      exchange,
    },
    { host, timeoutMs },
  );
  // Some tests let the sign-in fail before they look at `outcome`. This handler keeps that from
  // counting as an unhandled rejection, and `outcome` itself still rejects for the test.
  outcome.catch(() => {});
  return { outcome, back: await opened };
}

test("the code that comes back with our state is exchanged; all else is waited out", async () => {
  const { outcome, back } = await begin();
  expect(pendingConsent()).toEqual({ title: "Sign in with Google" });

  // A request with neither code nor error gets an empty 204, and one with a foreign state gets a
  // 400. Neither closes the listener, so the real answer below still arrives.
  expect((await fetch(new URL("/favicon.ico", back))).status).toBe(204);
  const foreign = await fetch(new URL("/?state=other&code=1", back));
  expect(foreign.status).toBe(400);
  expect(await foreign.text()).toContain("This sign-in link has expired");

  const page = await fetch(`${back}&code=42`);
  expect(await page.text()).toContain("You're signed in");
  expect(await outcome).toBe("result of 42");
  expect(host.returnToApp).toHaveBeenCalledOnce();
  expect(pendingConsent()).toBeNull();
});

const refusals = [
  { error: "access_denied", page: "Sign-in cancelled", message: CONSENT_CANCELLED },
  { error: "server_error", page: "didn't finish", message: "Google sign-in failed: server_error" },
];
for (const { error, page, message } of refusals) {
  test(`the provider's answer ${error} ends the consent`, async () => {
    const { outcome, back } = await begin();
    expect(await (await fetch(`${back}&error=${error}`)).text()).toContain(page);
    await expect(outcome).rejects.toThrow(message);
  });
}

test("a consent cancelled during its exchange gives no result away", async () => {
  let finish: ((result: string) => void) | undefined;
  const { outcome, back } = await begin(() => new Promise((resolve) => (finish = resolve)));
  const page = fetch(`${back}&code=1`);
  // The cancellation has to fall inside the exchange. `finish` is set once the exchange has begun.
  await vi.waitFor(() => expect(finish).toBeDefined(), 60_000);
  cancelConsent();
  finish!("late");
  expect(await (await page).text()).toContain("Sign-in didn't finish");
  await expect(outcome).rejects.toThrow(CONSENT_CANCELLED);
});

test("a second consent takes the first one's place, and each change is told", async () => {
  const heard: unknown[] = [];
  const stop = onConsentChange((pending) => heard.push(pending));
  const first = await begin();
  const second = await begin();
  await expect(first.outcome).rejects.toThrow(CONSENT_CANCELLED);
  // The first consent starts, its cancellation reports null, then the second starts.
  expect(heard).toEqual([expect.anything(), null, expect.anything()]);
  stop();

  await reopenConsent();
  expect(host.openBrowser).toHaveBeenLastCalledWith(second.back);
});

test("an unfinished consent lapses, and a missing browser is named", async () => {
  await expect((await begin(undefined, 5)).outcome).rejects.toThrow(CONSENT_EXPIRED);

  // `begin` would put its own `openBrowser` in place of this one, so the flow is started directly.
  host.openBrowser.mockImplementation(() => {
    throw new Error("no browser here");
  });
  const flow = { title: "", authUrl: () => "", exchange: async () => "" };
  await expect(authorizeViaLoopback(flow, { host })).rejects.toThrow(
    "Couldn't open your browser for Google sign-in: no browser here",
  );
});
