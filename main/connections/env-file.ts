// Environment variables from a file with lines of KEY=VALUE. Those of the process take precedence.

import { readFileSync } from "node:fs";

export function parseEnvFile(contents: string): Map<string, string> {
  const pairs = new Map<string, string>();
  for (const line of contents.split(/\r?\n/).map((text) => text.trim())) {
    const equals = line.indexOf("=");
    if (line.startsWith("#") || equals < 0) continue;
    const key = line.slice(0, equals).trim();
    if (key) pairs.set(key, unquote(line.slice(equals + 1).trim()));
  }
  return pairs;
}

/** Reads the first of these files that exists, even if it is empty. */
function readEnvFile(paths: string[]): Map<string, string> {
  for (const path of paths) {
    try {
      return parseEnvFile(readFileSync(path, "utf8"));
    } catch {
      // The next file may be there.
    }
  }
  return new Map();
}

export function loadLocalEnv(paths: string[], environment: NodeJS.ProcessEnv = process.env): void {
  for (const [key, value] of readEnvFile(paths)) environment[key] ??= value;
}

function unquote(value: string): string {
  const quoted = /^(["'])(.*)\1$/s.exec(value);
  return quoted ? quoted[2]! : value;
}
