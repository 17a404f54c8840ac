// Runs every check, several at the same time, and prints one summary. With the argument "types",
// only types are checked. The output of a check is printed only if it fails.

import { spawn } from "node:child_process";
import { closeSync, existsSync, mkdirSync, openSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { styleText } from "node:util";
import { installBrowser } from "./install-browser.ts";

const ROOT = join(import.meta.dirname, "..");
const CACHE = join(ROOT, ".cache");

/** Even on a slow machine, a program that is still running after this time hangs. */
const LIMIT_MS = 60 * 60_000;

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
  const { code, output } = await run(name, program, args, { NODE_OPTIONS: ROOMY });
  const passed = code === 0 ? 1 : 0;
  return report({ name, passed, failed: 1 - passed, output }, started);
}

/** If a run crashes before it writes its results, that counts as one failure. */
async function tests(): Promise<Outcome> {
  const name = "tests";
  const started = Date.now();
  const results = join(CACHE, "tests.json");
  rmSync(results, { force: true });
  const { code, output } = await run(name, "vitest", [
    "run",
    "--silent=passed-only",
    // The results don't contain errors outside of tests, but those make the run fail too.
    "--reporter=dot",
    "--reporter=json",
    `--outputFile.json=${results}`,
  ]);
  if (!existsSync(results)) return report({ name, passed: 0, failed: 1, output }, started);

  const counted = JSON.parse(readFileSync(results, "utf8")) as TestResults;
  // Node.js has hung once when all tests had ended. What was written by then tells how they ended.
  const hasFailed = code ?? (!counted.success || output.includes("Unhandled Error"));
  const failed = hasFailed ? Math.max(1, counted.numFailedTests) : 0;
  return report({ name, passed: counted.numPassedTests, failed, output }, started);
}

interface TestResults {
  success: boolean;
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

/** The code is null if the program had to be ended. */
function run(
  name: string,
  program: string,
  args: string[],
  environment: NodeJS.ProcessEnv = {},
): Promise<{ code: number | null; output: string }> {
  // A pipe would stay open for as long as any process that the program has left behind.
  const path = join(CACHE, `${name}.log`);
  const file = openSync(path, "w");
  const child = spawn(program, args, {
    cwd: ROOT,
    env: { ...process.env, ...environment },
    stdio: ["ignore", file, file],
    shell: process.platform === "win32",
    timeout: LIMIT_MS,
    killSignal: "SIGKILL",
  });
  closeSync(file);
  return new Promise((resolve) => {
    child.on("error", (error) => resolve({ code: 1, output: error.message }));
    child.on("exit", (code) => resolve({ code, output: readFileSync(path, "utf8") }));
  });
}
