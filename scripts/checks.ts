// Runs every check, several at the same time, and prints one summary. With the argument "types",
// only types are checked. The output of a check is printed only if it fails.

import { spawn } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { styleText } from "node:util";
import { installBrowser } from "./install-browser.ts";

const ROOT = join(import.meta.dirname, "..");
const CACHE = join(ROOT, ".cache");

/** Nobody waits for these programs to react, and with more room they clean up their memory less. */
const ROOMY = `${process.env.NODE_OPTIONS ?? ""} --max-semi-space-size=64`;

interface Outcome {
  name: string;
  passed: number;
  failed: number;
  output: string;
}

const hasOnlyTypes = process.argv[2] === "types";
if (!hasOnlyTypes) installBrowser({ display: true });
mkdirSync(CACHE, { recursive: true });

// In one process, the projects share what they read.
const projects = ["shared", "main", "main/shell/page", "renderer", "tour", "tests/e2e"];
const types = check("types", "tsc", ["-b", ...projects]);
const outcomes = await Promise.all(hasOnlyTypes ? [types] : [types, ...others()]);

for (const { name, failed, output } of outcomes) {
  if (failed) console.log(`\n──── ${name} ────\n${output.trim()}`);
}
const sum = (key: "passed" | "failed") => outcomes.reduce((total, next) => total + next[key], 0);
console.log(`\n${sum("passed")} passed, ${sum("failed")} failed`);
process.exit(sum("failed") ? 1 : 0);

function others(): Promise<Outcome>[] {
  const built = check("build", "node", ["scripts/build.ts"]);
  const cache = ["--cache", "--cache-location=.cache/prettier"];
  return [
    check("format", "prettier", ["--check", "--log-level=warn", ...cache, "."]),
    check("lint", "eslint", ["."]),
    check("layers", "node", ["scripts/layers.ts"]),
    built,
    // The end-to-end tests open the built interface.
    built.then(tests),
  ];
}

async function check(name: string, program: string, args: string[]): Promise<Outcome> {
  const started = Date.now();
  const { code, output } = await run(program, args, { NODE_OPTIONS: ROOMY });
  return report({ name, passed: code ? 0 : 1, failed: code ? 1 : 0, output }, started);
}

/** If a run crashes before it writes its results, that counts as one failure. */
async function tests(): Promise<Outcome> {
  const name = "tests";
  const started = Date.now();
  const results = join(CACHE, "tests.json");
  rmSync(results, { force: true });
  const { code, output } = await run("vitest", [
    "run",
    "--silent=passed-only",
    // The results don't contain errors outside of tests, but those make the run fail too.
    "--reporter=dot",
    "--reporter=json",
    `--outputFile.json=${results}`,
  ]);
  if (!existsSync(results)) return report({ name, passed: 0, failed: 1, output }, started);

  const counted = JSON.parse(readFileSync(results, "utf8")) as TestResults;
  const failed = code ? Math.max(1, counted.numFailedTests) : 0;
  return report({ name, passed: counted.numPassedTests, failed, output }, started);
}

interface TestResults {
  numPassedTests: number;
  numFailedTests: number;
}

function report(outcome: Outcome, startedMs: number): Outcome {
  const seconds = ((Date.now() - startedMs) / 1000).toFixed(1).padStart(6);
  const mark = outcome.failed ? styleText("red", "✗") : styleText("green", "✓");
  const count = outcome.passed + outcome.failed > 1 ? ` (${outcome.passed})` : "";
  console.log(`${mark} ${seconds} s  ${outcome.name}${count}`);
  return outcome;
}

function run(
  program: string,
  args: string[],
  environment: NodeJS.ProcessEnv = {},
): Promise<{ code: number; output: string }> {
  const child = spawn(program, args, {
    cwd: ROOT,
    env: { ...process.env, ...environment },
    stdio: ["ignore", "pipe", "pipe"],
    shell: process.platform === "win32",
  });
  let output = "";
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding("utf8").on("data", (text: string) => (output += text));
  }
  return new Promise((resolve) => {
    child.on("error", (error) => resolve({ code: 1, output: error.message }));
    child.on("close", (code) => resolve({ code: code ?? 1, output }));
  });
}
