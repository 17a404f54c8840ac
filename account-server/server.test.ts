/*
 * Drives a running account server over HTTP and WebSocket, the way its devices do, and checks what
 * they get back. Each test starts with a fresh shared server whose clock is a plain variable, so
 * days pass by an assignment. Signing in yields a device with a session and a transport; the
 * transport makes the ordinary calls, while raw requests serve where the exact status matters or
 * the caller has no session. Tests that need other settings, a backup or a second server start
 * their own and close it themselves.
 */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { createServer, get, type IncomingMessage } from "node:http";
import { connect, type AddressInfo } from "node:net";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import {
  startTestServer,
  type TestDevice,
  type TestServer,
} from "../tests/stand-ins/account-server.ts";
import { eventually } from "../tests/stand-ins/device.ts";
import { startRestorableServer } from "../tests/stand-ins/family.ts";
import { DAY_MS, MINUTE_MS } from "./routes.ts";

/**
 * The server reads this through a closure, so a test that adds to it moves the server's time at
 * once. It is set back before each test, because some leave it weeks ahead.
 */
let nowMs: number;
let server: TestServer;
beforeEach(async () => {
  nowMs = Date.parse("2025-03-01T10:00:00Z");
  server = await startTestServer({ now: () => nowMs });
});
afterEach(() => server.close());

const bytes = (text: string) => new TextEncoder().encode(text);
const textsOf = (page: { changes: { data: Uint8Array }[] }) =>
  page.changes.map(({ data }) => new TextDecoder().decode(data));

/**
 * Takes the method and the path as one line, split at the space, so the path itself must not
 * contain one. A refusal comes back as a response instead of an exception, which lets tests
 * compare statuses. Without a device no authorization header is sent.
 */
function ask(device: TestDevice | undefined, line: string, body?: object): Promise<Response> {
  const [method, path] = line.split(" ");
  const headers = new Headers({ "content-type": "application/json" });
  if (device) headers.set("authorization", `Bearer ${device.session.accessToken}`);
  return fetch(server.url + path!, { method, headers, body: body && JSON.stringify(body) });
}

test("what one account owns does not exist for another", async () => {
  const own = await server.signIn("ada@home.example");
  const other = await server.signIn("ada@home.example");
  const stranger = await server.signIn("ben@home.example");
  const { pairingId } = await own.transport.createPairing("0".repeat(64));
  const { requestId } = await own.transport.requestVaultKey("key");
  await own.transport.putBackupShare("share", "ab");
  const owner = own.session.accountId;
  const approval = { sealedPayload: "x", enrollmentGrant: "x" };

  // The three statuses belong to the owning device, a second device of the same account and a
  // stranger. The pairing is still pending, so approving gives 409 within the account, but the
  // stranger gets 404 because ownership is checked before the status. A vault request is visible
  // only to the device that made it, hence 404 for the second device as well.
  const cases: [line: string, statuses: [number, number, number], body?: object][] = [
    ["GET /v1/auth/me", [200, 200, 200]],
    [`GET /v1/auth/pairings/${pairingId}`, [200, 200, 404]],
    [`POST /v1/auth/pairings/${pairingId}/approve`, [409, 409, 404], approval],
    [`GET /v1/auth/vault-requests/${requestId}`, [200, 404, 404]],
    [`POST /v1/auth/vault-requests/${requestId}/withdraw`, [200, 404, 404]],
    ["GET /v1/backup/shares/share", [200, 200, 404]],
    [`GET /v1/sync/changes?owner=${owner}`, [200, 200, 404]],
    [`POST /v1/sync/changes?owner=${owner}`, [200, 200, 404], { changes: [] }],
    ["POST /v1/live-activities/timer", [200, 200, 404], { owner }],
    [`PATCH /v1/auth/devices/${other.session.deviceId}`, [200, 200, 404], { name: "Laptop" }],
  ];
  // The cases run in order, so the vault request is read before it is withdrawn. Within a case the
  // four callers ask at once, so no expected status may depend on who comes first.
  for (const [line, statuses, body] of cases) {
    const callers = [own, other, stranger, undefined];
    const answers = await Promise.all(callers.map((caller) => ask(caller, line, body)));
    // The line is part of the compared list so that a failure names its request. The caller
    // without a session must get 401 everywhere.
    expect([line, ...answers.map(({ status }) => status)]).toEqual([line, ...statuses, 401]);
  }
});

test("web pages cannot reach it: neither by another name nor by a form", async () => {
  // The connection goes to the real address and only the Host header differs, as when a browser
  // follows a foreign name that resolves to this machine.
  const address = { host: "127.0.0.1", port: new URL(server.url).port, path: "/v1/models" };
  const [answer] = (await once(
    get({ ...address, headers: { host: "evil.example" } }),
    "response",
  )) as [IncomingMessage];
  expect(answer.statusCode).toBe(403);
  // A URLSearchParams body is sent as a form, which a browser lets any page post without asking
  // the server first. The 400 shows that the form itself is refused, since a spent refresh token
  // would get 401.
  const form = await fetch(`${server.url}/v1/auth/refresh`, {
    method: "POST",
    body: new URLSearchParams({ refreshToken: "x" }),
  });
  expect(form.status).toBe(400);
});

describe("sessions", () => {
  const refresh = (refreshToken: string) =>
    ask(undefined, "POST /v1/auth/refresh", { refreshToken });

  test("lost answers never cost the session, an old token does not bring it back", async () => {
    const { session } = await server.signIn("ada@home.example");
    // Refreshing twice with the same token stands for an answer that never arrived. The second
    // call must give the same successor, or the device would be left with a token that leads
    // nowhere.
    const lost = (await (await refresh(session.refreshToken)).json()) as typeof session;
    const again = (await (await refresh(session.refreshToken)).json()) as typeof session;
    expect(again.refreshToken).toBe(lost.refreshToken);

    // Using the successor is what retires the first token. The first then gets 401, and the last
    // line makes sure that this late attempt has not ended the session.
    expect((await refresh(again.refreshToken)).status).toBe(200);
    expect((await refresh(session.refreshToken)).status).toBe(401);
    expect((await refresh(again.refreshToken)).status).toBe(200);
  });

  test("another server that has taken the address ends no session", async () => {
    const other = await startTestServer();
    const { session } = await other.signIn("ada@home.example");
    await other.close();
    // A status of its own, not the 401 of an ended session, lets a device tell a wrong server from
    // a log-out.
    expect((await refresh(session.refreshToken)).status).toBe(421);
  });

  test("they end with a log-out, a removal or thirty silent days", async () => {
    const left = await server.signIn("ada@home.example");
    const removed = await server.signIn("ada@home.example");
    const silent = await server.signIn("ada@home.example");
    await left.transport.logout();
    await silent.transport.removeDevice(removed.session.deviceId);
    for (const { transport } of [left, removed]) {
      await expect(transport.me()).rejects.toThrow("Session expired; sign in again");
    }
    // A device that has logged out still holds the key, and stays on the list.
    expect((await silent.transport.listDevices()).map((device) => device.refreshExpiresAt)).toEqual(
      [null, expect.any(String)],
    );

    // One minute beyond the thirty days. The new sign-in then finds only itself on the list, so
    // the silent device and the one that logged out are both gone.
    nowMs += 30 * DAY_MS + MINUTE_MS;
    await expect(silent.transport.me()).rejects.toThrow("Session expired");
    const fresh = await server.signIn("ada@home.example");
    expect(await fresh.transport.listDevices()).toHaveLength(1);
  });

  test("one installation is one device, and an address in any spelling one account", async () => {
    const first = await server.signIn("ada@home.example", { installId: "this computer" });
    // The space and the capitals must be dropped before the account is looked up. The repeated
    // installId makes this sign-in take the place of the first device, so the list holds one
    // entry.
    const second = await server.signIn(" ADA@Home.example", { installId: "this computer" });
    expect(second.session.accountId).toBe(first.session.accountId);
    expect(second.session.email).toBe("ada@home.example");
    expect(await second.transport.listDevices()).toMatchObject([
      { id: second.session.deviceId, current: true },
    ]);
  });
});

test("a session outlives a server that is put back from a backup", async () => {
  const old = await startRestorableServer();
  const { transport } = await old.signIn("ada@home.example");
  await old.backUp();
  // These refreshes come after the backup, so the device ends up with a token newer than anything
  // the restored server has stored. The next refresh must work all the same, and without adding a
  // second device.
  for (let day = 0; day < 3; day++) await eventually(() => transport.refresh());
  await old.putBack();
  await eventually(() => transport.refresh());
  expect(await transport.listDevices()).toHaveLength(1);
  await old.close();
});

describe("change log", () => {
  test("a device reads on through a page full of its own records", async () => {
    const [own, other] = [
      await server.signIn("ada@home.example"),
      await server.signIn("ada@home.example"),
    ];
    await own.transport.pushChanges(["a", "b", "c"].map(bytes));
    await other.transport.pushChanges([bytes("d")]);

    // The log holds a, b and c from this device as 1 to 3, and d from the other as 4. Leaving out
    // its own records, a page of two must reach past them to d instead of coming back empty.
    const page = await own.transport.listChanges(0, true, 2);
    expect([textsOf(page), page.latest, page.floor]).toEqual([["d"], 4, 0]);
    expect(page.changes[0]!.deviceId).toBe(other.session.deviceId);
    // With its own records included, reading after 1 with a limit of two gives 2 and 3. The line
    // below shows that another workspace counts for itself, starting at 0.
    expect(textsOf(await own.transport.listChanges(1, false, 2))).toEqual(["b", "c"]);
    expect(await own.transport.listChanges(0, false, 1, "another")).toMatchObject({ latest: 0 });
  });

  test("a push under a shared key is refused while the workspace is private", async () => {
    const { transport } = await server.signIn("ada@home.example");
    // A private workspace has no key epoch, so naming epoch 1 is a conflict and the error carries
    // the actual value, null. The latest number stays 0, which proves that nothing was written.
    await expect(transport.pushChanges([bytes("a")], "w", { keyEpoch: 1 })).rejects.toMatchObject({
      status: 409,
      keyEpoch: null,
      message: "The workspace key has changed",
    });
    expect((await transport.listChanges(0, false, 1, "w")).latest).toBe(0);
  });

  test("a test can lose an answer, or refuse a request before it does anything", async () => {
    const { transport } = await server.signIn("ada@home.example");
    const push = () => transport.pushChanges([bytes("a")]);
    // Here the push is carried out and only its answer is lost, whereas the 503 below comes before
    // any work. Of three pushes the first and the last are therefore stored, which makes the
    // latest number 2.
    server.fail("POST /v1/sync/changes", "lose answer");
    await expect(push()).rejects.toThrow("Cannot reach");
    server.fail(/changes$/, { status: 503 });
    await expect(push()).rejects.toMatchObject({ status: 503 });
    await push();
    expect((await transport.listChanges(0, false)).latest).toBe(2);
  });

  test("pruning raises the floor, never above a backup's mark", async () => {
    const { session, transport } = await server.signIn("ada@home.example");
    await transport.pushChanges(["a", "b", "c"].map(bytes));
    await transport.confirmBackup([{ workspace: "default", upToSeq: 2 }]);
    // Pruning is asked to go up to 3, but the backup has confirmed only 2. So a and b go, c stays,
    // and the floor ends at 2 while the latest number remains 3.
    server.pruneLog(session.accountId, "default", 3);
    const page = await transport.listChanges(0, false);
    expect([textsOf(page), page.latest, page.floor]).toEqual([["c"], 3, 2]);
  });
});

test("of two devices that answer a key request, the first one counts", async () => {
  const [asking, one, two] = await Promise.all(
    [1, 2, 3].map(() => server.signIn("ada@home.example")),
  );
  const { requestId } = await asking!.transport.requestVaultKey("public key", "New computer");
  expect(await one!.transport.listVaultKeyRequests()).toMatchObject([
    { id: requestId, deviceName: "New computer", publicKey: "public key" },
  ]);
  expect(await one!.transport.approveVaultKeyRequest(requestId, "sealed")).toEqual({ ok: true });
  // Coming second is reported as a result, not thrown, and the denial leaves the approval and its
  // payload untouched.
  expect(await two!.transport.denyVaultKeyRequest(requestId)).toEqual({
    ok: false,
    message: "Another device has already answered this request.",
  });
  expect(await asking!.transport.pollVaultKeyRequest(requestId)).toEqual({
    status: "approved",
    sealedPayload: "sealed",
    approvedByDevice: one!.session.deviceId,
  });
  // Once the asking device has confirmed, the server no longer hands out the sealed key.
  await asking!.transport.completeVaultKeyRequest(requestId);
  expect(await asking!.transport.pollVaultKeyRequest(requestId)).not.toHaveProperty(
    "sealedPayload",
  );
});

test("a booked deletion can be called off; a plain one takes everything", async () => {
  const booking = await startTestServer({ now: () => nowMs, deletionDays: 7 });
  const { transport } = await booking.signIn("ada@home.example");
  const scheduledFor = new Date(nowMs + 7 * DAY_MS).toISOString();
  expect(await transport.deleteAccount()).toEqual({ deleted: false, scheduledFor });
  expect((await transport.me()).deletionScheduledAt).toBe(scheduledFor);
  await transport.keepAccount();
  expect((await transport.me()).deletionScheduledAt).toBeNull();

  await transport.deleteAccount();
  // The clock stands exactly on the booked moment, which already counts as due: the next sign-in
  // meets an account without a booking.
  nowMs += 7 * DAY_MS;
  const late = await booking.signIn("ada@home.example");
  expect((await late.transport.me()).deletionScheduledAt).toBeNull();
  await booking.close();

  const ada = await server.signIn("ada@home.example");
  await ada.transport.pushChanges([bytes("a")]);
  expect(await ada.transport.deleteAccount()).toEqual({ deleted: true });
  await expect(ada.transport.me()).rejects.toThrow("Session expired");
  // The same address begins again with an empty log, although one record had been pushed before
  // the deletion.
  const again = await server.signIn("ada@home.example");
  expect((await again.transport.listChanges(0)).latest).toBe(0);
});

test("connected devices hear of changes, but for the one that made them", async () => {
  const [own, other] = [
    await server.signIn("ada@home.example"),
    await server.signIn("ada@home.example"),
  ];
  const address = `${server.url.replace("http", "ws")}/v1/sync/socket`;
  const listen = async ({ session }: TestDevice) => {
    // The access token travels as the name of the WebSocket protocol, behind "bearer.", which is
    // where NoticeHub looks for it.
    const socket = new WebSocket(address, `bearer.${session.accessToken}`);
    const heard: unknown[] = [];
    socket.on("message", (data: Buffer) => heard.push(JSON.parse(data.toString())));
    await once(socket, "open");
    return { socket, heard };
  };
  const [ours, theirs] = [await listen(own), await listen(other)];
  await own.transport.pushChanges([bytes("a")], "w");
  const notice = { type: "changes", latest: 1, workspace: "w", from: own.session.deviceId };
  // Notices go out after the commit, apart from the answer to the push, so the test has to wait
  // for them.
  await vi.waitFor(() => expect(theirs.heard).toEqual([notice]), 60_000);
  // Checked only after the other device has its notice. The hub goes through its sockets in the
  // order they connected, so a wrong message to this one would have been sent earlier.
  expect(ours.heard).toEqual([]);

  // Listening must begin before the log-out, as the socket may close before the log-out's answer
  // is here.
  const closed = once(theirs.socket, "close");
  await other.transport.logout();
  await closed;
  const refused = new WebSocket(address, "bearer.nonsense");
  await expect(once(refused, "open")).rejects.toThrow("401");
  ours.socket.close();
});

test("callers who hang up at the door of the notice socket leave the server running", async () => {
  const { hostname: host, port } = new URL(server.url);
  const request = `GET /v1/sync/socket HTTP/1.1\r\nHost: ${host}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`;
  // Whether the reset arrives before, during or after the server's reply is a matter of timing, so
  // one attempt would prove little.
  for (let caller = 0; caller < 20; caller++) {
    // Without a listener, an error on this socket would be thrown and fail the test by itself.
    const socket = connect(Number(port), host).on("error", () => {});
    // Sends a reset instead of an orderly end, so that the server may find the connection broken
    // while it still writes its refusal.
    socket.write(request, () => socket.resetAndDestroy());
    await once(socket, "close");
  }
  expect((await fetch(`${server.url}/account`)).status).toBe(200);
});

describe("models", () => {
  test("a chat goes on to the model server without the caller's token", async () => {
    let received: { body: Record<string, unknown>; bearer?: string } | undefined;
    const upstream = createServer((request, response) => {
      void (async () => {
        let text = "";
        for await (const piece of request) text += String(piece);
        received = {
          body: JSON.parse(text) as Record<string, unknown>,
          bearer: request.headers.authorization,
        };
        // The line break is cut between its two characters, with the rest following 5 ms later.
        // Taking the lone carriage return for a complete break would add an empty line, and the
        // expected text below has exactly one after each event.
        response.write("data: {}\r");
        setTimeout(() => response.end("\n\r\ndata: [DONE]\r\n\r\n"), 5);
      })();
    });
    await once(upstream.listen(0, "127.0.0.1"), "listening");
    const modelUrl = `http://127.0.0.1:${(upstream.address() as AddressInfo).port}/v1`;
    const serving = await startTestServer({ modelUrl, modelKey: "key", model: "small" });
    const { session } = await serving.signIn("ada@home.example");

    const answer = await fetch(`${serving.url}/v1/chat/completions`, {
      method: "POST",
      headers: {
        "content-type": "application/json",
        authorization: `Bearer ${session.accessToken}`,
      },
      body: JSON.stringify({ model: "auto", conversation_id: "c", stream: true, messages: [] }),
    });
    expect(await answer.text()).toBe("data: {}\n\ndata: [DONE]\n\n");
    // The model "auto" has become the configured "small", the conversation id is gone, usage has
    // been asked for, and the bearer is the server's own key.
    expect(received).toEqual({
      body: {
        model: "small",
        stream: true,
        messages: [],
        stream_options: { include_usage: true },
      },
      bearer: "Bearer key",
    });
    await serving.close();
    upstream.close();
  });

  test("without a model server the chat says what to set", async () => {
    const ada = await server.signIn("ada@home.example");
    const answer = await ask(ada, "POST /v1/chat/completions", { model: "auto" });
    expect(answer.status).toBe(424);
    expect(await answer.text()).toContain("Set ACCOUNT_SERVER_MODEL_URL");
    expect(await (await ask(ada, "GET /v1/models")).json()).toEqual({ data: [] });
  });
});

test("whom a removed device was about to let in stays out", async () => {
  const [laptop, desktop] = [
    await server.signIn("ada@home.example"),
    await server.signIn("ada@home.example"),
  ];
  const redeemToken = "t".repeat(43);
  // Must be put together exactly as in pairingByToken, or redeeming and polling would both answer
  // 404.
  const hash = createHash("sha256").update(`assistant/pairing/redeem/v1|${redeemToken}`);
  const { pairingId } = await laptop.transport.createPairing(hash.digest("hex"));
  const way = `/v1/auth/pairings/${pairingId}`;
  await ask(undefined, `POST ${way}/redeem`, { redeemToken, newDevicePublicKey: "k" });
  // The approval comes from the device that did not make the invite, so removing it tests the link
  // that approving adds. The inviting laptop stays signed in throughout.
  await desktop.transport.approvePairing(pairingId, "sealed", "grant");
  const poll = async () =>
    (await ask(undefined, `POST ${way}/poll`, { redeemToken })).json() as Promise<object>;
  // Whoever opens the payload finds the grant there.
  expect(await poll()).toEqual({ status: "approved", sealedPayload: "sealed" });

  await laptop.transport.removeDevice(desktop.session.deviceId);
  expect(await poll()).toEqual({ status: "cancelled" });
  const device = { deviceName: "thief", devicePublicKey: "k", installId: "i" };
  // The grant is the right one, and still the answer is 409, because enrolling checks the status
  // before it compares the grant.
  const answer = await ask(undefined, "POST /v1/auth/enroll", {
    pairingId,
    grant: "grant",
    ...device,
  });
  expect(answer.status).toBe(409);
});
