/*
 * Checks the bridge between page and host without a real host. The codec is tried by a round trip,
 * and the store of long data by following two pictures through naming, retiring and forgetting.
 * The remaining tests call the page's API through `bridgeTo`, whose transport hands each request
 * to a function of the test and lets the test push events.
 */
import { expect, test } from "vitest";
import { createBridgeApi } from "./api.ts";
import { IPC_CHANNELS, type Channel } from "./channels.ts";
import { decodeBridge, encodeBridge } from "./codec.ts";
import { envelope } from "./envelope.ts";
import type { BackendEvent } from "./events.ts";
import { LongData } from "./long-data.ts";

test("plain data crosses the bridge unchanged", () => {
  // Holds what plain JSON would lose, such as `undefined` in a list, and a user's object that
  // looks like the codec's own `$bridge` marker.
  const data = {
    list: [undefined, null, "", 0, false],
    "a user's own": { $bridge: "undefined" },
    deep: [{ text: 'a "$bridge" in a text' }],
  };
  expect(decodeBridge(encodeBridge(data))).toEqual(data);
  expect(decodeBridge(encodeBridge(undefined))).toBeUndefined();
  expect(({} as { polluted?: boolean }).polluted).toBeUndefined();
  // Parsing makes `__proto__` an ordinary key here, but copying it by plain assignment would set a
  // prototype instead. Other objects must stay unaffected.
  decodeBridge('{"$bridge":"object","value":{"__proto__":{"polluted":true}}}');
  expect(({} as { polluted?: boolean }).polluted).toBeUndefined();
});

test("a picture that was used long ago is let go of, and can be named again", () => {
  const pictures = new LongData("page");
  const nameOf = (data: string) => pictures.nameOf(data);
  const { name: first } = nameOf("first");
  const { name: second } = nameOf("second");
  // Naming it again also makes "first" the more recently used of the two.
  expect(nameOf("first")).toEqual({ name: first, isNew: false });

  // The texts have 5 and 6 characters, 11 together. Dropping "second", now the oldest, leaves 5,
  // which fits into 6, so the next call retires nothing.
  expect(pictures.retireOldest(6)).toEqual([second]);
  expect(pictures.retireOldest(6)).toEqual([]);
  // The page named this picture before it heard that the host had forgotten it.
  expect(pictures.dataOf(second)).toBe("second");
  const again = nameOf("second");
  expect(again).toEqual({ name: expect.not.stringMatching(second) as string, isNew: true });
  // Forgetting the old name must leave the new one alone, although both stood for the same data.
  pictures.forget(second);
  expect(pictures.dataOf(second)).toBeUndefined();
  expect(nameOf("second")).toEqual({ name: again.name, isNew: false });
});

/**
 * `createBridgeApi` subscribes while it is being created, so `push` already leads to the API when
 * this returns.
 */
function bridgeTo(handler: (channel: Channel, args: unknown[]) => unknown) {
  let push: (event: BackendEvent) => void = () => {};
  const api = createBridgeApi({
    request: (channel, args) => envelope(() => handler(channel, args)),
    onEvent: (deliver) => (push = deliver),
    setZoomFactor: () => {},
  });
  return { api, push: (event: BackendEvent) => push(event) };
}

test("a method resolves with the host's value, or rejects with its message alone", async () => {
  const { api } = bridgeTo((channel, args) => {
    if (channel === "docs:delete") return false;
    if (channel === "chat:delete") return undefined;
    if (channel === "chat:cancel") throw Object.assign(new Error(""), { code: "secret" });
    return [channel, ...args];
  });
  expect(await api.docsDelete("a")).toBe(false);
  expect(await api.conversationDelete("a")).toBeUndefined();
  await expect(api.chatCancel("a")).rejects.toEqual(new Error(""));
  // From here on the place comes before the method's own arguments in every request.
  api.setPlace("home");
  expect(await api.updateInstallNow()).toEqual(["update:install", "home"]);
  expect(await api.devicesRename("d", "Desk")).toEqual(["devices:rename", "home", "d", "Desk"]);
});

test("every channel has one name, and events reach each subscriber once", () => {
  const names = Object.values(IPC_CHANNELS);
  expect(new Set(names).size).toBe(names.length);

  const { api, push } = bridgeTo(() => undefined);
  const heard: string[] = [];
  const listener = (event: BackendEvent) => void heard.push(event.type);
  const stop = api.onEvent(listener);
  // Adding the same function again has no effect: it hears the first event once, and a single
  // `stop` is enough to silence it.
  api.onEvent(listener);
  push({ type: "docs-changed" });
  stop();
  push({ type: "mcp-changed" });
  expect(heard).toEqual(["docs-changed"]);
});
