// Tool servers that run as a command on this computer. Applications started from a desktop have a
// short PATH, without the folders of package managers, so these are added here.

import { execFileSync } from "node:child_process";
import { existsSync, readdirSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";
import {
  getDefaultEnvironment,
  StdioClientTransport,
} from "@modelcontextprotocol/sdk/client/stdio.js";
import type { McpServerConfig } from "../../shared/connections.ts";
import { settledWithin } from "../lib/async.ts";
import { isProgram } from "../shell/platform.ts";
import { MESSAGE_LIMIT_BYTES } from "./own-server-fetch.ts";

export interface FileProbe {
  exists(path: string): boolean;
  isExecutableFile(path: string): boolean;
  /** The files of a folder; empty if it can't be read. */
  list(path: string): string[];
}

const realProbe: FileProbe = {
  exists: existsSync,
  isExecutableFile: isProgram,
  list(path) {
    try {
      return readdirSync(path);
    } catch {
      return [];
    }
  },
};

interface PathOptions {
  probe?: FileProbe;
  home?: string;
}

/** Adds the usual folders after the user's own. */
export function enrichPath(
  basePath: string | undefined,
  { probe = realProbe, home = homedir() }: PathOptions = {},
): string {
  const own = (basePath ?? "").split(delimiter).filter(Boolean);
  return [...new Set([...own, ...candidateDirs(home, probe)])].join(delimiter);
}

function candidateDirs(home: string, probe: FileProbe): string[] {
  const usual = [
    "/opt/homebrew/bin",
    "/usr/local/bin",
    join(home, ".local/bin"),
    join(home, ".volta/bin"),
    join(home, ".bun/bin"),
    join(home, "n/bin"),
    "/opt/local/bin",
    "/usr/bin",
    "/bin",
  ];
  const nodeVersions = [".nvm/versions/node", ".fnm/node-versions"].flatMap((root) =>
    probe
      .list(join(home, root))
      .flatMap((version) =>
        ["bin", "installation/bin"].map((folder) => join(home, root, version, folder)),
      ),
  );
  return [...usual, ...nodeVersions].filter((folder) => probe.exists(folder));
}

interface LookupOptions {
  probe?: FileProbe;
  /** On Windows, the list of extensions that can be run. */
  pathExt?: string;
}

/** Finds a command in the PATH. A command that is given with its path is used as it is. */
export function resolveCommand(
  command: string,
  path: string,
  { probe = realProbe, pathExt }: LookupOptions = {},
): string | undefined {
  if (!command) return undefined;
  if (/[\\/]/.test(command)) return command;

  const known = (pathExt ?? "").split(";").filter(Boolean);
  const hasExtension = known.some((end) => command.toLowerCase().endsWith(end.toLowerCase()));
  // Beside npx.cmd there is a shell script "npx", which Windows can't run.
  const extensions = hasExtension ? ["", ...known] : [...known, ""];
  for (const folder of path.split(delimiter).filter(Boolean)) {
    for (const extension of extensions) {
      const candidate = join(folder, command + extension);
      if (probe.isExecutableFile(candidate)) return candidate;
    }
  }
  return undefined;
}

export function missingCommandMessage(command: string): string {
  const needsNode = ["npx", "node", "npm"].includes(command);
  return [
    `Couldn't find "${command}" on PATH.`,
    needsNode &&
      " This connector runs a Node-based server, so Node.js must be installed (e.g. from https://nodejs.org or `brew install node`).",
    ` If it is installed, set the connection's command to its full path (run \`which ${command}\` in a terminal).`,
  ]
    .filter(Boolean)
    .join("");
}

interface StdioTransportRequest {
  config: Extract<McpServerConfig["transport"], { type: "stdio" }>;
  /** The connection's API key, which goes into the variable `secretEnvVar`. */
  secret?: string;
  secretEnvVar?: string;
  /** Gets everything that the command writes to its standard error. */
  onStderr: (text: string) => void;
}

/** Throws a message for the user if there is no such command. */
export function buildStdioTransport(request: StdioTransportRequest): StdioClientTransport {
  const { config, secret, secretEnvVar = "API_KEY", onStderr } = request;
  const env = { ...getDefaultEnvironment(), ...config.env };
  if (secret) env[secretEnvVar] = secret;
  // On Windows the variable may be called "Path".
  const pathName = Object.keys(env).find((name) => name.toUpperCase() === "PATH") ?? "PATH";
  const path = enrichPath(env[pathName] ?? process.env.PATH);
  env[pathName] = path;

  const command = resolveCommand(config.command, path, { pathExt: process.env.PATHEXT });
  if (!command) throw new Error(missingCommandMessage(config.command));
  const transport = new LocalCommandTransport({
    command,
    args: config.args,
    env,
    stderr: "pipe",
    maxBufferSize: MESSAGE_LIMIT_BYTES,
  });
  transport.stderr?.on("data", (chunk: Buffer) => onStderr(chunk.toString("utf8")));
  return transport;
}

/** Short, because an application that is quitting has only 5 seconds for everything. */
const CLOSE_LIMIT_MS = 500;

/** Normally a command ends when its input does. If it doesn't, it is killed. */
class LocalCommandTransport extends StdioClientTransport {
  override async close(): Promise<void> {
    const { pid } = this;
    const closed = super.close();
    if (pid && !(await settledWithin(closed, CLOSE_LIMIT_MS))) killWithChildren(pid);
  }
}

/** Commands such as npx start the server as a child process, which would otherwise go on. */
function killWithChildren(pid: number): void {
  if (process.platform === "win32") {
    tryTo(() => execFileSync("taskkill", ["/pid", String(pid), "/T", "/F"], { stdio: "ignore" }));
    return;
  }
  const parents = new Map<number, number>();
  tryTo(() => {
    for (const line of execFileSync("ps", ["-A", "-o", "pid=,ppid="], { encoding: "utf8" }).split(
      "\n",
    )) {
      const [child, parent] = line.trim().split(/\s+/).map(Number);
      if (child && parent) parents.set(child, parent);
    }
  });
  const family = new Set([pid]);
  for (const member of family) {
    for (const [child, parent] of parents) if (parent === member) family.add(child);
  }
  for (const member of family) tryTo(() => process.kill(member, "SIGKILL"));
}

function tryTo(action: () => void): void {
  try {
    action();
  } catch {
    // The process has already ended.
  }
}
