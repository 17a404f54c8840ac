/*
 * Each case signs in to one shared test server, leaves a single kind of data there, and expects
 * `holdsRemoteData` to turn from false to true.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { startTestServer, type TestServer } from "../../tests/stand-ins/account-server.ts";
import type { SyncTransport } from "../sync/client/transport.ts";
import { holdsRemoteData } from "./vault.ts";

let server: TestServer;
beforeAll(async () => void (server = await startTestServer()));
afterAll(() => server.close());

/**
 * Needn't be decryptable, because `holdsRemoteData` never opens what was pushed.
 */
const sealed = new Uint8Array(40);
const cases: { name: string; leave: (transport: SyncTransport) => Promise<unknown> }[] = [
  { name: "documents", leave: (transport) => transport.pushChanges([sealed]) },
  {
    name: "a list of workspaces",
    leave: (transport) => transport.pushChanges([sealed], "_registry"),
  },
  { name: "a shared workspace", leave: (transport) => transport.shareWorkspace("plans", sealed) },
];
for (const [index, { name, leave }] of cases.entries()) {
  test(`${name} under the old key keeps a new one from being made, also without another device`, async () => {
    // An account of its own for each case, or data left by an earlier one would break the first
    // check.
    const { transport } = await server.signIn(`person-${index}@home.example`);
    expect(await holdsRemoteData(transport)).toBe(false);
    await leave(transport);
    // One source is enough, as the three are joined with "or".
    expect(await holdsRemoteData(transport)).toBe(true);
  });
}
