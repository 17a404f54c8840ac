// Three computers of one person create, fill, rename, lock, unlock and delete whole workspaces,
// sometimes without a connection and between kills. In every other life, one computer is off for 60
// days and has to sign in again. Every computer must say what happened to a workspace because of
// another one. Set LIVES to try more seeds.

import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { DAY_MS } from "../../shared/time.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, sendKey } from "../stand-ins/device.ts";
import { HostProcess } from "../stand-ins/host-processes.ts";
import { randomFrom } from "../stand-ins/random.ts";
import { teaPlugin } from "../stand-ins/tea-plugin.ts";

/**
 * How far the played time is ahead of the real one. The server reads it at each call, but a
 * computer gets it when it starts, so it may change only while the computers in use are off. It
 * isn't set back between lives, which share the server.
 */
let aheadMs = 0;
const server = await startTestServer({ now: () => Date.now() + aheadMs });
afterAll(() => server.close());

/**
 * LIVES=5+3 runs the lives 5, 6 and 7. Without it, these are 1 and 2: an ordinary one, and one in
 * which a computer is off for long.
 */
const [first = 1, count = 2] = (process.env.LIVES ?? "").split("+").filter(Boolean).map(Number);
/**
 * The steps in live() at which days pass are fixed, the last being 23, and the computer that was
 * off returns at STEPS - 4. That has to stay later.
 */
const STEPS = 30;

/**
 * One computer over many runs of its host. The profile folder stays the same through kills and
 * restarts, while start() puts a new process into `host`.
 */
class Computer {
  host!: HostProcess;
  deviceId = "";
  /** What the computer has reported, for a life that fails. */
  output = "";
  /**
   * Set while the line is cut.
   */
  mendLine: (() => void) | undefined;
  readonly name: string;
  readonly #email: string;
  readonly #profile: string;

  constructor(name: string, email: string) {
    this.name = name;
    this.#email = email;
    this.#profile = mkdtempSync(join(tmpdir(), `whole-${name}-`));
  }

  /**
   * Read anew each time, since a page taken before a restart would belong to the process that has
   * ended.
   */
  get page() {
    return this.host.page;
  }

  async start(): Promise<void> {
    this.host = await HostProcess.start({
      profile: this.#profile,
      email: this.#email,
      environment: server.settings,
      clockErrorMs: aheadMs,
      onOutput: (text) => void (this.output += `${this.name}: ${text}`),
    });
  }

  async kill(): Promise<void> {
    this.host.kill();
    // The next start uses the same profile, so the old process must be gone by then.
    await this.host.ended;
  }

  cut(): void {
    // A second cut changes nothing. Otherwise it would replace the function that ends the first
    // one, and mend() couldn't lift both. Only this computer's requests fail.
    this.mendLine ??= server.fail(/\/v1\//, { status: 503 }, { times: 1e9, device: this.deviceId });
  }

  mend(): void {
    this.mendLine?.();
    this.mendLine = undefined;
  }

  /** Signs in again after the sign-in has expired, as the window does. */
  async signInAgain(): Promise<void> {
    await eventually(async () =>
      expect(await this.page.accountStatus()).toMatchObject({ sessionEnded: true }),
    );
    await this.page.accountSignOut({ force: true });
    await this.page.accountSignInWithGoogle({ deviceName: this.name });
    // The key that was kept on this computer must be enough, without a code from another one.
    expect(await this.page.accountAdoptKeptKey()).toBe(true);
    // The sign-in may have brought another id, and cut() has to name the current one.
    this.deviceId = (await this.page.accountStatus()).deviceId!;
  }

  titles = async () => (await this.page.docsList({ type: "note" })).map(({ title }) => title);

  async close(): Promise<void> {
    this.mend();
    await this.kill();
    rmSync(this.#profile, { recursive: true, force: true });
  }
}

async function threeComputers(seed: number): Promise<Computer[]> {
  // All lives use one server, so each needs an account of its own.
  const email = `life-${seed}@home.example`;
  const all = ["laptop", "desk", "attic"].map((name) => new Computer(name, email));
  const [one, ...others] = all as [Computer, ...Computer[]];
  for (const computer of all) {
    await computer.start();
    await computer.page.accountSignInWithGoogle({ deviceName: computer.name });
    computer.deviceId = (await computer.page.accountStatus()).deviceId!;
    // The first computer makes the key before the others sign in; they get it from there below.
    if (computer === one) await one.page.accountSetupVault();
  }
  for (const other of others) {
    await sendKey(one, other);
    await eventually(async () =>
      expect((await other.page.workspaceState()).activeId).not.toBeNull(),
    );
  }
  return all;
}

for (let seed = first; seed < first + count; seed++) {
  test(`whole workspaces, life ${seed}`, { timeout: 600_000 }, async () => {
    const deeds: string[] = [];
    const computers = await threeComputers(seed);
    try {
      // Lives with an even seed are the ones with the long absence.
      await live(computers, randomFrom(seed), deeds, seed % 2 === 0);
    } catch (error) {
      const reports = computers.map(({ output }) => output.slice(-2000)).join("\n");
      // The deeds in their order and the end of each computer's output are what one needs to
      // follow a random life. The original error stays as the cause.
      throw new Error(`life ${seed}:\n${deeds.join("\n")}\n${reports}`, { cause: error });
    } finally {
      for (const computer of computers) await computer.close();
    }
  });
}

/** Lets days pass. Computers that are used in between stay signed in. */
async function passDays(inUse: Computer[], days: number): Promise<void> {
  for (const computer of inUse) {
    computer.mend();
    await computer.host.quit();
  }
  // Moved while these computers are off, so that they start with the same time as the server.
  aheadMs += days * DAY_MS;
  for (const computer of inUse) {
    await computer.start();
    // A request while the sign-in is still valid. Three calls with 20 days each make up the 60
    // days, with a sync in between.
    await computer.page.syncNow().catch(() => {});
  }
}

/**
 * Lets the computers do random deeds and keeps a record of what they may have lost, renamed or
 * unlocked. Then it connects them all, waits until their lists agree, and compares workspaces,
 * news, notes and plugins with that record.
 */
async function live(
  computers: Computer[],
  random: () => number,
  deeds: string[],
  isForMonths: boolean,
): Promise<void> {
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!;
  /**
   * For each workspace: all words in it, and those that were deleted by somebody who had seen them.
   */
  const words = new Map<string, Set<string>>();
  // Only these words may be missing at the end.
  const deleted = new Set<string>();
  // All passwords that a workspace has ever had, the oldest first. Replaced and removed ones stay,
  // because a computer that hasn't heard of the change still asks for them.
  const passwords = new Map<string, Set<string>>();
  // Workspaces that were made without a password or had theirs removed. Only these, and the
  // default one, may end up unencrypted.
  const unprotected = new Set<string>();
  /** The messages about folders that couldn't be deleted. */
  const refusals: string[] = [];
  let made = 0;
  /** For each workspace: all names it has ever had. */
  const called = new Map<string, Set<string>>();
  /** For each computer: the words it had and deleted itself. */
  const had = new Map(computers.map((computer) => [computer, new Set<string>()]));
  const deletedBy = new Map(computers.map((computer) => [computer, new Set<string>()]));
  // Runs after the steps, because a message may call a workspace by any name it had, and a
  // computer owes a message only about workspaces it has listed.
  const look = async () => {
    for (const computer of computers.filter(({ host }) => host.isAlive)) {
      for (const { id, name } of await computer.page.workspacesList()) {
        called.set(id, (called.get(id) ?? new Set()).add(name));
        had.get(computer)!.add(id);
      }
    }
  };

  const open = async ({ page }: Computer, id: string): Promise<boolean> => {
    const { status } = await page.workspaceSwitch(id);
    if (status === "open") return true;
    // Each password is tried twice, because a new one may first need the earlier one.
    for (const password of [...(passwords.get(id) ?? []), ...(passwords.get(id) ?? [])]) {
      const opened = await page.workspaceUnlock({ id, password }).catch(() => undefined);
      if (opened) return true;
    }
    return false;
  };
  const write = async (computer: Computer) => {
    const { activeId } = await computer.page.workspaceState();
    if (!activeId) return "nothing open";
    const word = `word${++made}`;
    await computer.page.docsCreate({ type: "note", title: word });
    // After a deletion on another computer, the window may already show another workspace.
    const state = await computer.page.workspaceState();
    words.set(state.activeId!, (words.get(state.activeId!) ?? new Set()).add(word));
    return `${word} in ${activeId}`;
  };
  // Each deed returns a few words for the log. The names are drawn evenly, so the second entry for
  // `write` makes writing twice as likely as any other deed. Adding or moving an entry changes
  // what a seed does.
  const acts: Record<string, (computer: Computer) => Promise<string>> = {
    write,
    writeOn: write,
    async create(computer) {
      const name = `Space${++made}`;
      const password = random() < 0.3 ? `secret${made}` : undefined;
      const result = await computer.page.workspaceCreate({ name, ...(password && { password }) });
      if (result.status !== "open") return "not made";
      if (password) passwords.set(result.activeId, new Set([password]));
      else unprotected.add(result.activeId);
      return `${name} ${result.activeId} ${password ?? ""}`;
    },
    async folder({ page }) {
      const folders = await page.docsList({ type: "folder" });
      if (folders.length < 3) {
        const { id } = await page.notesCreate({ type: "folder", title: `Folder${++made}` }, null);
        return id;
      }
      // Folders can't be moved into each other, so this may be refused. A folder that exists can
      // always be deleted.
      await page.notesMove(pick(folders).id, pick(folders).id).catch(() => {});
      const gone = pick(folders).id;
      // Noted instead of thrown, so that the life goes on; the list must be empty at the end.
      await page.notesFolderDelete(gone).catch((error: Error) => refusals.push(error.message));
      return `without ${gone}`;
    },
    async plugin({ page }) {
      if ((await page.pluginsList()).length === 0) {
        await page.docsCreate({
          type: "plugin",
          title: "tea",
          data: teaPlugin({ everySeconds: 600 }),
        });
      }
      await page.pluginSetEnabled("tea", random() < 0.7);
      return "";
    },
    async switch(computer) {
      const { id } = pick(await computer.page.workspacesList());
      return `${id} ${await open(computer, id)}`;
    },
    async rename({ page }) {
      const { id } = pick(await page.workspacesList());
      await page.workspaceRename(id, `Name${++made}`);
      return id;
    },
    async protect({ page }) {
      const { activeId } = await page.workspaceState();
      if (!activeId) return "nothing open";
      const newPassword = `secret${++made}`;
      // Tries it without a current password first, which suits an unprotected workspace, and then
      // with each one known. The first that is accepted ends the search.
      for (const currentPassword of [undefined, ...(passwords.get(activeId) ?? [])]) {
        const input = { newPassword, ...(currentPassword && { currentPassword }) };
        const isSet = await page.workspaceSetPassword(input).then(
          () => true,
          () => false,
        );
        if (!isSet) continue;
        passwords.set(activeId, (passwords.get(activeId) ?? new Set()).add(newPassword));
        return `${activeId} ${newPassword}`;
      }
      return "refused";
    },
    async unprotect({ page }) {
      const { activeId } = await page.workspaceState();
      // While the workspace is locked there is no active id, so the list is empty and the deed
      // counts as refused.
      for (const currentPassword of passwords.get(activeId!) ?? []) {
        const isGone = await page.workspaceRemovePassword({ currentPassword }).then(
          () => true,
          () => false,
        );
        if (!isGone) continue;
        unprotected.add(activeId!);
        return activeId!;
      }
      return "refused";
    },
    async delete(computer) {
      const { activeId } = await computer.page.workspaceState();
      const listed = await computer.page.workspacesList();
      const target = listed.find(({ id }) => id !== activeId);
      // Opened first to see which words this computer knows there. Words that another one has
      // added unseen are not given up by the deletion, and must turn up somewhere at the end.
      if (!target || !activeId || !(await open(computer, target.id))) return "nothing to delete";
      const seen = await computer.titles();
      if (!(await open(computer, activeId))) return "locked out of the other";
      await computer.page.workspaceDelete(target.id);
      deletedBy.get(computer)!.add(target.id);
      // Recorded after the deletion has succeeded, as a refused one excuses no missing word.
      for (const word of seen) deleted.add(word);
      return `${target.id} with ${seen.join()}`;
    },
    async kill(computer) {
      await computer.kill();
      await computer.start();
      return "";
    },
    async cut(computer) {
      computer.cut();
      return "";
    },
    async mend(computer) {
      computer.mend();
      await computer.page.syncNow().catch(() => {});
      return "";
    },
  };

  const away = computers[2]!;
  const names = Object.keys(acts);
  for (let step = 0; step < STEPS; step++) {
    // The third computer has no line from step 8 on. It still takes part until step 10, so that it
    // has deeds of its own which the others don't know.
    if (step === 8) away.cut();
    if (isForMonths && step === 11) await away.host.quit();
    if (isForMonths && [13, 18, 23].includes(step)) await passDays(computers.slice(0, 2), 20);
    if (isForMonths && step === STEPS - 4) {
      // Its line must be back before it starts, as signing in again needs the server.
      away.mend();
      await away.start();
      await away.signInAgain();
    }
    const isAway = step >= 8 && step < STEPS - 4;
    // From step 11 to step 25 only the first two are drawn, because the third may be off.
    const computer = pick(isAway && step > 10 ? computers.slice(0, 2) : computers);
    const name = pick(names);
    // Would end the absence too early.
    if (isAway && computer === away && name === "mend") continue;
    // A deed may be refused, for example at a lock screen. That is logged and doesn't end the
    // life.
    const outcome = await acts[name]!(computer).catch(
      (error: Error) => `refused: ${error.message}`,
    );
    deeds.push(`${step} ${computer.name} ${name} ${outcome}`);
    await look();
  }

  for (const computer of computers) computer.mend();
  // Several rounds may be needed, as a computer that syncs early learns of the later ones' changes
  // only in the next. Names are compared along with the ids.
  const found = await eventually(async () => {
    for (const { page } of computers) await page.syncNow().catch(() => {});
    const lists = await Promise.all(
      computers.map(async ({ page }) =>
        (await page.workspacesList()).map(({ id, name }) => `${id} ${name}`).sort(),
      ),
    );
    expect(lists[1]).toEqual(lists[0]);
    expect(lists[2]).toEqual(lists[0]);
    return (await computers[0]!.page.workspacesList()).map(({ id, encrypted }) => ({
      id,
      encrypted,
    }));
  });
  for (const computer of computers) {
    const isListed = (id: string) => found.some((workspace) => workspace.id === id);
    const isTold = async (id: string, what: string) => {
      const { news = [] } = await computer.page.workspaceState();
      return news.some((text) => {
        // The message must say what happened and use some name that the workspace has had.
        return text.includes(what) && [...called.get(id)!].some((name) => text.includes(name));
      });
    };
    for (const id of had.get(computer)!) {
      const isOwnDeed = deletedBy.get(computer)!.has(id);
      // True in two cases: it deleted the workspace, which is listed nonetheless, or it didn't,
      // and the workspace is gone. When its own deletion held, or when a workspace it left alone
      // is still there, it owes no message.
      if (isOwnDeed === isListed(id)) {
        const what = isOwnDeed ? "is back" : "was deleted on another";
        expect(await isTold(id, what), `${computer.name} says that ${id} ${what}`).toBe(true);
      }
    }
  }

  const everywhere = new Set<string>();
  for (const { id, encrypted } of found) {
    if (!encrypted) expect(unprotected.has(id) || id === "default", `${id} is open`).toBe(true);
    for (const computer of computers) {
      // Also makes this the open workspace on all three, which the titles and plugins below are
      // read from.
      expect(await open(computer, id), `${id} opens on the ${computer.name}`).toBe(true);
    }
    const titles = await eventually(async () => {
      for (const { page } of computers) await page.syncNow().catch(() => {});
      const lists = await Promise.all(computers.map(async (each) => (await each.titles()).sort()));
      expect(lists[1]).toEqual(lists[0]);
      expect(lists[2]).toEqual(lists[0]);
      return lists[0]!;
    });
    for (const title of titles) everywhere.add(title);
    const plugins = await Promise.all(computers.map(({ page }) => page.pluginsList()));
    // An enabled plugin without timersOn counts as running its timers on the computer that lists
    // it.
    const runners = plugins.flat().filter(({ enabled, timersOn }) => enabled && !timersOn);
    expect(new Set(plugins.map(({ length }) => length)).size, "plugins alike").toBe(1);
    // Of three computers, one runs them if the plugin is on. It is none if the plugin is off or
    // the workspace has no plugin.
    expect(runners.length, "one computer runs its timers").toBe(plugins[0]![0]?.enabled ? 1 : 0);
  }
  const written = [...words.values()].flatMap((set) => [...set]);
  // If word7 was seen before its workspace was deleted, it may be gone. If word8 was written there
  // unseen by whoever deleted it, it must be in one of the remaining workspaces.
  const lost = written.filter((word) => !everywhere.has(word) && !deleted.has(word));
  expect(refusals).toEqual([]);
  expect(lost, "words that nobody deleted").toEqual([]);
}
