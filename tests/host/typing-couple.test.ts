// @vitest-environment jsdom
//
// Two people who write in one note, letter by letter. The editors, their drafts, the stores and
// the sync engines are the real ones; the server is in memory and the clock is played, so that
// minutes of typing take a moment. In every third stretch one of them has no line meanwhile.
// Afterwards every word must stand there once, and every item on a line of its own.
// More of them, from another seed:
//
//   SEED=1000 ROUNDS=200 npx vitest run tests/host/typing-couple.test.ts

import { EditorView as SourceView, runScopeHandlers } from "@codemirror/view";
import { TextSelection } from "prosemirror-state";
import { EditorView as PageView } from "prosemirror-view";
import { createElement, type ReactElement } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { EventHub } from "../../main/host/backend/event-hub.ts";
import { DocumentOperations } from "../../main/host/backend/document-operations.ts";
import { nextTurn } from "../../main/lib/async.ts";
import { PMEditor, type PMEditorHandle } from "../../renderer/notes/editor/PMEditor.tsx";
import { NoteDraft } from "../../renderer/notes/note-draft.ts";
import { NoteEditor } from "../../renderer/notes/NoteEditor.tsx";
import { randomFrom } from "../stand-ins/random.ts";
import { LogServer, TestDevice } from "../stand-ins/sync-devices.ts";

// From here on, one of them clicks behind a blank where the next word arrives.
const { SEED: firstSeed = "100", ROUNDS: rounds = "3" } = process.env;
const NOTE = "note";

beforeEach(() => {
  // Only these are played. #playOut awaits nextTurn() while the clock stands still, which would
  // hang if that waited for one of these timers.
  vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"] });
  // The source editor would measure its lines, but this page has no layout.
  vi.spyOn(document.defaultView!, "requestAnimationFrame").mockReturnValue(0);
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * The text is the note's body at the start. Both writers run `write` at the same time, and isFirst
 * is true for ada. Couple takes the function out of its scene before calling it, so it can't use
 * `this`.
 */
interface Scene {
  text: string;
  write: (writer: Writer, isFirst: boolean) => Promise<void>;
}

const SCENES: Record<string, Scene> = {
  "both add at the end of one list": {
    text: "Shopping\n\n- [ ] Milk\n- [ ] Eggs\n",
    // Both press Enter behind the same item, so six new items compete for one place in the list.
    async write(writer) {
      await writer.click("Eggs");
      for (let count = 0; count < 3; count++) await writer.addItem();
    },
  },
  "both go on with one line": {
    text: "We fly on Saturday.\n",
    async write(writer) {
      // The click goes to the end of the line, not right behind "Saturday.", so each pair of words
      // follows whatever has arrived there by then.
      for (const count of [2, 2, 2]) {
        await writer.click("Saturday.");
        await writer.goOn(count);
      }
    },
  },
  "they write next to each other": {
    text: "Packing\n\n1. Passports\n2. Chargers\n3. Sandals\n\nThanks!\n",
    // Ada's new item belongs between the two lines that they extend, and ben's directly below his
    // own. Then one goes on in the list and the other in the paragraph after it.
    async write(writer, isFirst) {
      await writer.click(isFirst ? "Passports" : "Chargers");
      await writer.goOn(2);
      await writer.addItem();
      await writer.click(isFirst ? "Sandals" : "Thanks!");
      await writer.goOn(3);
    },
  },
  "both add the same thing, and go on with the line below": {
    text: "- [ ] Milk\n- [ ] Eggs\n\nBack on Sunday.\n",
    async write(writer, isFirst) {
      // Somebody who sees the other's towels and adds some wants more of them.
      writer.isOnline = isFirst;
      await writer.click("Eggs");
      await writer.addItem();
      // The couple keeps its items in a set, so both writers' "Towels" count as one, and #faults
      // wants to find the word once.
      await writer.addItem("Towels");
      await writer.addItem();
      await writer.click("Sunday.");
      await writer.goOn(3);
    },
  },
};

/**
 * The first mode is ada's and the second is ben's.
 */
const MODES = [
  ["live", "live"],
  ["live", "source"],
  ["source", "source"],
] as const;

/**
 * With the defaults, 100 and 3, the seeds are 100, 101 and 102.
 */
const seeds = Array.from({ length: Number(rounds) }, (_, round) => Number(firstSeed) + round);
for (const [name, scene] of Object.entries(SCENES)) {
  for (const modes of MODES) {
    const title = `${name}, ${modes.join(" with ")}, seeds ${seeds[0]} to ${seeds.at(-1)}`;
    test(title, { timeout: 3_600_000 }, async () => {
      // Collected over all seeds, so that one failing test names each seed that went wrong instead
      // of stopping at the first.
      const faults: string[] = [];
      for (const seed of seeds) {
        const found = await new Couple(seed, scene, modes).write();
        if (found.length) faults.push(`seed ${seed}: ${found.join("; ")}`);
      }
      expect(faults, `${faults.length} of ${seeds.length} went wrong`).toEqual([]);
    });
  }
}

// Those who write

type Mode = "live" | "source";

/**
 * One stretch of writing. Words, pauses and typing speeds of both writers are drawn from one
 * generator, so a seed repeats a stretch only as long as the draws keep their order; an additional
 * draw changes all that follow it.
 */
class Couple {
  readonly server = new LogServer();
  readonly writers: Writer[];
  readonly #random: () => number;
  readonly #scene: Scene;
  /** What was typed: new items, and words that continue a line. */
  readonly items = new Set<string>();
  readonly words = new Set<string>();
  /**
   * How many syncs are under way. It is a count, as both writers may sync at once, and #playOut
   * holds the clock until it is back at 0.
   */
  syncing = 0;

  constructor(seed: number, scene: Scene, modes: readonly Mode[]) {
    this.#random = randomFrom(seed);
    this.#scene = scene;
    this.writers = ["ada", "ben"].map((name, at) => new Writer(name, this, modes[at]!));
  }

  /** Returns what is wrong afterwards; empty if everything is right. */
  async write(): Promise<string[]> {
    const { writers } = this;
    const { text, write } = this.#scene;
    writers[0]!.device.store.create({ id: NOTE, type: "note", title: "Ours", body: text });
    // The note has to reach ben's device before the editors open, because open() takes it from the
    // store and expects it to be there.
    await this.#playOut(this.#settle());
    for (const writer of writers) writer.open();
    // A draw from 0 to 3 is above 1 in two of three cases; otherwise ben writes without a line.
    // Ada's stays up. A scene may still overrule this, as its `write` starts later.
    writers[1]!.isOnline = this.between(0, 3) > 1;
    await this.#playOut(Promise.all(writers.map((writer, at) => write(writer, at === 0))));
    writers[1]!.isOnline = true;
    await this.#playOut(this.#settle());
    // Looked for while the editors are still open, as the drafts are compared with the stores too.
    const faults = this.#faults();
    for (const writer of writers) writer.close();
    return faults;
  }

  #faults(): string[] {
    const [text, other] = this.writers.map(({ device }) => device.store.get(NOTE)!.body);
    const faults = text === other ? [] : ["the devices differ"];
    for (const { name, draft } of this.writers) {
      // Ada's stored text is the measure for both drafts. Blanks at the ends of lines may differ.
      if (tidy(draft.readBody()) !== tidy(text!)) faults.push(`${name} sees another text`);
    }
    const count = Map.groupBy(wordsOf(text!), (word) => word);
    // Each of these words must be there exactly once, so the text of a scene may not use a word
    // twice either.
    const known = wordsOf([this.#scene.text, ...this.items, ...this.words].join(" "));
    for (const word of known) {
      const times = count.get(word)?.length ?? 0;
      if (times !== 1) faults.push(`"${word}" is there ${times} times`);
    }
    // Finds words that were torn apart or run together. If "badoke" and "minura" became
    // "badokeminura", both would be there 0 times, and this would add that nobody wrote the long
    // one.
    for (const word of new Set(count.keys()).difference(new Set(known))) {
      faults.push(`nobody wrote "${word}"`);
    }
    // Takes off the list marker: "- [ ] Milk" becomes "Milk", and "2. Chargers" becomes
    // "Chargers".
    const lines = text!.split("\n").map((line) => line.replace(/^(?:- \[ \]|\d+\.) +/, ""));
    for (const item of this.items) {
      // The rest of the line must equal the item, so a scene may not let anybody go on behind an
      // item that was added.
      if (!lines.includes(item)) faults.push(`"${item}" has no line of its own`);
    }
    // The text is added only to other faults, since an empty list means that all is well.
    return faults.length ? [...faults, JSON.stringify(text)] : [];
  }

  async #settle(): Promise<void> {
    // Ada syncs before ben in each round, so what ben sends in one can come back to her in the
    // next. Several rounds also leave time for edits that the drafts make in response.
    for (let round = 0; round < 4; round++) {
      await wait(3000);
      for (const writer of this.writers) await writer.sync();
    }
  }

  /**
   * Moves the clock from one timer to the next. It stands still while devices talk to each other.
   */
  async #playOut(work: Promise<unknown>): Promise<void> {
    let isOver = false;
    // Failed work ends the loop as well, and the error reaches the caller when `end` is awaited.
    const end = work.finally(() => (isOver = true));
    while (!isOver) {
      // Runs at least once per timer, so that promises which the last timer resolved can go on
      // before the clock moves again.
      do await nextTurn();
      while (this.syncing);
      // Nothing else moves the clock, so whoever awaits wait() outside of #playOut waits forever.
      vi.advanceTimersToNextTimer();
    }
    await end;
  }

  between = (least: number, most: number): number => least + this.#random() * (most - least);

  /**
   * Three pairs of a consonant and a vowel, such as "badoke": one run of letters, which wordsOf
   * finds as one word.
   */
  newWord(): string {
    const pick = (letters: string) => letters[Math.floor(this.between(0, letters.length))]!;
    const syllables = Array.from({ length: 3 }, () => pick("bdfgklmnprstv") + pick("aeiou"));
    return syllables.join("");
  }
}

/**
 * A person with a device, a draft and an editor. What is typed goes from the editor into the
 * draft, which writes it through the document operations into the device's store; the device's
 * onLocalChange then starts #push, which syncs this writer and afterwards the other one.
 */
class Writer {
  readonly name: string;
  readonly device: TestDevice;
  draft!: NoteDraft;
  isOnline = true;
  readonly #couple: Couple;
  readonly #mode: Mode;
  readonly events = new EventHub();
  readonly #documents: DocumentOperations;
  #editor!: Editor;
  #isPushing = false;

  constructor(name: string, couple: Couple, mode: Mode) {
    this.name = name;
    this.#couple = couple;
    this.#mode = mode;
    this.device = new TestDevice(name, couple.server, { onLocalChange: () => void this.#push() });
    this.device.start();
    const { store } = this.device;
    const { events } = this;
    this.#documents = new DocumentOperations({
      documents: store,
      currentAccountId: () => "account",
      onChanged: () => events.emit({ type: "docs-changed" }),
      isFromOthers: () => false,
      beforeRead: (ids) => events.tellSynced(ids),
    });
    events.follow(store);
  }

  open(): void {
    const { store } = this.device;
    // Plays the way to the host and back, up to 12 ms each. Letters may be typed in between, so an
    // answer can be out of date when it arrives.
    const answer = async <Answer>(work: () => Answer): Promise<Answer> => {
      await this.pause(12);
      const value = work();
      await this.pause(12);
      return value;
    };
    this.draft = new NoteDraft(store.get(NOTE)!, {
      read: (id) => answer(() => this.#documents.list({ ids: [id] })[0]),
      write: (id, edit) => answer(() => this.#documents.update(id, edit)),
      restore: (note) => answer(() => this.#documents.create(note)),
      delete: (id) => answer(() => this.#documents.delete(id)),
      isOpen: () => true,
    });
    this.#editor = (this.#mode === "live" ? openPage : openSource)(this.draft);
    this.events.onEvent((event) => {
      if (event.type !== "docs-changed") return;
      // The draft itself decides whether a change concerns it and has to be fetched.
      if (this.draft.handleChanges(event.changed)) void this.draft.catchUp();
    });
  }

  close(): void {
    this.#editor.close();
    this.device.engine!.close();
  }

  async sync(): Promise<void> {
    if (!this.isOnline) return;
    this.#couple.syncing++;
    // Counted down after a failure too; otherwise #playOut would wait for this sync forever.
    await this.device.engine!.syncNow().finally(() => this.#couple.syncing--);
  }

  /** Syncs soon after an edit, so that the others are told. */
  async #push(): Promise<void> {
    // Edits within the 150 ms share one push. The flag falls before the sync begins, so an edit
    // during the sync starts another push.
    if (this.#isPushing) return;
    this.#isPushing = true;
    await wait(150);
    this.#isPushing = false;
    await this.sync();
    await wait(this.#couple.between(170, 270));
    // Without a line nothing was sent, so there is nothing to tell the other one.
    if (!this.isOnline) return;
    for (const other of this.#couple.writers) if (other !== this) await other.sync();
  }

  pause = (mostMs: number): Promise<void> => wait(this.#couple.between(0, mostMs));

  async click(words: string): Promise<void> {
    await this.pause(2000);
    this.#editor.goBehind(words);
    // Changes may arrive between the click and the first letter, and the cursor has to keep its
    // place in the text.
    await this.pause(600);
  }

  /** Presses Enter, thinks, and types one or two words. */
  async addItem(item = this.#newWords(Math.round(this.#couple.between(1, 2)))): Promise<void> {
    this.#editor.press("Enter");
    // Meanwhile the new item is empty, and the other one's changes may arrive around it.
    await this.pause(1500);
    this.#couple.items.add(item);
    await this.#type(item);
    await this.pause(1500);
  }

  async goOn(count: number): Promise<void> {
    const words = this.#newWords(count);
    this.#couple.words.add(words);
    // Without the blank, the new word would become one with the last word of a line such as
    // "Passports".
    await this.#type(` ${words}`);
  }

  #newWords(count: number): string {
    return Array.from({ length: count }, () => this.#couple.newWord()).join(" ");
  }

  async #type(text: string): Promise<void> {
    // With the factor below, a letter takes 36 to 285 ms, so some follow within the 150 ms of a
    // push and others don't.
    const letterMs = this.#couple.between(60, 190);
    for (const letter of text) {
      this.#editor.type(letter);
      await wait(letterMs * this.#couple.between(0.6, 1.5));
    }
  }
}

// Their editors

interface Editor {
  /**
   * Puts the cursor at the end of the whole line or paragraph that contains the words.
   */
  goBehind(words: string): void;
  press(key: "Enter"): void;
  type(letter: string): void;
  close(): void;
}

const PROPS = { docId: NOTE, onHistory() {}, onSave() {}, onOpenWikiLink() {}, onFailed() {} };

function openPage(draft: NoteDraft): Editor {
  let editor!: PMEditorHandle;
  const focus = vi.spyOn(PageView.prototype, "focus");
  const { close } = mount(
    createElement(PMEditor, {
      ...PROPS,
      value: draft.readBody(),
      onDocChanged: () => draft.bodyChanged(),
      ref: (handle) => {
        // React passes null when the editor goes. The draft has to learn of that, but `editor`
        // keeps the last handle.
        if (handle) editor = handle;
        draft.attach(handle);
      },
    }),
  );
  // The editor doesn't give access to its view, but focuses it before anything else.
  editor.undo();
  // The latest call counts, because the spy may also have recorded the other writer's view.
  const view = focus.mock.contexts.at(-1) as PageView;
  // This page has no layout, so nothing can be scrolled.
  view.setProps({ handleScrollToSelection: () => true });

  return {
    goBehind(words) {
      view.state.doc.descendants((node, pos) => {
        if (!node.isTextblock || !node.textContent.includes(words)) return;
        // The last position inside the block. A paragraph "Eggs" at position 10 has a size of 6,
        // so the cursor goes to 15, right behind the "s".
        const end = TextSelection.create(view.state.doc, pos + node.nodeSize - 1);
        view.dispatch(view.state.tr.setSelection(end));
      });
    },
    press(key) {
      const event = new KeyboardEvent("keydown", { key });
      view.someProp("handleKeyDown", (handle) => handle(view, event));
    },
    type(letter) {
      const { from, to } = view.state.selection;
      const insert = () => view.state.tr.insertText(letter, from, to);
      // Plugins may take the letter first, as with real typing, for example to turn a marker into
      // a list. It is inserted plainly only if none of them does.
      const isDone = view.someProp("handleTextInput", (handle) =>
        handle(view, from, to, letter, insert),
      );
      if (!isDone) view.dispatch(insert());
    },
    close,
  };
}

function openSource(draft: NoteDraft): Editor {
  const { host, close } = mount(
    createElement(NoteEditor, {
      ...PROPS,
      value: draft.readBody(),
      onChange: (text) => draft.setBody(text),
      ref: draft.attach,
    }),
  );
  const view = SourceView.findFromDOM(host)!;

  return {
    goBehind(words) {
      const { doc } = view.state;
      view.dispatch({ selection: { anchor: doc.lineAt(doc.toString().indexOf(words)).to } });
    },
    press(key) {
      runScopeHandlers(view, new KeyboardEvent("keydown", { key, keyCode: 13 }), "editor");
    },
    type: (letter) =>
      view.dispatch(view.state.replaceSelection(letter), { userEvent: "input.type" }),
    close,
  };
}

function mount(editor: ReactElement) {
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  // Renders at once, because both callers look for their editor's view directly afterwards.
  flushSync(() => root.render(editor));
  return {
    host,
    close() {
      flushSync(() => root.unmount());
      host.remove();
    },
  };
}

const wait = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms));
/**
 * Only letters count, so list markers, numbers and punctuation drop out: "1. Passports" gives
 * "Passports".
 */
const wordsOf = (text: string): string[] => text.match(/\p{L}+/gu) ?? [];
const tidy = (text: string): string => text.replace(/[ \t]+$/gm, "").trim();
