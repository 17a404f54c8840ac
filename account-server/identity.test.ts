/*
 * Signs one token with a fresh key and checks it with `verifyIdToken` at the same fixed `nowMs`,
 * so no outcome depends on the clock. The parts of that token and the key are shared by the tests
 * below, which alter one thing at a time. No server runs: the local provider compares the URL only
 * as text.
 */
import { generateKeyPairSync } from "node:crypto";
import { expect, test } from "vitest";
import { issueIdToken, localProvider, verifyIdToken } from "./identity.ts";

const makeKey = () =>
  generateKeyPairSync("rsa", { modulusLength: 2048 })
    .privateKey.export({ format: "pem", type: "pkcs8" })
    .toString();
const key = makeKey();
const url = "http://127.0.0.1:1";
const provider = localProvider(key, () => url);
const nowMs = Date.parse("2025-03-01T10:00:00Z");
const token = issueIdToken(key, url, " Ada@Home.example ", nowMs);

const encode = (part: object) => Buffer.from(JSON.stringify(part)).toString("base64url");
const [head, payload, signature] = token.split(".") as [string, string, string];
const claims = JSON.parse(Buffer.from(payload, "base64url").toString()) as object;

test("a good token names the person by a subject that outlives the server's address", async () => {
  // The key stays and only the address changes. The email differs in case and spaces, yet must
  // lead to the same subject.
  const moved = localProvider(key, () => "http://127.0.0.1:2");
  const later = issueIdToken(key, "http://127.0.0.1:2", "ada@home.example", nowMs);
  const identity = await verifyIdToken(provider, token, nowMs);
  expect(identity).toMatchObject({ issuer: "local", email: "ada@home.example" });
  expect(await verifyIdToken(moved, later, nowMs)).toEqual(identity);
});

/**
 * A token lasts an hour, so one issued two hours back ended an hour before `nowMs`, well past the
 * tolerance.
 */
const refused = {
  "no token at all": "",
  "unsigned by its own word": `${encode({ alg: "none", kid: "local" })}.${payload}.`,
  "changed contents": `${head}.${encode({ ...claims, sub: "someone else" })}.${signature}`,
  "another key": issueIdToken(makeKey(), url, "ada@home.example", nowMs),
  "another issuer": issueIdToken(key, "http://127.0.0.1:3", "ada@home.example", nowMs),
  "long expired": issueIdToken(key, url, "ada@home.example", nowMs - 2 * 3_600_000),
  "from the future": issueIdToken(key, url, "ada@home.example", nowMs + 3_600_000),
};
for (const [name, bad] of Object.entries(refused)) {
  test(`refused: ${name}`, () =>
    expect(verifyIdToken(provider, bad, nowMs)).rejects.toMatchObject({ status: 401 }));
}

test("a token for another client is refused", () =>
  expect(verifyIdToken({ ...provider, clientId: "other" }, token, nowMs)).rejects.toThrow());
