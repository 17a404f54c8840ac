/*
 * Exchanges a code with a local HTTP server that gives the answer of each case, then compares the
 * resulting grant or the error.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, test } from "vitest";
import { exchangeCodeForIdentity } from "./google-identity.ts";

/**
 * Only the middle part is ever decoded, so any text will do for the other two.
 */
const token = (payload: unknown) =>
  `h.${Buffer.from(JSON.stringify(payload)).toString("base64url")}.s`;

/**
 * "opaque" has no second part to decode, which costs the address but not the sign-in. A refusal
 * must show the server's answer word for word.
 */
const answers = [
  {
    name: "a token with an address",
    body: { id_token: token({ email: "ada@home.example" }) },
    grant: { idToken: token({ email: "ada@home.example" }), email: "ada@home.example" },
  },
  {
    name: "a token that cannot be read here still counts",
    body: { id_token: "opaque" },
    grant: { idToken: "opaque" },
  },
  {
    name: "no identity token",
    body: { access_token: "x" },
    error: "Google didn't return an identity token.",
  },
  {
    name: "a refusal",
    status: 400,
    body: { error: "invalid_grant" },
    error: 'Google token exchange failed (400): {"error":"invalid_grant"}',
  },
];
for (const { name, status = 200, body, grant, error } of answers) {
  test(name, async () => {
    const server = createServer((_, response) =>
      response.writeHead(status).end(JSON.stringify(body)),
    );
    // Port 0 lets the system choose a free port, which is known only once the server listens.
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    const { port } = server.address() as AddressInfo;
    // The redirect address is just sent along as a field. Nothing connects to it.
    const client = { clientId: "id", clientSecret: "secret", redirectUri: "http://127.0.0.1:1" };
    const exchange = exchangeCodeForIdentity("code", client, `http://127.0.0.1:${port}/token`);
    try {
      if (grant) expect(await exchange).toEqual(grant);
      else await expect(exchange).rejects.toThrow(error);
    } finally {
      server.close();
    }
  });
}
