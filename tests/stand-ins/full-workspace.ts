// Fills a closed workspace with notes in folders, conversations, to-dos and events, like years of
// use. As a command it fills all workspaces of a profile:
// node tests/stand-ins/full-workspace.ts PROFILE-FOLDER
// Each text depends only on its number, so the result is always the same.

import { globSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { SqliteTaskStore } from "../../main/agent/task-store.ts";
import { DocumentStore } from "../../main/documents/document-store.ts";
import { openDatabase } from "../../main/store/sqlite.ts";
import { FOLDER_TYPE, NOTE_TYPE } from "../../shared/notes-order.ts";

export interface Amounts {
  /**
   * One folder is added for every 50 notes, rounded up, on top of this count.
   */
  notes: number;
  conversations: number;
  todos: number;
  events: number;
}

export const YEARS_OF_USE: Amounts = {
  notes: 10_000,
  conversations: 5_000,
  todos: 2_000,
  events: 5_000,
};

const TAGS = ["home", "work", "garden", "music", "travel", "books", "money"];
const SENTENCES = [
  "We met by the river and talked about the garden.",
  "The train leaves at seven, and the tickets are in the drawer.",
  "**Bread** wants a slow oven and a long morning.",
  "Ask the neighbours about the ladder before the weekend.",
  "The letter from the library is still unanswered.",
];
const DAY_MS = 86_400_000;

/** `folder` is the folder of one workspace in a profile. */
export function fillWorkspace(folder: string, amounts: Amounts, now = Date.now()): void {
  const store = new DocumentStore(join(folder, "documents.db"));
  store.transaction(() => fillDocuments(store, amounts, now));
  store.close();

  const database = openDatabase(join(folder, "tasks.db"));
  const tasks = new SqliteTaskStore(database);
  // The task store was given this same database object, so its writes belong to this transaction.
  database.transaction(() => {
    for (let number = 0; number < amounts.conversations; number++) {
      const id = `filled-chat-${number}`;
      const prompt = `Question ${number}: ${sentences(number, 1)}`;
      tasks.createTask(id, JSON.stringify({ prompt, policy: { model: "auto" } }));
      tasks.appendMessage(id, { role: "user", content: prompt });
      // Starting one sentence further on keeps the answer from opening with the sentence of the
      // question. Its six sentences fall into two paragraphs, four and two.
      tasks.appendMessage(id, { role: "assistant", content: sentences(number + 1, 6) });
      tasks.updateTask(id, { status: "completed" });
    }
  });
  tasks.close();
}

function fillDocuments(store: DocumentStore, amounts: Amounts, now: number): void {
  // Fractions of a day are allowed: 0.1 is 2.4 hours before `now`.
  const ago = (days: number) => new Date(now - days * DAY_MS).toISOString();
  // 10,000 notes give 200 folders, and a single note still gives one. Without notes there are
  // none, but then the remainder by `folders` below is never computed.
  const folders = Math.ceil(amounts.notes / 50);
  for (let number = 0; number < folders; number++) {
    store.create({ id: `filled-folder-${number}`, type: FOLDER_TYPE, title: `Folder ${number}` });
  }
  for (let number = 0; number < amounts.notes; number++) {
    // Bodies have 8 to 67 sentences, or 800 for numbers 0, 100, 200 and so on. Note 0 is 2.4 hours
    // old and each further one is 2.4 hours older, so note 9,999 was updated 1,000 days ago.
    store.create({
      id: `filled-note-${number}`,
      type: NOTE_TYPE,
      title: `Note ${number}`,
      // Most notes are short, and every hundredth is long.
      body: sentences(number, number % 100 ? 8 + (number % 60) : 800),
      // Every tenth note isn't in a folder.
      data: number % 10 ? { parentId: `filled-folder-${number % folders}` } : {},
      tags: number % 5 ? [] : [tag(number)],
      updatedAt: ago((number + 1) / 10),
    });
  }
  for (let number = 0; number < amounts.todos; number++) {
    // Numbers 0, 4, 8 and so on stay open, the other three of every four are done.
    const isDone = number % 4 > 0;
    const due = new Date(now + ((number % 90) - 5) * DAY_MS).toISOString().slice(0, 10);
    // Spreading 0 or false adds no keys, so even numbers have no `due` and open to-dos no
    // `completedAt`. Where `completedAt` is set, it equals `updatedAt`.
    store.create({
      id: `filled-todo-${number}`,
      type: "todo",
      title: `To-do ${number}`,
      data: {
        status: isDone ? "done" : "open",
        priority: ["high", "medium", "low"][number % 3],
        ...(number % 2 && { due }),
        ...(isDone && { completedAt: ago(number % 300) }),
      },
      tags: [tag(number)],
      updatedAt: ago(number % 300),
    });
  }
  for (let number = 0; number < amounts.events; number++) {
    // All events are within the months that the calendar shows.
    const start = now + (number / amounts.events - 0.4) * 120 * DAY_MS;
    // Starts run from 48 days before `now` to just under 72 days after it. With 5,000 events they
    // are about 35 minutes apart, and as each lasts an hour, neighbours overlap.
    store.create({
      id: `filled-event-${number}`,
      type: "event",
      title: `Event ${number}`,
      data: {
        start: new Date(start).toISOString(),
        end: new Date(start + 3_600_000).toISOString(),
      },
    });
  }
}

function tag(number: number): string {
  // Numbers here are whole and not negative, so the index is in range and the fallback only
  // satisfies the type.
  return TAGS[number % TAGS.length] ?? "";
}

/**
 * Squaring `at` varies the order of the sentences: from 0, six of them have the indexes 0, 1, 4,
 * 4, 1, 0. A blank line follows every fourth.
 */
function sentences(from: number, count: number): string {
  const lines: string[] = [];
  for (let at = 0; at < count; at++) {
    lines.push(`${SENTENCES[(from + at * at) % SENTENCES.length]}${at % 4 === 3 ? "\n\n" : " "}`);
  }
  // Trimming drops the separator after the last sentence. A count of 0 gives an empty text.
  return lines.join("").trim();
}

/** The folders of all workspaces in this profile. */
export function workspaceFolders(profile: string): string[] {
  // The matches are relative to `profile`, so they are resolved against it. A workspace without a
  // `documents.db` isn't found.
  return globSync("accounts/*/workspaces/*/documents.db", { cwd: profile }).map((file) =>
    dirname(resolve(profile, file)),
  );
}

// Importing this module for its functions must not fill anything, so this runs only when it is
// started as a command.
if (import.meta.main) {
  const [profile] = process.argv.slice(2);
  const folders = profile ? workspaceFolders(profile) : [];
  if (!folders.length) {
    console.error("Name a profile folder in which somebody has signed in and quit.");
    process.exit(1);
  }
  for (const folder of folders) {
    fillWorkspace(folder, YEARS_OF_USE);
    console.log(`Filled ${folder}`);
  }
}
