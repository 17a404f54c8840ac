// Starts the application from the sources, with an account server of its own.
// --dev the interface reloads when its files change
// --fresh uses a new profile and deletes it afterwards
// NAME=VALUE sets an environment variable, for callers without a shell. All other arguments, such
// as a link that was clicked, are passed on to the application.

import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { localClientSettings } from "../account-server/client-settings.ts";
import { explainStart, profileFolder } from "../main/host/profile-folder.ts";
import { buildIfChanged, buildPageScript } from "./build.ts";
import { installBrowser } from "./install-browser.ts";
import { startLocalServer } from "./local-server.ts";
import { serverOf } from "./server-of-profile.ts";

const ROOT = join(import.meta.dirname, "..");
const { env } = process;
const words = process.argv.slice(2);
const isVariable = (word: string) => /^ASSISTANT_[A-Z_]+=/.test(word);
for (const word of words.filter(isVariable)) {
  const [name = "", ...value] = word.split("=");
  env[name] = value.join("=");
}

installBrowser();
// The command for links contains these variables, so a link opens the application with the same
// profile and account server.
const named = ["ASSISTANT_DATA_DIR", "ASSISTANT_SERVER_URL"].flatMap((name) => {
  const value = env[name];
  return value ? `${name}=${name.endsWith("DIR") ? resolve(value) : value}` : [];
});
env.ASSISTANT_START = JSON.stringify([process.execPath, import.meta.filename, ...named]);

// These are called in reverse order at the end.
const endings: (() => unknown)[] = [];
if (words.includes("--fresh")) {
  const folder = mkdtempSync(join(tmpdir(), "velmora-"));
  endings.push(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  env.ASSISTANT_DATA_DIR = folder;
}
if (words.includes("--dev")) {
  const { createServer } = await import("vite");
  await buildPageScript();
  const server = await createServer({
    configFile: join(ROOT, "vite.config.ts"),
    // The tips are in a sandboxed frame, whose origin is "null".
    server: { host: "127.0.0.1", cors: { origin: "null" } },
  });
  await server.listen();
  endings.push(() => server.close());
  env.ASSISTANT_PAGE_URL = server.resolvedUrls!.local[0]!;
} else {
  await buildIfChanged().catch((error: unknown) => fail(explainBuild(error)));
}
const profile = profileFolder(false);
try {
  const server = serverOf(profile, env.ASSISTANT_SERVER_URL);
  if (server) {
    // Another launch has started this server. A second device or person can sign in there too.
    Object.assign(env, { ...localClientSettings(server), ...env, ASSISTANT_SERVER_URL: server });
  } else {
    const own = await startLocalServer(join(profile, "account-server"));
    endings.push(() => own.close());
    Object.assign(env, own.settings);
    console.log(`Your account server: ${own.url}`);
  }
} catch (error) {
  fail(explainStart(error, profile));
}

const passedOn = words.filter((word) => !["--dev", "--fresh"].includes(word) && !isVariable(word));
const application = spawn(process.execPath, [join(ROOT, "main/run.js"), ...passedOn], {
  stdio: "inherit",
});
// The application handles Ctrl+C itself and closes properly.
process.on("SIGINT", () => {});
for (const signal of ["SIGTERM", "SIGHUP"] as const) {
  process.on(signal, () => application.kill(signal));
}
const [code] = (await once(application, "exit")) as [number | null];
for (const end of endings.reverse()) await end();
process.exit(code ?? 1);

function fail(message: string): never {
  console.error(message);
  process.exit(1);
}

/** The folder may belong to somebody else who has changed it but not started the application. */
function explainBuild(error: unknown): string {
  const { code } = error as NodeJS.ErrnoException;
  if (code !== "EACCES" && code !== "EPERM") return String(error);
  return `The files in ${ROOT} have changed and must be built anew, which you may not do there. Whoever they belong to has to run npm start first.`;
}
