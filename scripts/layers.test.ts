/*
 * Tries the import rules on paths and sources given as text. Importing layers.ts doesn't start its
 * check of the real folders, because that only runs when the script is called directly, so these
 * tests need no files of the project.
 */
import { expect, test } from "vitest";
import { circles, importsOf, refusal } from "./layers.ts";

const cases = [
  { file: "shared/time.ts", imports: "node:fs", allowed: false },
  { file: "shared/time.ts", imports: "./day-keys.ts", allowed: true },
  { file: "bridge/api.ts", imports: "../main/lib/errors.ts", allowed: false },
  { file: "renderer/shell/App.tsx", imports: "../../main/host/window.ts", allowed: false },
  { file: "renderer/shell/App.tsx", imports: "../../bridge/events.ts", allowed: true },
  { file: "renderer/shell/App.tsx", imports: "react", allowed: true },
  { file: "tour/clip.ts", imports: "../renderer/lib/hooks.ts", allowed: false },
  { file: "main/documents/document-store.ts", imports: "../search/search.ts", allowed: false },
  { file: "main/agent/agent-runner.ts", imports: "../host/start.ts", allowed: false },
  { file: "main/tools/plugin-host.ts", imports: "../documents/document-store.ts", allowed: true },
  { file: "main/documents/document-store.ts", imports: "../tools/manifest.ts", allowed: false },
  { file: "main/application.ts", imports: "./host/start.ts", allowed: true },
  { file: "main/host/start.ts", imports: "../sync/sync-engine.ts", allowed: true },
  { file: "main/agent/a.test.ts", imports: "../../tests/stand-ins/clock.ts", allowed: true },
  { file: "main/agent/a.ts", imports: "../../tests/stand-ins/clock.ts", allowed: false },
];

// Each case becomes a test of its own, so one wrong rule doesn't hide the results of the others.
for (const { file, imports, allowed } of cases) {
  test(`${file} ${allowed ? "may" : "may not"} import ${imports}`, () => {
    expect(refusal(file, imports) === undefined).toBe(allowed);
  });
}

// The source mixes both kinds of quotes, an import without a name and one that spans lines, where
// only the part from "from" on is matched.
test("every way to import is seen", () => {
  const source = `import a from "./a.ts";\nimport "./b.css";\nexport * from './c.ts';
const d = await import("./d.ts");\nimport type {\n  E,\n} from "./e.ts";`;
  expect(importsOf(source)).toEqual(["./a.ts", "./b.css", "./c.ts", "./d.ts", "./e.ts"]);
});

// The circle is listed once although both files are starting points: after the visit from a.ts,
// b.ts counts as done. lib/c.ts is outside the folders checked for circles.
test("a circle of imports is found", () => {
  const imports = { "main/sync/a.ts": ["./b.ts"], "main/sync/b.ts": ["../lib/c.ts", "./a.ts"] };
  expect(circles(new Map(Object.entries(imports)))).toEqual(["main/sync/a.ts → main/sync/b.ts"]);
});
