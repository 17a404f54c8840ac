// Runs the account server by itself. If another process has forked it, that one is told the
// address, and the server ends with it.

import { homedir } from "node:os";
import { join } from "node:path";
import { clientSettings } from "./client-settings.ts";
import { startAccountServer } from "./server.ts";

const env = process.env;
/**
 * "a, b" becomes ["a", "b"]. When unset it stays undefined, and so does `provider` below, which
 * leaves the server to be its own provider.
 */
const issuers = env.ACCOUNT_SERVER_OIDC_ISSUERS?.split(",").map((issuer) => issuer.trim());

const server = await startAccountServer({
  port: Number(env.ACCOUNT_SERVER_PORT ?? 8787),
  dataDir: env.ACCOUNT_SERVER_DATA ?? join(homedir(), ".velmora-account-server"),
  deletionDays: Number(env.ACCOUNT_SERVER_DELETION_DAYS ?? 0),
  autoSignInAs: env.ACCOUNT_SERVER_SIGN_IN_AS,
  provider: issuers && {
    issuers,
    keysUrl: env.ACCOUNT_SERVER_OIDC_JWKS ?? "",
    clientId: env.ACCOUNT_SERVER_OIDC_CLIENT_ID ?? "",
  },
  modelUrl: env.ACCOUNT_SERVER_MODEL_URL,
  modelKey: env.ACCOUNT_SERVER_MODEL_KEY,
  model: env.ACCOUNT_SERVER_MODEL,
  modelContext: Number(env.ACCOUNT_SERVER_MODEL_CONTEXT) || undefined,
  log: env.ACCOUNT_SERVER_LOG ? console.log : undefined,
});

/**
 * Exits only after the server has closed.
 */
const stop = () => void server.close().then(() => process.exit());
// "disconnect" comes when the channel to the parent process closes, so a forked server doesn't
// outlive its parent.
process.once("SIGTERM", stop).once("SIGINT", stop).once("disconnect", stop);

// `process.send` exists only if this process was started with such a channel. The message goes out
// after the start, when the URL is known.
if (process.send) process.send({ url: server.url, settings: clientSettings(server.url) });
else console.log(`Account server at ${server.url}`);
