// The application in a separate process, without a desktop. `HostProcess` starts it and calls it
// like the page. It can kill it between two writes, stop it before each, make its disk full or set
// its clock wrong.

import Database from "better-sqlite3-multiple-ciphers";
import fs from "node:fs";
import { enableCompileCache, flushCompileCache, syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import type { AssistantBridge } from "../../bridge/api.ts";
import type { DocumentEdit } from "../../shared/documents.ts";
import { createSecretBox, profileEntry } from "../../main/shell/secret-box.ts";
import { shortPauses } from "./clock.ts";
import {
  FILM_CHANNEL,
  keychainIn,
  type HostAnswer,
  type HostCall,
  type TextEdit,
} from "./host-processes.ts";

const [profile = "", email = ""] = process.argv.slice(2);

let writesLeft = Infinity;
let isFull = false;
let isFilmed = false;
const { readSync, writeSync } = fs;
/** Waits until the other process has done something. */
const beforeStep = () => {
  if (!isFilmed) return;
  writeSync(FILM_CHANNEL, "?");
  readSync(FILM_CHANNEL, Buffer.alloc(1));
};
/** During a transaction nothing is on the disk yet, so there is no need to stop. */
const beforeWrite = ({ inTransaction = false } = {}) => {
  if (writesLeft-- <= 0) process.kill(process.pid, "SIGKILL");
  if (!inTransaction) beforeStep();
};

interface Statement {
  source: string;
  database: Database.Database;
  run(...values: unknown[]): unknown;
}
const statements = Object.getPrototypeOf(new Database(":memory:").prepare("SELECT 1")) as Statement;
const run = statements.run;
statements.run = function (this: Statement, ...values) {
  beforeWrite(this.database);
  if (isFull && /^\s*(INSERT|UPDATE)/i.test(this.source)) {
    throw new Database.SqliteError("database or disk is full", "SQLITE_FULL");
  }
  return run.apply(this, values);
};
const databases = Database.prototype as { exec(sql: string): unknown };
const exec = databases.exec;
databases.exec = function (this: Database.Database, sql) {
  beforeWrite({ inTransaction: this.inTransaction && sql !== "COMMIT" });
  return exec.call(this, sql);
};

const files = fs as unknown as Record<string, (...values: unknown[]) => unknown>;
for (const name of ["mkdirSync", "writeSync", "renameSync", "rmSync", "copyFileSync"]) {
  const original = files[name]!;
  files[name] = (...values) => {
    beforeWrite();
    if (isFull && name === "writeSync") {
      throw Object.assign(new Error("ENOSPC: no space left on device"), { code: "ENOSPC" });
    }
    return original(...values);
  };
}
syncBuiltinESMExports();

const send = globalThis.fetch;
globalThis.fetch = async (address, init) => {
  const changesNothing = (init?.method ?? "GET") === "GET";
  if (changesNothing) return send(address, init);
  beforeStep();
  const answer = await send(address, init);
  // The request was carried out, but the answer hasn't arrived yet.
  beforeStep();
  return answer;
};

let clockErrorMs = 0;
const TrueDate = Date;
globalThis.Date = class extends TrueDate {
  constructor(...values: unknown[]) {
    if (values.length === 0) super(TrueDate.now() + clockErrorMs);
    else super(...(values as [number]));
  }
  static override now = () => TrueDate.now() + clockErrorMs;
} as DateConstructor;

// Tests start hundreds of these processes and kill them before Node.js would store its compiled
// code.
enableCompileCache(join(import.meta.dirname, "../../node_modules/.cache/compiled-for-tests"));
const { MemoryShell } = await import("./memory-shell.ts");
const { startHost } = await import("../../main/host/start.ts");
flushCompileCache();

const secrets = createSecretBox(
  profileEntry(profile, (name) => {
    const keychain = keychainIn(profile, name);
    return {
      read: () => (fs.existsSync(keychain) ? fs.readFileSync(keychain, "utf8") : null),
      write: (secret) => fs.writeFileSync(keychain, secret),
    };
  }),
);
const shell = Object.assign(new MemoryShell(), { secrets });

const page = () => shell.windows()[0]!.assistant;

const calls = {
  start: async (errorMs: number) => {
    clockErrorMs = errorMs;
    await startHost({
      shell,
      profile,
      argv: [],
      environment: { ...process.env },
      platform: "linux",
      timers: shortPauses,
    });
  },
  page: (name: keyof AssistantBridge, ...args: unknown[]) => {
    // Whoever uses this computer enters their address.
    if (name === "accountSignInWithGoogle") Object.assign(args[0]!, { email });
    return (page()[name] as (...args: unknown[]) => unknown)(...args);
  },
  /**
   * Makes one edit to the present version of a document. Returns false if the document isn't here.
   */
  edit: async (id: string, { insert, remove, data, ...patch }: TextEdit) => {
    const [document] = await page().docsList({ ids: [id] });
    if (!document) return false;
    // Saved like an edit on a screen, so changes from the meantime aren't lost.
    const changed: DocumentEdit = { ...patch, baseBody: document.body };
    if (insert) {
      const words = document.body.split(" ");
      words.splice(Math.floor(insert.at * words.length), 0, insert.word);
      changed.body = words.join(" ");
    }
    if (remove) changed.body = document.body.replace(`${remove} `, "");
    if (data) changed.data = { ...document.data, ...data };
    await page().docsUpdate(id, changed);
    return true;
  },
  killAfter: (writes: number) => void (writesLeft = writes),
  film: () => void (isFilmed = true),
  fillDisk: (full: boolean) => void (isFull = full),
  memory: () => {
    globalThis.gc?.();
    return process.memoryUsage().rss;
  },
  notifications: () => shell.notifications.map(({ title, body }) => `${title}: ${body}`),
  /** The path that the user chooses in a save dialog. */
  saveTo: (path: string) => {
    const { save } = shell.dialogs;
    shell.answers.save = path;
    shell.dialogs.save = async (window, options) => {
      fs.writeFileSync(path, options.bytes);
      return save(window, options);
    };
  },
  quit: () => shell.quit(),
};

process.on("message", ({ id, name, args }: HostCall) => {
  const answer = async (): Promise<HostAnswer> => {
    try {
      const call = calls[name] as (...args: unknown[]) => unknown;
      return { id, value: await call(...args) };
    } catch (error) {
      return { id, error: error instanceof Error ? error.message : String(error) };
    }
  };
  void answer().then((message) => process.send?.(message));
});
process.on("disconnect", () => process.exit());
process.send?.("ready");
