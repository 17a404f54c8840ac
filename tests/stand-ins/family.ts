// Simulates a family of three and their account server, which is sometimes restored from a backup.
// Computers sleep, are lost and replaced. People are removed from what is shared and invited again,
// or start their account anew. Afterwards every word has to be where it belongs, and nobody may
// have a word that was written while they were excluded.

import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startTestServer, type TestServer } from "./account-server.ts";
import { eventually, household, type Device, type Household } from "./device.ts";
import { randomFrom } from "./random.ts";

export interface RestorableServer extends Pick<TestServer, "url" | "close" | "signIn"> {
  backUp(): Promise<void>;
  putBack(): Promise<void>;
}

/** A server that keeps its address when it is stopped and its disk is copied or restored. */
export async function startRestorableServer(): Promise<RestorableServer> {
  const folder = mkdtempSync(join(tmpdir(), "restorable-server-"));
  const [dataDir, backup] = [join(folder, "data"), join(folder, "backup")];
  let server = await startTestServer({ dataDir });
  const port = Number(new URL(server.url).port);
  const copy = async (from: string, to: string) => {
    await server.close();
    rmSync(to, { recursive: true, force: true });
    cpSync(from, to, { recursive: true });
    server = await startTestServer({ dataDir, port });
  };
  return {
    url: server.url,
    // After a restart, the first request may use a connection that no longer exists.
    signIn: (...who) => eventually(() => server.signIn(...who)),
    backUp: () => copy(dataDir, backup),
    putBack: () => copy(backup, dataDir),
    async close() {
      await server.close();
      rmSync(folder, { recursive: true });
    },
  };
}

export interface FamilyOptions {
  seed: number;
  steps: number;
  server: RestorableServer;
  /** The host reads the server's address while it loads, so it is passed in. */
  startHost: typeof import("../../main/host/start.ts").startHost;
  log?: (line: string) => void;
}

interface Computer {
  name: string;
  person: Person;
  device: Device;
  isOn: boolean;
  /** Whether the server's backup has it. */
  isBackedUp: boolean;
}

interface Person {
  name: string;
  email: string;
  home: Household;
}

/** A workspace that is shared as a whole, a shared folder, or something private. */
type Place = "family" | "garden" | "own";

interface Word {
  text: string;
  place: Place;
  author: Person;
  /** Everybody who had access when it was written or later. */
  readers: Set<Person>;
  /** After the sharing has ended because its owner lost everything, these people have copies. */
  keptBy?: Set<Person>;
}

const PLACES = ["family", "garden"] as const;

type Members = Record<"family" | "garden", Set<Person>>;

/** Simulates such a life and returns what is wrong afterwards; empty if everything is right. */
export async function liveAsFamily(options: FamilyOptions): Promise<string[]> {
  const family = new Family(options);
  try {
    await family.begin();
    await family.live();
    return await family.judge();
  } catch (error) {
    return [(error as Error).stack!];
  } finally {
    await family.end();
  }
}

class Family {
  readonly #options: FamilyOptions;
  readonly #random: () => number;
  readonly #homes: Household[] = [];
  readonly #people: Person[];
  #computers: Computer[] = [];
  #words: Word[] = [];
  #members: Members = { family: new Set(), garden: new Set() };
  #membersAtBackup = this.#members;
  readonly #onceOut: Members = { family: new Set(), garden: new Set() };
  /** Invited, and perhaps not known to the server since it was put back. */
  readonly #mayBeIn: Members = { family: new Set(), garden: new Set() };
  #familyId = "";
  /** If the workspace has been shared since the server's backup, the words from before that. */
  #wordsBeforeSharing: Set<Word> | undefined;
  #gardenTitle = "";
  /** Those whose account has got another key since the server's backup. */
  #newSinceBackup = new Set<Person>();
  #count = 0;

  constructor(options: FamilyOptions) {
    this.#options = options;
    this.#random = randomFrom(options.seed);
    this.#people = ["ada", "ben", "cleo"].map((name) => {
      const email = `${name}-${options.seed}-${Date.now()}@home.example`;
      return { name, email, home: this.#newHome(email) };
    });
  }

  async begin(): Promise<void> {
    const [ada, ben, cleo] = this.#people as [Person, Person, Person];
    for (const person of [ada, ada, ben, cleo]) await this.#addComputer(person);
    await this.#makePlaces(this.#computers[0]!);
    for (const place of PLACES) {
      for (const person of [ben, cleo]) await this.#invite(place, person);
    }
    await this.#settle();
    await this.#backUp();
  }

  /** Ada makes the workspace and the folder that she will share. */
  async #makePlaces({ person, device: { page } }: Computer): Promise<void> {
    this.#gardenTitle = `Garden ${++this.#count}`;
    const folder = await page.docsCreate({ type: "folder", title: this.#gardenTitle });
    const data = { parentId: folder.id };
    await page.docsCreate({ type: "note", title: "Beds", body: "Beds", data });
    const made = await page.workspaceCreate({ name: "Family", shared: true });
    this.#familyId = (made as { activeId: string }).activeId;
    await page.docsCreate({ type: "note", title: "Plans", body: "Plans" });
    for (const place of PLACES) this.#members[place] = new Set([person]);
  }

  async live(): Promise<void> {
    for (let step = 0; step < this.#options.steps; step++) {
      const happening = this.#pickHappening();
      this.#log(`${step} ${happening}`);
      try {
        await this.#happenings[happening]![1]();
      } catch (error) {
        this.#log(`    ${String(error)}`);
      }
    }
  }

  async end(): Promise<void> {
    for (const home of this.#homes) await home.close();
  }

  // What can happen

  readonly #happenings: Record<string, [weight: number, () => Promise<void>]> = {
    write: [45, () => this.#write()],
    sleep: [7, async () => this.#turnOff(this.#pick(this.#awake()))],
    wake: [10, async () => this.#turnOn(this.#pick(this.#computers))],
    remove: [6, () => this.#remove()],
    invite: [8, () => this.#inviteAgain()],
    "make private": [3, () => this.#makePrivate()],
    "back up the server": [3, () => this.#backUp()],
    "put the server back": [5, () => this.#putBack()],
    "lose a computer": [4, () => this.#replace()],
    "begin anew": [4, () => this.#beginAnew()],
  };

  #pickHappening(): string {
    const all = Object.entries(this.#happenings);
    let at = this.#random() * all.reduce((sum, [, [weight]]) => sum + weight, 0);
    return all.find(([, [weight]]) => (at -= weight) < 0)![0];
  }

  async #write(): Promise<void> {
    const computer = this.#pick(this.#awake()) ?? this.#pick(this.#computers);
    await this.#turnOn(computer);
    const { person, device } = computer;
    const place = this.#pick(["family", "garden", "own"] as const);
    const text = `word${++this.#count}.`;
    if (place !== "own" && !this.#members[place].has(person)) return;
    this.#log(`    ${computer.name} writes ${text} in ${place}`);
    await this.#open(computer, place);
    const { page } = device;
    const notes = await this.#notesIn(computer, place);
    // Only the owner can add notes to a shared folder.
    const isNew = notes.length === 0 || (place !== "garden" && this.#random() < 0.4);
    if (isNew) await page.docsCreate({ type: "note", title: text, body: text });
    else {
      const { id, body } = this.#pick(notes);
      await page.docsUpdate(id, { body: `${body}\n\n${text}`, baseBody: body });
    }
    const readers =
      place === "own" ? new Set([person]) : this.#members[place].union(this.#mayBeIn[place]);
    this.#words.push({ text, place, author: person, readers });
    if (this.#random() < 0.5) await page.syncNow();
  }

  async #remove(): Promise<void> {
    const place = this.#pick(PLACES);
    const person = this.#pick(this.#people.slice(1));
    if (!this.#members[place].has(person)) return;
    const ada = await this.#someOfAda();
    const { page } = ada.device;
    this.#log(`    ${ada.name} takes ${person.name} out of ${place}`);
    // A sleeping computer may have the only copy of something, which would stay there.
    for (const computer of this.#computers) {
      if (computer.person === person) await this.#turnOn(computer);
    }
    await this.#settle();
    await this.#open(ada, place);
    await this.#until(async () => {
      await page.syncNow();
      if (place === "family") {
        const members = await page.sharedWorkspaceMembers(this.#familyId);
        const found = members.find(({ email }) => email === person.email);
        if (found) await page.sharedWorkspaceRemove(this.#familyId, found.account);
      } else {
        const [share] = await page.sharesList();
        const mode = this.#random() < 0.5 ? "stop" : "full";
        await page.shareRemovePerson(share!.collectionId, person.email, mode);
      }
    });
    this.#members[place].delete(person);
    // A server that is put back doesn't know their next invite either.
    this.#membersAtBackup[place].delete(person);
    this.#onceOut[place].add(person);
    await this.#settle();
  }

  /** The members keep copies. The next invite shares the workspace again. */
  async #makePrivate(): Promise<void> {
    const [owner, ...others] = this.#people as [Person, ...Person[]];
    for (const computer of this.#computers) {
      if (computer.person !== owner) await this.#turnOn(computer);
    }
    const ada = await this.#someOfAda();
    await this.#settle();
    await this.#open(ada, "family");
    const { page } = ada.device;
    const family = (await page.workspacesList()).find(({ id }) => id === this.#familyId);
    if (family?.shared?.status !== "active") return;
    this.#log(`    ${ada.name} makes the family's workspace private`);
    await this.#until(() => page.sharedWorkspaceUnshare(this.#familyId));
    for (const person of others) {
      if (this.#members.family.delete(person)) this.#onceOut.family.add(person);
    }
    this.#mayBeIn.family.clear();
    await this.#settle();
  }

  async #inviteAgain(): Promise<void> {
    const place = this.#pick(PLACES);
    const out = this.#people.filter((person) => !this.#members[place].has(person));
    if (out.length > 0) await this.#invite(place, this.#pick(out));
  }

  async #invite(place: "family" | "garden", person: Person): Promise<void> {
    const ada = await this.#someOfAda();
    const guest = await this.#some(person);
    this.#log(`    ${ada.name} invites ${guest.name} to ${place}`);
    await this.#open(ada, place);
    await this.#open(guest, "own");
    const [{ page }, { page: theirs }] = [ada.device, guest.device];
    const reconcile = async () => {
      for (const one of [page, theirs]) {
        await one.syncNow();
        await one.sharedWorkspaceReconcile();
        await one.sharesReconcile();
      }
    };
    await reconcile();
    if (place === "family") {
      await this.#until(async () => {
        const family = (await page.workspacesList()).find(({ id }) => id === this.#familyId)!;
        // A restored server may have forgotten that it was shared.
        if (family.shared?.status !== "active") {
          await page.sharedWorkspaceShare(family.id);
          this.#wordsBeforeSharing = new Set(this.#words);
        }
        await page.sharedWorkspaceInvite(family.id, person.email);
      });
      await this.#until(async () => {
        const [invite] = await theirs.sharedWorkspaceInvites();
        await theirs.sharedWorkspaceAccept(invite!.id, invite!.copyId);
      });
    } else {
      const someone = { email: person.email, role: "editor" } as const;
      await this.#until(async () => {
        const [folder] = (await page.docsList({ type: "folder" })).filter(
          ({ title }) => title === this.#gardenTitle,
        );
        await page.shareFolder(folder!.id, [someone]);
      });
      await this.#until(async () => {
        // A restored server may know an earlier invite, which counts again.
        if (await this.#isGuest(ada, person)) return;
        const [invite] = await theirs.sharesIncoming();
        await theirs.shareAcceptInvite(invite!.id);
      });
    }
    await this.#until(async () => {
      await reconcile();
      await this.#openNow(guest, place);
      if ((await this.#notesIn(guest, place)).length === 0) throw new Error("nothing has come");
    });
    this.#members[place].add(person);
    for (const word of this.#words) {
      if (word.place !== place) continue;
      // A copy of the workspace comes back in with whoever has it.
      if (place === "family" && word.keptBy?.has(person)) delete word.keptBy;
      const isBroughtAlong =
        place === "family" && !word.readers.isDisjointFrom(this.#members.family);
      if (!word.keptBy || isBroughtAlong) word.readers = word.readers.union(this.#members[place]);
    }
  }

  async #isGuest({ device: { page } }: Computer, { email }: Person): Promise<boolean> {
    const people = (await page.sharesList()).flatMap((share) => share.people);
    return people.some((one) => one.email === email && one.status === "accepted");
  }

  async #backUp(): Promise<void> {
    await this.#options.server.backUp();
    const { family, garden } = this.#members;
    this.#membersAtBackup = { family: new Set(family), garden: new Set(garden) };
    for (const computer of this.#computers) computer.isBackedUp = true;
    this.#newSinceBackup.clear();
    this.#wordsBeforeSharing = undefined;
  }

  /**
   * Restores the server. It then doesn't know people who were invited since, and people who were
   * removed are members again.
   */
  async #putBack(): Promise<void> {
    // Only Ada's computers can tell the server who was removed.
    await this.#someOfAda();
    if (this.#newSinceBackup.size > 0) await this.#settleAll();
    await this.#options.server.putBack();
    for (const place of PLACES) {
      const out = this.#members[place].difference(this.#membersAtBackup[place]);
      for (const person of out) {
        this.#members[place].delete(person);
        this.#mayBeIn[place].add(person);
      }
      // This only counts if nobody else can have received it from there.
      const isLost = (word: Word) => word.place === place && out.has(word.author);
      this.#words = this.#words.filter((word) => !isLost(word));
    }
    if (this.#wordsBeforeSharing) {
      // The server doesn't know this log, so the workspace is private again. What others have
      // written there is in their own copies, unless they have lost those.
      for (const word of new Set(this.#words).difference(this.#wordsBeforeSharing)) {
        const isOfOthers = word.place === "family" && word.author !== this.#people[0];
        if (isOfOthers) word.keptBy = word.readers.intersection(new Set([word.author]));
      }
      this.#members.family = new Set(this.#people.slice(0, 1));
      this.#mayBeIn.family.clear();
    }
    await this.#signInAgain();
  }

  /**
   * The server doesn't know the computers that were added since its backup. If it doesn't know the
   * account's present key either, its owner starts fresh with all that is on their computer.
   */
  async #signInAgain(): Promise<void> {
    for (const computer of this.#computers.filter(({ isBackedUp }) => !isBackedUp)) {
      this.#log(`    ${computer.name} signs in again`);
      await this.#turnOn(computer);
      await computer.device.signInAgain();
    }
    for (const person of this.#newSinceBackup) this.#endSharing(person);
    await this.#settle();
    await this.#backUp();
  }

  /** Replaces a computer. Everything on it also exists elsewhere. */
  async #replace(): Promise<void> {
    const computer = this.#pick(this.#computers);
    this.#log(`    ${computer.name}`);
    await this.#turnOn(computer);
    await this.#settle();
    await this.#addComputer(computer.person);
    await this.#turnOff(computer);
    this.#computers = this.#computers.filter((one) => one !== computer);
    await this.#settle();
  }

  /**
   * Somebody loses all their computers and the key. What is private is lost, and all their sharing
   * ends.
   */
  async #beginAnew(): Promise<void> {
    const person = this.#pick(this.#people);
    this.#log(`    ${person.name}`);
    await this.#settleAll();
    for (const computer of this.#computers.filter((one) => one.person === person)) {
      await this.#turnOff(computer);
    }
    this.#computers = this.#computers.filter((one) => one.person !== person);
    person.home = this.#newHome(person.email);
    const lost = (word: Word) => word.place === "own" && word.author === person;
    this.#words = this.#words.filter((word) => !lost(word));
    for (const word of this.#words) {
      word.readers.delete(person);
      word.keptBy?.delete(person);
    }
    const computer = await this.#addComputer(person);
    await computer.device.page.accountUseThisKey();
    this.#newSinceBackup.add(person);
    if (person === this.#people[0]) {
      for (const word of this.#words) {
        if (word.place !== "own") word.keptBy ??= without(this.#members[word.place], person);
      }
      await this.#makePlaces(computer);
    }
    this.#endSharing(person);
    await this.#settle();
  }

  #endSharing(person: Person): void {
    const isOwner = person === this.#people[0];
    for (const place of PLACES) {
      if (isOwner) this.#members[place] = new Set([person]);
      else this.#members[place].delete(person);
      if (isOwner) this.#mayBeIn[place].clear();
      else this.#mayBeIn[place].delete(person);
    }
  }

  // Computers

  #newHome(email: string): Household {
    const { server, startHost } = this.#options;
    const home = household(server, startHost, email);
    this.#homes.push(home);
    return home;
  }

  async #addComputer(person: Person, hasCopy = true): Promise<Computer> {
    const name = `${person.name}-${++this.#count}`;
    const device = await person.home.device(name);
    const other = this.#computers.find((one) => one.person === person && one.isOn);
    if (other && hasCopy) await this.#copy(other.device, device);
    const computer = { name, person, device, isOn: true, isBackedUp: false };
    this.#computers.push(computer);
    return computer;
  }

  /** What others once shared is in no log of this account, so a new computer gets a copy. */
  async #copy({ page: from }: Device, { page: to }: Device): Promise<void> {
    const { id } = await to.syncRelayRequest(true);
    await this.#until(() => from.syncRelayServe(id));
    await to.syncRelayAwait(id);
  }

  async #turnOn(computer: Computer): Promise<void> {
    if (computer.isOn) return;
    this.#log(`    ${computer.name} wakes`);
    await computer.device.start();
    computer.isOn = true;
    await computer.device.page.syncNow();
  }

  async #turnOff(computer: Computer): Promise<void> {
    this.#log(`    ${computer.name} sleeps`);
    await computer.device.quit();
    computer.isOn = false;
  }

  #awake(): Computer[] {
    return this.#computers.filter(({ isOn }) => isOn);
  }

  async #some(person: Person): Promise<Computer> {
    const own = this.#computers.filter((one) => one.person === person);
    const computer = this.#pick(own.filter(({ isOn }) => isOn)) ?? this.#pick(own);
    await this.#turnOn(computer);
    return computer;
  }

  #someOfAda(): Promise<Computer> {
    return this.#some(this.#people[0]!);
  }

  async #settleAll(): Promise<void> {
    for (const computer of this.#computers) await this.#turnOn(computer);
    await this.#settle();
  }

  async #settle(): Promise<void> {
    for (let round = 0; round < 3; round++) {
      for (const { device } of this.#awake()) {
        const { page } = device;
        await page.syncNow();
        await page.sharedWorkspaceReconcile().catch(() => {});
        await page.sharesReconcile().catch(() => {});
      }
    }
  }

  /** Opens a workspace. A new computer may not know it yet. */
  #open(computer: Computer, place: Place): Promise<void> {
    return this.#until(async () => {
      await computer.device.page.syncNow();
      await this.#openNow(computer, place);
    });
  }

  async #openNow({ device: { page } }: Computer, place: Place): Promise<void> {
    const list = await page.workspacesList();
    const joined = list.find(
      ({ shared }) => shared?.role === "member" && shared.status === "active",
    );
    const own = list.some(({ id }) => id === this.#familyId) ? this.#familyId : joined?.id;
    const id = place === "family" ? own : "default";
    if (!id) throw new Error("the workspace is not here");
    if ((await page.workspaceState()).activeId !== id) await page.workspaceSwitch(id);
  }

  /** The notes in the open workspace. */
  async #notesIn({ device: { page } }: Computer, place: Place) {
    const documents = await page.docsList({});
    const garden = documents.find(({ title }) => title === this.#gardenTitle);
    const isIn = {
      family: () => true,
      garden: (parentId: unknown) => garden !== undefined && parentId === garden.id,
      own: (parentId: unknown) => parentId === undefined,
    };
    return documents.filter(({ type, data }) => type === "note" && isIn[place](data.parentId));
  }

  #pick<T>(items: readonly T[]): T {
    return items[Math.floor(this.#random() * items.length)]!;
  }

  #log(line: string): void {
    this.#options.log?.(line);
  }

  async #until<T>(work: () => Promise<T>): Promise<T> {
    for (const limit = Date.now() + 30_000; ;) {
      try {
        return await work();
      } catch (error) {
        if (Date.now() > limit) throw error;
        await pause(100);
      }
    }
  }

  // What must hold afterwards

  async judge(): Promise<string[]> {
    this.#log("everybody is there");
    await this.#settleAll();
    // Ada owns all that is shared, so a new computer of hers can read everything from the logs.
    for (const person of this.#people) await this.#addComputer(person, person !== this.#people[0]);
    await this.#settle();
    await this.#seeWhoIsOut();
    let faults: string[] = [];
    for (let round = 0; round < 6; round++) {
      await this.#settle();
      faults = [];
      for (const computer of this.#computers) faults.push(...(await this.#faultsOf(computer)));
      this.#log(`round ${round}: ${faults.length} faults ${faults[0] ?? ""}`);
      if (faults.length === 0) return [];
      await pause(500);
    }
    return faults;
  }

  /**
   * If somebody was removed and invited again, a restored server and a computer that slept may only
   * know of the removal. That person then has no access until the next invitation.
   */
  async #seeWhoIsOut(): Promise<void> {
    const ada = await this.#someOfAda();
    await this.#open(ada, "own");
    const members = await ada.device.page.sharedWorkspaceMembers(this.#familyId);
    const [share] = await ada.device.page.sharesList();
    const guests = share?.people.filter(({ status }) => status === "accepted") ?? [];
    const inside = { family: members, garden: guests };
    for (const place of PLACES) {
      for (const person of this.#members[place].intersection(this.#onceOut[place])) {
        if (inside[place].some(({ email }) => email === person.email)) continue;
        this.#log(`${person.name} is out of ${place} again`);
        this.#members[place].delete(person);
      }
    }
  }

  async #faultsOf(computer: Computer): Promise<string[]> {
    const { person, device, name } = computer;
    const faults: string[] = [];
    const check = async (place: Place) => {
      await this.#openNow(computer, place);
      const text = JSON.stringify(await this.#notesIn(computer, place));
      for (const word of this.#words.filter(({ keptBy }) => !keptBy)) {
        const isHere = word.place === place && (place !== "own" || word.author === person);
        if (isHere && !text.includes(word.text)) {
          faults.push(`${name} lacks ${word.text}, written by ${word.author.name} in ${place}`);
        }
      }
    };
    const places = PLACES.filter((at) => this.#members[at].has(person));
    for (const place of [...places, "own"] as const) {
      await check(place).catch((error: unknown) =>
        faults.push(`${name}, ${place}: ${String(error)}`),
      );
    }
    let all = "";
    for (const { id } of await device.page.workspacesList()) {
      await device.page.workspaceSwitch(id);
      all += JSON.stringify(await device.page.docsList({}));
    }
    for (const { text, readers, keptBy, place } of this.#words) {
      const isHere = all.includes(text);
      if (isHere && !readers.has(person)) {
        faults.push(`${name} has ${text} of ${place}, written while ${person.name} was out`);
      }
      if (!isHere && keptBy?.has(person)) faults.push(`${name} lacks ${text} of the old ${place}`);
    }
    return faults;
  }
}

function without<T>(all: Set<T>, one: T): Set<T> {
  return all.difference(new Set([one]));
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
