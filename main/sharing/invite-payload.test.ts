/*
 * Passes names and icons as a sender might write them through `workspacePayload` and compares what
 * remains.
 */
import { expect, test } from "vitest";
import { workspacePayload } from "./invite-payload.ts";

/**
 * The family icon joins several code points, yet has to pass as one emoji.
 */
const cases = [
  { name: "an ordinary name stays", given: ["Family", "👨‍👩‍👧"], shown: ["Family", "👨‍👩‍👧"] },
  {
    name: "a name can't end the program's quotes and name another sender",
    given: ["Family” of ben@home.example?\n“", "👥"],
    shown: ["Family of ben@home.example?", "👥"],
  },
  {
    name: "words in place of the icon don't stand beside the name",
    given: ["Work", "From Ben:"],
    shown: ["Work", "👥"],
  },
];

for (const { name: about, given, shown } of cases) {
  test(about, () => {
    const [name, icon] = given;
    const payload = workspacePayload({ kind: "workspace", workspace: "w1", name, icon });
    // A refused payload would give two undefined values, so the comparison fails instead of a
    // property access throwing.
    expect([payload?.name, payload?.icon]).toEqual(shown);
  });
}
