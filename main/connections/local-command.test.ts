/*
 * These tests run the PATH building and the command lookup against made-up file lists. Each list
 * becomes a probe that stands in for the disk, and the home folder is fixed too, so the programs
 * installed on the computer don't affect the results.
 */
import { delimiter } from "node:path";
import { expect, test } from "vitest";
import {
  enrichPath,
  missingCommandMessage,
  resolveCommand,
  type FileProbe,
} from "./local-command.ts";

function files(...paths: string[]): FileProbe {
  return {
    exists: (path) => paths.some((known) => known === path || known.startsWith(`${path}/`)),
    // Only a listed path itself is a file. For "/a/uvx/x", the folder "/a/uvx" exists but can't be
    // run, which one lookup below relies on.
    isExecutableFile: (path) => paths.includes(path),
    list: (folder) => [
      ...new Set(
        paths
          .filter((path) => path.startsWith(`${folder}/`))
          .map((path) => path.slice(folder.length + 1).split("/")[0]!),
      ),
    ],
  };
}

test("the user's own folders come first, then those where commands usually are", () => {
  const probe = files(
    "/usr/bin/env",
    "/bin/sh",
    "/home/ann/.volta/bin/node",
    "/home/ann/.nvm/versions/node/v22/bin/node",
    "/home/ann/.nvm/versions/node/v24/bin/node",
    "/home/ann/.fnm/node-versions/v20/installation/bin/node",
  );
  // The empty entry and the repeated "/usr/bin" must disappear. "/custom" stays although the probe
  // doesn't know it, because only the added folders are checked for existence.
  const path = ["/usr/bin", "", "/usr/bin", "/custom"].join(delimiter);
  expect(enrichPath(path, { probe, home: "/home/ann" }).split(delimiter)).toEqual([
    "/usr/bin",
    "/custom",
    "/home/ann/.volta/bin",
    "/bin",
    "/home/ann/.nvm/versions/node/v22/bin",
    "/home/ann/.nvm/versions/node/v24/bin",
    "/home/ann/.fnm/node-versions/v20/installation/bin",
  ]);
  expect(enrichPath(undefined, { probe: files(), home: "/home/ann" })).toBe("");
});

const windows = files("/tools/npx", "/tools/npx.CMD", "/tools/run.exe");
const lookups = [
  { name: "the first folder that has it", command: "uvx", found: "/b/uvx", probe: files("/b/uvx") },
  { name: "a folder of that name", command: "uvx", found: undefined, probe: files("/a/uvx/x") },
  { name: "a path, as it is", command: "./server", found: "./server", probe: files() },
  { name: "nothing", command: "", found: undefined, probe: files() },
  // On Windows, the file without an extension is a shell script.
  { name: "what Windows can run", command: "npx", found: "/tools/npx.CMD", probe: windows },
  {
    name: "a name with its extension",
    command: "run.exe",
    found: "/tools/run.exe",
    probe: windows,
  },
];
for (const { name, command, found, probe } of lookups) {
  test(`a command is looked up: ${name}`, () => {
    const path = ["/a", "/b", "/tools"].join(delimiter);
    // For "npx", the extensions are tried in this order before the bare name, so "/tools/npx.CMD"
    // is found and not "/tools/npx". "run.exe" already ends in one of them, so it is tried
    // unchanged first.
    const pathExt = probe === windows ? ".COM;.EXE;.CMD;.exe" : undefined;
    expect(resolveCommand(command, path, { probe, pathExt })).toBe(found);
  });
}

test("whoever lacks Node.js hears where to get it", () => {
  expect(missingCommandMessage("npx")).toContain("https://nodejs.org");
  expect(missingCommandMessage("uvx")).toBe(
    "Couldn't find \"uvx\" on PATH. If it is installed, set the connection's command to its full path (run `which uvx` in a terminal).",
  );
});
