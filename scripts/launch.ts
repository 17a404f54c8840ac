// Starts the application from the sources, with an account server of its own.
// --dev the interface reloads when its files change
// --fresh uses a new profile and deletes it afterwards
// NAME=VALUE sets an environment variable, for callers without a shell. All other arguments, such
// as a link that was clicked, are passed on to the application.

import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { localClientSettings } from "../account-server/client-settings.ts";
import { explainStart, profileFolder } from "../main/host/profile-folder.ts";
import { buildIfChanged, buildPageScript } from "./build.ts";
import { startLocalServer } from "./local-server.ts";
import { serverOf } from "./server-of-profile.ts";

const ROOT = join(import.meta.dirname, "..");
const words = process.argv.slice(2);
const isDevelopment = words.includes("--dev");
const isFresh = words.includes("--fresh");
const isVariable = (word: string) => /^ASSISTANT_[A-Z_]+=/.test(word);
for (const word of words.filter(isVariable)) {
  const [name = "", ...value] = word.split("=");
  process.env[name] = value.join("=");
}

// These are called in reverse order at the end.
const endings: (() => unknown)[] = [];
const environment = { ...process.env };
// The command for links contains these variables, so a link opens the application with the same
// profile and account server.
const named = ["ASSISTANT_DATA_DIR", "ASSISTANT_SERVER_URL"].flatMap((name) => {
  const value = process.env[name];
  return value ? `${name}=${name.endsWith("DIR") ? resolve(value) : value}` : [];
});
environment.ASSISTANT_START = JSON.stringify([process.execPath, import.meta.filename, ...named]);

if (isFresh) {
  const folder = mkdtempSync(join(tmpdir(), "velmora-"));
  endings.push(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  environment.ASSISTANT_DATA_DIR = folder;
}
if (isDevelopment) {
  const { createServer } = await import("vite");
  await buildPageScript();
  const server = await createServer({
    configFile: join(ROOT, "vite.config.ts"),
    // The tips are in a sandboxed frame, whose origin is "null".
    server: { host: "127.0.0.1", cors: { origin: "null" } },
  });
  await server.listen();
  endings.push(() => server.close());
  environment.ASSISTANT_PAGE_URL = server.resolvedUrls?.local[0];
} else {
  await buildIfChanged().catch((error: unknown) => {
    console.error(explainBuild(error));
    process.exit(1);
  });
}
const profile = resolve(environment.ASSISTANT_DATA_DIR ?? profileFolder(false));
try {
  environment.ASSISTANT_SERVER_URL = serverOf(profile, environment.ASSISTANT_SERVER_URL);
} catch (error) {
  console.error((error as Error).message);
  process.exit(1);
}
if (!environment.ASSISTANT_SERVER_URL) {
  const server = await startLocalServer(join(profile, "account-server")).catch((error: unknown) => {
    console.error(explainStart(error, profile));
    process.exit(1);
  });
  endings.push(() => server.close());
  Object.assign(environment, server.settings);
  console.log(`Your account server: ${server.url}`);
} else {
  // This server was started by another launch. A second device or person can sign in there too.
  const settings = localClientSettings(environment.ASSISTANT_SERVER_URL);
  const { ASSISTANT_SERVER_URL } = { ...environment, ...settings };
  Object.assign(environment, { ...settings, ...environment, ASSISTANT_SERVER_URL });
}

const passedOn = words.filter((word) => !["--dev", "--fresh"].includes(word) && !isVariable(word));
const application = spawn(process.execPath, [join(ROOT, "main/run.js"), ...passedOn], {
  stdio: "inherit",
  env: environment,
});
// The application handles Ctrl+C itself and closes properly.
process.on("SIGINT", () => {});
for (const signal of ["SIGTERM", "SIGHUP"] as const) {
  process.on(signal, () => application.kill(signal));
}
const code = await new Promise<number>((resolve) => {
  application.on("exit", (exitCode) => resolve(exitCode ?? 1));
});
for (const end of endings.reverse()) await end();
process.exit(code);

/**
 * The folder may belong to somebody else who has changed the sources but not started the
 * application since.
 */
function explainBuild(error: unknown): string {
  const { code } = error as NodeJS.ErrnoException;
  if (code !== "EACCES" && code !== "EPERM") return String(error);
  return `The files in ${ROOT} have changed and must be built anew, which you may not do there. Whoever they belong to has to run npm start first.`;
}
