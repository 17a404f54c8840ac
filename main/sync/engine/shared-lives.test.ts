// Random lives of a few people who write in one note and one shopping list, mostly at the same
// place. Afterwards all read the same and have nothing more to say, and every word is where
// somebody put it. A failure names its seed and all that was done:
//
//   LIFE=calm:1234 npx vitest run main/sync/engine/shared-lives.test.ts
//   LIVES=1000 npx vitest run main/sync/engine/shared-lives.test.ts

import { expect, test } from "vitest";
import { randomFrom } from "../../../tests/stand-ins/random.ts";
import { LogServer, TestDevice } from "../../../tests/stand-ins/sync-devices.ts";

/**
 * In a calm life two devices act at once and then all sync. In a wild life three or four act,
 * sync, get killed and see the log pruned in random order.
 */
type Kind = "calm" | "wild";

/**
 * Without LIFE both are undefined, so both kinds run over the seeds from FIRST: with the defaults
 * 1 to 20. A seed in LIFE replaces that range.
 */
const [ONE_KIND, ONE_SEED] = process.env.LIFE?.split(":") ?? [];
const LIVES = Number(process.env.LIVES ?? 20);
const FIRST = Number(process.env.FIRST_LIFE ?? 1);

for (const kind of ["calm", "wild"] as const) {
  if (ONE_KIND && ONE_KIND !== kind) continue;
  const seeds = ONE_SEED
    ? [Number(ONE_SEED)]
    : Array.from({ length: LIVES }, (_, at) => FIRST + at);
  test(`${kind} lives end with every word in its place`, async () => {
    const failures: string[] = [];
    for (const seed of seeds) {
      const life = new Life(kind, seed);
      // A failing life is noted and the loop goes on, so one run counts all failing seeds. The
      // deeds come before the error, and only the first three failures are printed.
      try {
        await (kind === "calm" ? life.meetings() : life.anyOrder());
        await life.rest();
        life.check();
      } catch (error) {
        failures.push(`LIFE=${kind}:${seed}\n${life.deeds.join("\n")}\n${String(error)}`);
      }
      life.end();
    }
    expect(failures.length, failures.slice(0, 3).join("\n\n")).toBe(0);
  });
}

const NOTE = "the-note";
const LIST = "the-list";
const BOXES = ["Milk", "Eggs", "Bread"];
const STOPS = ["Bakery", "Market", "Pharmacy", "Library"];
const ITEMS = ["Apples", "Cheese", "Rice", "Soap"];
const BODY = [
  "Everything for the weekend",
  "",
  ...BOXES.map((name) => `- [ ] ${name}`),
  "",
  ...STOPS.map((name, at) => `${at + 1}. ${name}`),
  "",
].join("\n");

/**
 * A deed that is listed twice is drawn twice as often: both lists together have 14 entries, two of
 * them "type".
 */
const NOTE_DEEDS = ["tick", "stop", "box", "type", "type", "paragraph", "erase", "rename"] as const;
const LIST_DEEDS = ["add", "add", "drag", "check", "reword", "remove"] as const;
type Deed = (typeof NOTE_DEEDS)[number] | (typeof LIST_DEEDS)[number];

interface Item {
  text: string;
  done: boolean;
}

class Life {
  readonly deeds: string[] = [];
  readonly #random: () => number;
  readonly #server = new LogServer();
  readonly #devices: TestDevice[];
  readonly #newDevice: (name: string) => TestDevice;
  /**
   * Keys are document and word, as "the-note:dobabax". A word stays here after it is erased,
   * because even then it must not turn up twice in a line.
   */
  readonly #written = new Map<string, string>();
  readonly #erased = new Set<string>();
  readonly #names = new Set(["Weekend"]);
  #count = 0;
  /**
   * One clock for all devices. It moves on by 1 ms at each reading, so no two readings are equal
   * and a seed gives the same times again.
   */
  #time = Date.parse("2026-01-01T00:00:00Z");

  constructor(kind: Kind, seed: number) {
    // Must be set before the names, which already draw from it. The added 0 or 1 gives the two
    // kinds different sequences: seed 1 becomes 7919 for calm and 7920 for wild.
    this.#random = randomFrom(seed * 7919 + (kind === "calm" ? 0 : 1));
    const names = kind === "calm" ? ["a", "b"] : ["a", "b", "c", "d"].slice(0, 3 + this.#below(2));
    let runs = 0;
    this.#newDevice = (name) =>
      new TestDevice(name, this.#server, {
        now: () => (this.#time += 1),
        nextRunId: () => String(++runs).padStart(8, "0"),
      });
    this.#devices = names.map((name) => this.#newDevice(name));
    for (const device of this.#devices) device.start();
  }

  async meetings(): Promise<void> {
    await this.#begin();
    for (let meeting = 0; meeting < 8; meeting++) {
      const deed = this.#pick([...NOTE_DEEDS, ...LIST_DEEDS]);
      const place = this.#random();
      const word = this.#newWord();
      // Nobody syncs inside this loop, so each device acts without knowing the other's deed. Often
      // both do the same deed at the same place, and half the time with the same word, to make
      // their changes collide.
      for (const device of this.#devices) {
        const isSame = this.#random() < 0.6;
        const isNear = this.#random() < 0.8;
        this.#do(
          device,
          isSame ? deed : this.#pick([...NOTE_DEEDS, ...LIST_DEEDS]),
          isNear ? place : this.#random(),
          this.#random() < 0.5 ? word : this.#newWord(),
        );
      }
      await this.rest();
    }
  }

  async anyOrder(): Promise<void> {
    await this.#begin();
    let place = this.#random();
    let word = this.#newWord();
    for (let step = 0; step < 30; step++) {
      const device = this.#pick(this.#devices);
      const dice = this.#random();
      if (dice < 0.6) {
        // Place and word stay the same over several steps, so that devices which haven't synced in
        // between still meet at one spot.
        if (this.#random() < 0.3) [place, word] = [this.#random(), this.#newWord()];
        this.#doAnything(device, place, this.#random() < 0.3 ? word : this.#newWord());
      } else if (dice < 0.9) {
        this.deeds.push(`${device.name} syncs`);
        await device.engine!.syncNow();
      } else if (dice < 0.95) {
        this.deeds.push(`${device.name} is killed`);
        device.kill();
        device.start();
      } else {
        // The device that has read the least sets the limit for pruning.
        const cursors = this.#devices.map(({ engine }) => engine!.status().changeCursor);
        this.#server.prune(Math.min(...cursors));
      }
    }
  }

  /**
   * Ends once a whole round has left the server's latest number unchanged and no device has
   * anything to push. One round is seldom enough: the first device syncs before the others have
   * pushed. A ninth round fails the life, as the devices would then be answering each other
   * without end.
   */
  async rest(): Promise<void> {
    const isWaiting = ({ engine }: TestDevice) => engine!.status().pendingPush > 0;
    for (
      let round = 0, latest = -1;
      latest !== this.#server.latest || this.#devices.some(isWaiting);
      round++
    ) {
      expect(round, "they keep answering each other").toBeLessThan(8);
      latest = this.#server.latest;
      for (const { engine } of this.#devices) await engine!.syncNow();
    }
    this.deeds.push("all have synced");
  }

  /**
   * Needs a finished rest(). Once all readings are equal, the first one stands for all, and it is
   * compared with what the deeds have recorded.
   */
  check(): void {
    expect(this.#devices.flatMap(({ reports }) => reports)).toEqual([]);
    const readings = this.#devices.map((device) => {
      const [note, list] = [NOTE, LIST].map((id) => device.store.get(id)!);
      return { title: note!.title, body: note!.body, items: list!.data.items as Item[] };
    });
    for (const reading of readings) expect(reading).toEqual(readings[0]);
    const { title, body, items } = readings[0]!;
    const texts: Record<string, string[]> = {
      [NOTE]: body.split("\n"),
      [LIST]: items.map(({ text }) => text),
    };

    // Counts whole words for each line. The text is split at everything that isn't a letter, so
    // marks and numbers don't matter: "- [x] Milk" has "Milk" once.
    const count = (lines: string[], word: string) =>
      lines.map((line) => line.split(/[^\p{L}]+/u).filter((found) => found === word).length);
    for (const [key, document] of this.#written) {
      const word = key.split(":")[1]!;
      const counts = count(texts[document]!, word).filter((found) => found > 0);
      const context = `${word} in ${JSON.stringify(texts[document], null, 1)}`;
      // An erased word may be gone or still there, since another device could have changed its
      // line at the same time. Any other word must be found.
      if (!this.#erased.has(key)) expect(counts, `lost: ${context}`).not.toEqual([]);
      // Two lines with it: both had worded that line anew.
      expect(Math.max(0, ...counts), `doubled: ${context}`).toBeLessThan(2);
    }
    const lines = texts[NOTE]!;
    const written = lines.filter((line) => /\p{L}/u.test(line));
    expect(new Set(written).size, `a line is there twice: ${body}`).toBe(written.length);
    for (const line of lines) {
      // A line with a bracket must be one whole box. "- [ ] Milk - [ ] Eggs" fails, as two lines
      // have run together there.
      if (/[[\]]/.test(line)) expect(line).toMatch(/^- \[[ x]\] [^[\]]+$/);
    }
    for (const name of BOXES) {
      // Finds what the comparison of whole lines can't: "- [x] Milk" beside "- [ ] Milk" is one
      // box twice. None at all is fine, because typing may have changed the line.
      const boxes = lines.filter((line) => new RegExp(`^- \\[[ x]\\] ${name}$`).test(line));
      expect(boxes.length, body).toBeLessThan(2);
    }
    for (const name of STOPS) {
      // The erase deed passes over lines that hold a stop's name, so each name must still be
      // somewhere.
      const found = count(lines, name).filter((times) => times > 0);
      expect(found.length, `${name} in ${body}`).toBeGreaterThan(0);
    }
    const numbers = lines.flatMap((line) => /^(\d+)\. /.exec(line)?.[1] ?? []);
    expect(numbers, body).toEqual(numbers.map((_, at) => String(at + 1)));
    // Titles given at the same time may end up joined by " / ". Each part must be one that
    // somebody gave, or the first title.
    for (const name of title.split(" / ")) expect([...this.#names]).toContain(name);
    const names = texts[LIST]!;
    expect(new Set(names).size, `twice in ${names.join()}`).toBe(names.length);
  }

  end(): void {
    for (const { engine } of this.#devices) engine?.close();
  }

  /**
   * Only the first device creates the documents. The others must receive them before any deed,
   * because the deeds take it for granted that both exist.
   */
  async #begin(): Promise<void> {
    const { store } = this.#devices[0]!;
    store.create({ id: NOTE, type: "note", title: "Weekend", body: BODY });
    const items = ITEMS.map((text) => ({ text, done: false }));
    store.create({ id: LIST, type: "list", title: "Shop", data: { items } });
    await this.rest();
  }

  #doAnything(device: TestDevice, place: number, word: string): void {
    this.#do(device, this.#pick([...NOTE_DEEDS, ...LIST_DEEDS]), place, word);
  }

  #do(device: TestDevice, deed: Deed, place: number, word: string): void {
    this.deeds.push(`${device.name}: ${deed} ${word} at ${place.toFixed(2)}`);
    if ((LIST_DEEDS as readonly string[]).includes(deed)) this.#doInList(device, deed, place, word);
    else this.#doInNote(device, deed, place, word);
  }

  #doInNote({ store }: TestDevice, deed: Deed, place: number, word: string): void {
    if (deed === "rename") {
      const title = `The ${word} days`;
      this.#names.add(title);
      store.update(NOTE, { title });
      return;
    }
    // Where both type the same word into a line, two of it may well be meant.
    if (deed === "type" || deed === "paragraph") word = this.#newWord();
    const lines = store.get(NOTE)!.body.split("\n");
    const placeOf = (isFit: (line: string) => boolean) => {
      const places = lines.flatMap((line, at) => (isFit(line) ? [at] : []));
      return places[Math.floor(place * places.length)];
    };
    // A word that is already in the note would rightly be there twice.
    if (lines.some((line) => line.includes(word))) return;
    const isBox = (line: string) => line.startsWith("- [");
    const isStop = (line: string) => /^\d+\. /.test(line);
    const isFree = (line: string) => /\p{L}/u.test(line) && !isBox(line) && !isStop(line);
    const write = (text: string) => {
      this.#written.set(`${NOTE}:${word}`, NOTE);
      return text;
    };
    if (deed === "tick") {
      const at = placeOf(isBox);
      if (at === undefined) return;
      const line = lines[at]!;
      lines[at] = line.startsWith("- [x") ? line.replace("[x", "[ ") : line.replace("[ ", "[x");
    } else if (deed === "stop") {
      // The 0 is only a placeholder that makes the line a stop. The count below gives the real
      // number: after "1. Bakery" it becomes 2, and Market moves to 3.
      lines.splice(placeOf(isStop)! + 1, 0, write(`0. ${word}`));
    } else if (deed === "box") {
      lines.splice((placeOf(isBox) ?? 1) + 1, 0, write(`- [ ] ${word}`));
    } else if (deed === "paragraph") {
      lines.splice(placeOf(isFree)! + 1, 0, "", write(`A ${word} for everybody`));
    } else if (deed === "type") {
      // The mark is cut off first, so that no word lands before a box or number. Both new words go
      // in side by side, and the second is recorded by hand because write() only records the
      // first.
      const at = placeOf((line) => /\p{L}/u.test(line))!;
      const [mark] = /^(?:- \[.\] |\d+\. )?/.exec(lines[at]!)!;
      const words = lines[at]!.slice(mark.length).split(" ");
      const second = this.#newWord();
      this.#written.set(`${NOTE}:${second}`, NOTE);
      words.splice(this.#below(words.length + 1), 0, write(word), second);
      lines[at] = mark + words.join(" ");
    } else {
      // Only lines without any of the original names can be erased. So the opening line and the
      // stops remain, which the other deeds rely on to find a place.
      const original = [...BOXES, ...STOPS, "Everything"];
      const at = placeOf(
        (line) => /\p{L}/u.test(line) && !original.some((name) => line.includes(name)),
      );
      if (at === undefined) return;
      // Must come before the splice, after which this index holds the next line.
      this.#erase(NOTE, lines[at]!);
      lines.splice(at, 1);
    }
    let number = 0;
    const counted = lines.map((line) => line.replace(/^\d+(?=\. )/, () => String(++number)));
    store.update(NOTE, { body: counted.join("\n") });
  }

  #doInList({ store }: TestDevice, deed: Deed, place: number, word: string): void {
    const { data } = store.get(LIST)!;
    // Copies, so that the changes below don't touch the objects the store handed out.
    const items = (data.items as Item[]).map((item) => ({ ...item }));
    const at = Math.floor(place * items.length);
    const item = items[at];
    if (deed === "add") {
      if (items.some(({ text }) => text === word)) return;
      this.#written.set(`${LIST}:${word}`, LIST);
      items.push({ text: word, done: false });
    } else if (!item) {
      return;
    } else if (deed === "drag") {
      items.splice(at, 1);
      // Mostly to the top, so that drags on several devices compete for the same position.
      items.splice(this.#random() < 0.6 ? 0 : this.#below(items.length + 1), 0, item);
    } else if (deed === "check") {
      item.done = !item.done;
    } else if (deed === "reword") {
      if (item.text.includes(word)) return;
      this.#written.set(`${LIST}:${word}`, LIST);
      item.text = `${item.text} ${word}`;
    } else {
      this.#erase(LIST, item.text);
      items.splice(at, 1);
    }
    store.update(LIST, { data: { ...data, items } });
  }

  #erase(document: string, text: string): void {
    for (const word of text.split(/[^\p{L}]+/u)) this.#erased.add(`${document}:${word}`);
  }

  #newWord(): string {
    // No two are alike.
    const syllables = ["ba", "do", "fe", "gu", "ki", "la", "mo", "ne", "pu", "ri"];
    // Counting from 100 gives at least three syllables: the first word is 100, "dobabax". Words
    // are letters only, because check() splits at everything else.
    const digits = String(this.#count++ + 100).split("");
    return digits.map((digit) => syllables[Number(digit)]).join("") + "x";
  }

  #below(end: number): number {
    return Math.floor(this.#random() * end);
  }

  #pick<T>(list: readonly T[]): T {
    return list[this.#below(list.length)]!;
  }
}
