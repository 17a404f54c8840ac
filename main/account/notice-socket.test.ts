/*
 * Checks how the socket client reconnects and which notices it accepts, without a network or real
 * waiting. The client gets a clock that the tests advance, and a connect function that keeps each
 * fake socket, whose handlers the tests then call as a server's answers would. What the client
 * reports lands in one list, in order. The parsers for addresses and notices are called directly.
 */
import { expect, test } from "vitest";
import type { SyncNotice } from "../../shared/account.ts";
import { controlledClock } from "../../tests/stand-ins/clock.ts";
import { parseNotice, socketUrl, SyncSocketClient, type WebSocketLike } from "./notice-socket.ts";

interface FakeSocket extends WebSocketLike {
  url: string;
  protocols: string[];
  isClosed: boolean;
}

function aClient(token: () => string | undefined) {
  const clock = controlledClock();
  const sockets: FakeSocket[] = [];
  const heard: (SyncNotice | boolean)[] = [];
  const client = new SyncSocketClient({
    serverUrl: () => "https://server.example/",
    accessToken: token,
    onNotice: (notice) => void heard.push(notice),
    onConnectionChange: (connected) => void heard.push(connected),
    connect(url, protocols) {
      const socket: FakeSocket = {
        url,
        protocols,
        isClosed: false,
        onopen: null,
        onmessage: null,
        onclose: null,
        onerror: null,
        close: () => void (socket.isClosed = true),
      };
      sockets.push(socket);
      return socket;
    },
    timers: clock.timers,
    // This makes the random factor 0.8 + 0.4 * 0.5 = 1, so the pauses are exact and can be checked
    // to the millisecond.
    random: () => 0.5,
  });
  return { client, clock, sockets, heard };
}

test("a line that is cut, refused or never answered comes back, each time later, until it holds", async () => {
  let token = "t1";
  const { client, clock, sockets, heard } = aClient(() => token);
  client.start();
  expect(sockets[0]).toMatchObject({
    url: "wss://server.example/v1/sync/socket",
    protocols: ["bearer.t1"],
  });
  // Three ways to lose a connection that never opened; the last only lets the 15 seconds for an
  // answer run out.
  const ends = [
    async (socket: FakeSocket) => socket.onerror!(),
    async (socket: FakeSocket) => socket.onclose!(),
    () => clock.advance(15_000),
  ];
  for (let attempt = 0; attempt < 9; attempt++) {
    const socket = sockets.at(-1)!;
    await ends[attempt % ends.length]!(socket);
    expect([client.connected, socket.isClosed]).toEqual([false, true]);
    // Runs 1000, 2000, 4000 up to 32,000 for the sixth attempt, then stays at 60,000 instead of
    // 64,000.
    const pause = Math.min(60_000, 1000 * 2 ** attempt);
    await clock.advance(pause - 1);
    expect(sockets).toHaveLength(attempt + 1);
    // Changed during the pause, so the next socket shows that the token is read anew for each
    // attempt.
    token = `t${attempt + 2}`;
    await clock.advance(1);
    expect(sockets).toHaveLength(attempt + 2);
  }
  expect(heard).toEqual([]);

  const held = sockets.at(-1)!;
  expect(held.protocols).toEqual(["bearer.t10"]);
  held.onopen!();
  await clock.advance(100_000);
  expect([client.connected, heard]).toEqual([true, [true]]);
  held.onclose!();
  // The opening has set the count back, so the pause is one second again, not sixty.
  await clock.advance(1000);
  expect(sockets).toHaveLength(11);
  client.stop();
  // The eleventh socket never opened, so stopping closes it and cancels its timeout without
  // reporting false a second time.
  expect([heard, clock.armed, sockets.at(-1)!.isClosed]).toEqual([[true, false], 0, true]);
});

test("without a token it asks for one again; an address it cannot use ends it", async () => {
  let token = "";
  const { client, clock, sockets } = aClient(() => token);
  client.start();
  token = "later";
  await clock.advance(1000);
  expect(sockets[0]?.protocols).toEqual(["bearer.later"]);

  // The last one loses its slashes as trailing ones, and the remaining “https:” has no host.
  for (const address of ["", "ftp://server.example", "https://"]) {
    expect(socketUrl(address)).toBeUndefined();
  }
  expect(socketUrl(" http://127.0.0.1:8080// ")).toBe("ws://127.0.0.1:8080/v1/sync/socket");
});

const notices: { sent: unknown; means: unknown }[] = [
  { sent: "no JSON", means: undefined },
  { sent: "null", means: undefined },
  { sent: { type: "changes", latest: "7" }, means: undefined },
  {
    sent: { type: "changes", latest: 7, owner: "", more: 1 },
    means: { type: "changes", latest: 7, from: "", workspace: "default" },
  },
  { sent: { type: "relay-request" }, means: undefined },
  { sent: { type: "devices-changed", from: "d" }, means: { type: "devices-changed", from: "d" } },
  { sent: { type: "shared-workspace", owner: "o", change: "left" }, means: undefined },
  { sent: { type: "share", change: "sold" }, means: undefined },
  {
    sent: { type: "share", change: "changes", collection: "c" },
    means: { type: "share", change: "changes", collection: "c" },
  },
];
test.each(notices)("of $sent it understands $means", ({ sent, means }) => {
  expect(parseNotice(typeof sent === "string" ? sent : JSON.stringify(sent))).toEqual(means);
});
