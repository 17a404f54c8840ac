/*
 * Checks how undo picks, orders and reports what it takes back, mostly with to-do actions.
 * Promises that a test settles by hand hold a revert or an action open, so that presses of undo
 * can overlap with it. The tests then compare the reverted labels, the remaining stack and the
 * message.
 */
import { beforeEach, expect, test } from "vitest";
import { aDocument, createFakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { clearUndo, undo, undoable, undoFor, undoNews } from "./undo.ts";

const { push, action } = undoFor("todo");
let reverted: string[] = [];
/**
 * The label is noted only after `revert` has resolved, so a failed one never gets into `reverted`.
 */
const done = (label: string, revert = () => Promise.resolve()) =>
  push({ label, revert: () => revert().then(() => reverted.push(label)) });

beforeEach(() => {
  // The stack and the message belong to the module and would otherwise carry over from test to
  // test.
  globalThis.assistant = createFakeBridge().api;
  clearUndo();
  reverted = [];
});

test("what was done in one workspace isn't taken back in the next", async () => {
  const [begun, slow] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  done("first");
  done("second", () => (begun.resolve(), slow.promise));
  const undone = [undo(["todo"]), undo(["todo"])];
  // Without this wait the place would change before the first revert begins, and neither action
  // would be taken back.
  await begun.promise;
  assistant.setPlace("another");
  slow.resolve();
  await Promise.all(undone);
  expect(reverted).toEqual(["second"]);
});

test("the newest action goes first, each once, and one that fails can be tried again", async () => {
  done("first");
  done("second", () => Promise.reject(new Error("offline")));
  done("third");
  undoFor("list").push({ label: "of another screen", revert: () => Promise.resolve() });

  // Each call reserves its action at once: third, second, first, and nothing for the fourth.
  await Promise.all([1, 2, 3, 4].map(() => undo(["todo"])));
  expect(reverted).toEqual(["third", "first"]);
  expect(undoable("todo")).toEqual(["second"]);
  expect(undoable("list")).toEqual(["of another screen"]);
});

test("undone before it has landed, an action is taken back then, and never an older one", async () => {
  const act = action(async (label: string, landed: Promise<unknown>) => {
    await landed;
    done(label);
  });
  done("older");
  const [slow, failing] = [Promise.withResolvers(), Promise.withResolvers()];
  void act("slow", slow.promise);
  // The first press waits for the unfinished action; the second reserves "older" right away but
  // runs after the first.
  const undone = Promise.all([undo(["todo"]), undo(["todo"])]);
  slow.resolve(undefined);
  await undone;
  expect(reverted).toEqual(["slow", "older"]);

  done("kept");
  const failed = act("failing", failing.promise);
  const nothing = undo(["todo"]);
  failing.reject(new Error("offline"));
  await expect(failed).rejects.toThrow("offline");
  await nothing;
  // Only an action added after the press would qualify, and the failed one added none, so "kept"
  // stays.
  expect(undoable("todo")).toEqual(["kept"]);
  expect(reverted).toEqual(["slow", "older"]);
});

test("the message names what was done last, and then what was taken back", async () => {
  done("Created “Birthday”");
  done("Created “Blood test”");
  await undo(["todo"]);
  expect(undoNews.getSnapshot()).toMatchObject({ text: "Taken back: Created “Blood test”" });
});

test("where nothing was left to take back, the message says so, and older actions can follow", async () => {
  done("older");
  // Answering false still removes the action, which lets the next undo reach "older".
  push({ label: "Completed “Milk”", revert: () => Promise.resolve(false) });
  await undo(["todo"]);
  expect(undoNews.getSnapshot()).toMatchObject({
    text: "Not taken back: Completed “Milk” (changed or deleted since)",
  });
  await undo(["todo"]);
  expect(reverted).toEqual(["older"]);
});

test("what the screen doesn't show is named first, and taken back when undo is pressed again", async () => {
  const made = (id: string) =>
    push({
      label: `Created “${id}”`,
      steps: [{ after: aDocument({ type: "todo", id }) }],
      revert: async () => reverted.push(id),
    });
  const press = () => undo(["todo"], ({ id }) => id === "shown");
  ["hidden", "shown", "just made"].forEach(made);
  // "just made" counts as seen because the message names it, "shown" because the screen shows it.
  await Promise.all([press(), press()]);
  expect(reverted).toEqual(["just made", "shown"]);
  // The message now tells what was taken back, so this press only names "hidden", and the next one
  // reverts it.
  await press();
  expect(undoNews.getSnapshot()).toMatchObject({ text: "Created “hidden”" });
  expect(reverted).toHaveLength(2);
  await press();
  expect(reverted).toEqual(["just made", "shown", "hidden"]);
});

test("after something that can't be taken back, undo says so before it goes on", async () => {
  done("Set “Nap”");
  // Without `revert` the action still takes its turn: the first undo removes it and the second
  // reaches “Nap”.
  push({ label: "Dismissed “Tea”" });
  await undo(["todo"]);
  expect(undoNews.getSnapshot()?.text).toBe("Not taken back: Dismissed “Tea”");
  expect(reverted).toEqual([]);
  await undo(["todo"]);
  expect(reverted).toEqual(["Set “Nap”"]);
});
