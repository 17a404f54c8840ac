// Simulates months of use in a minute: two people, three computers and the account server, with
// everything that can happen to them. Afterwards every device must have the same data, everything
// that was written must be there, and nothing may be missing that nobody deleted. The same seed
// gives the same life, except for the exact moments at which the devices talk to each other.

import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { Document } from "../../shared/documents.ts";
import type { TestServer } from "./account-server.ts";
import { randomFrom } from "./random.ts";
import { sendKey } from "./device.ts";
import { HostProcess, type TextEdit } from "./host-processes.ts";

/**
 * What one simulated life needs. `steps` counts the happenings, not days. A life with the same
 * seed still gets new accounts, because the time goes into the addresses, so several lives can use
 * one server.
 */
export interface LifeOptions {
  seed: number;
  steps: number;
  server: TestServer;
  log?: (line: string) => void;
  /**
   * Includes things that take real seconds, such as requests without an answer and devices that
   * need a copy.
   */
  slow?: boolean;
}

/**
 * An action of a user. If it was in progress when everything ended, or was lost with a disk, its
 * result is uncertain.
 */
interface Deed {
  /**
   * The name of the computer, not the id that the server has given it. The id is read anew after
   * each sign-in, while the name stays.
   */
  device: string;
  workspace: string;
  step: number;
  /**
   * False until the action has returned without an error. A restore can set it back to false. What
   * isn't sure may be there afterwards or not, and neither counts as a fault.
   */
  isSure: boolean;
  /**
   * Set after a sync that left nothing pending. A later restore can't make such a deed uncertain,
   * because the computer can get it back from the server.
   */
  isKnownElsewhere: boolean;
  kind: "create" | "delete" | "insert" | "remove" | "field";
  docId: string;
  /** For a deletion, the words that were deleted with it. */
  text: string;
}

interface Computer {
  name: string;
  email: string;
  profile: string;
  /**
   * Remains set after the process has quit or was killed, so its presence doesn't mean that the
   * computer is on. `#awake` checks that.
   */
  host?: HostProcess;
  /**
   * The faults at the server are limited to one computer by this id. It is empty until the first
   * sign-in and has to be read again after later ones.
   */
  deviceId: string;
  /**
   * Present while the computer is offline. Calling it ends the failure at the server.
   */
  goOnline?: () => void;
  /**
   * Takes effect at the next start, because it is passed to the new process.
   */
  clockErrorMs: number;
  isFull: boolean;
  backup?: { folder: string; step: number };
  /**
   * The device was restored to an earlier state. Until it has read its own later changes, these
   * conflict with it.
   */
  isBehindItself: boolean;
  /**
   * Only the sync state was restored at some time. If the documents are restored after that, both
   * are old, and `#restore` then treats this like a restore of both.
   */
  hasOldSync: boolean;
}

/**
 * The name under which all computers record deeds in the shared workspace. The two accounts may
 * know it by different ids, so an id wouldn't bring their deeds and documents together.
 */
const SHARED = "shared";
const HOUR_MS = 3_600_000;

/** Simulates such a life and returns what is wrong afterwards; empty if everything is right. */
export async function liveThrough(options: LifeOptions): Promise<string[]> {
  // The order is fixed: `begin` makes the accounts and the shared workspace, `live` lets things
  // happen, and `judge` repairs everything and compares.
  const life = new Life(options);
  try {
    await life.begin();
    await life.live();
    // The `await` is needed. Without it, `finally` would kill the computers and delete their
    // folder while they are still being compared.
    return await life.judge();
  } finally {
    await life.end();
  }
}

/**
 * Keeps a ledger of what the users did and compares it with what the computers hold in the end. A
 * deed is noted before it is tried and becomes sure when it has succeeded, so an interrupted one
 * is known but not demanded. Failures during the life are only logged; what counts is the state
 * that `judge` finds.
 */
class Life {
  readonly #options: LifeOptions;
  readonly #random: () => number;
  readonly #folder = mkdtempSync(join(tmpdir(), "lives-"));
  readonly #computers: Computer[];
  readonly #deeds: Deed[] = [];
  /**
   * Oldest first, including those that may never have taken effect. It isn't recorded which
   * workspace has which password, so whoever needs one tries them all.
   */
  readonly #passwords: string[] = [];
  readonly #deletedWorkspaces = new Set<string>();
  #createdWorkspaces = new Map<string, { computer: Computer; step: number }>();
  /**
   * Holds the id that the laptop got when creating the shared workspace and the one under which
   * the tablet sees it.
   */
  #sharedIds = new Set<string>();
  #trouble: [string, number][] | undefined;
  readonly #endTrouble: (() => void)[] = [];
  /**
   * The step of the last pruning. Steps begin at 0, so -1 is before any backup and prevents no
   * restore.
   */
  #prunedAt = -1;
  #step = 0;
  #words = 0;

  constructor(options: LifeOptions) {
    this.#options = options;
    this.#random = randomFrom(options.seed);
    const computer = (name: string, person: string): Computer => ({
      name,
      email: `${person}-${options.seed}-${Date.now()}@home.example`,
      profile: join(this.#folder, name),
      deviceId: "",
      clockErrorMs: 0,
      isFull: false,
      isBehindItself: false,
      hasOldSync: false,
    });
    this.#computers = [
      computer("laptop", "ada"),
      computer("desktop", "ada"),
      computer("tablet", "ben"),
    ];
    // The address contains the current time, and two calls can get different ones. It is copied so
    // that laptop and desktop surely belong to the same account.
    this.#computers[1]!.email = this.#computers[0]!.email;
  }

  async begin(): Promise<void> {
    const [laptop, desktop, tablet] = this.#computers as [Computer, Computer, Computer];
    for (const computer of this.#computers) {
      mkdirSync(computer.profile);
      await this.#start(computer);
      await computer.host!.page.accountSignInWithGoogle({ deviceName: computer.name });
      // The desktop creates no key of its own, because it belongs to the laptop's account. It gets
      // the key from the laptop after the loop, when both are signed in.
      if (computer !== desktop) await computer.host!.page.accountSetupVault();
      await this.#noteDevice(computer);
    }
    await sendKey(laptop.host!, desktop.host!);

    const made = await this.#until(() =>
      laptop.host!.page.workspaceCreate({ name: "Family", shared: true }),
    );
    const { activeId } = made as { activeId: string };
    this.#sharedIds.add(activeId);
    await laptop.host!.page.sharedWorkspaceInvite(activeId, tablet.email);
    // An invite may take a moment to arrive. Throwing makes `#until` ask again, and the same is
    // done below until the workspace is active.
    const invite = await this.#until(async () => {
      const [first] = await tablet.host!.page.sharedWorkspaceInvites();
      if (!first) throw new Error("the invite has not come");
      return first;
    });
    await tablet.host!.page.sharedWorkspaceAccept(invite.id, invite.copyId);
    const joined = await this.#until(async () => {
      // Both sides are asked in each attempt, first the one that invited and then the one that
      // accepted, since joining may need something from either of them.
      await laptop.host!.page.sharedWorkspaceReconcile();
      await tablet.host!.page.sharedWorkspaceReconcile();
      const list = await tablet.host!.page.workspacesList();
      const found = list.find(({ shared }) => shared?.status === "active");
      if (!found) throw new Error("the workspace was not joined");
      return found;
    });
    // Without this second id, the tablet's deeds would be filed under its own account and never be
    // compared with those of the other person.
    this.#sharedIds.add(joined.id);
    await tablet.host!.page.workspaceSwitch(joined.id);
  }

  async live(): Promise<void> {
    const { steps } = this.#options;
    for (; this.#step < steps; this.#step++) {
      const computer = this.#pick(this.#computers);
      const happening = this.#pickHappening();
      this.#log(`${this.#step} ${computer.name}: ${happening}`);
      // An error is a normal part of life here: the computer may be off, no document may exist, or
      // the disk may be full. The deeds concerned simply stay uncertain, and the next step
      // follows.
      try {
        await this.#happenings[happening]!(computer);
      } catch (error) {
        this.#log(`    ${String(error)}`);
      }
      // Three of ten steps are followed by a pause of up to 300 ms, in which the running computers
      // can work in the background. The others follow at once, so that actions come close
      // together.
      if (this.#random() < 0.3) await pause(this.#random() * 300);
    }
  }

  async end(): Promise<void> {
    // Also runs if `begin` failed halfway, so a computer may have no process yet. Each process
    // must have ended before the folder is deleted, or it could still write there.
    for (const computer of this.#computers) {
      computer.goOnline?.();
      computer.host?.kill();
      await computer.host?.ended;
    }
    rmSync(this.#folder, { recursive: true, force: true });
  }

  // What can happen

  readonly #weights: Record<string, number> = {
    create: 10,
    write: 25,
    cross: 6,
    tick: 8,
    retitle: 5,
    move: 6,
    delete: 4,
    "delete folder": 1,
    "go offline": 5,
    "go online": 8,
    sleep: 4,
    wake: 12,
    "get killed": 7,
    "fill disk": 2,
    "free disk": 6,
    "back up": 4,
    restore: 3,
    switch: 6,
    "new workspace": 1,
    "delete workspace": 1,
    "set password": 1.5,
    "remove password": 0.5,
    lock: 1,
    "trouble at the server": 4,
    prune: 0.7,
    "sign out": 0.7,
    sync: 8,
  };

  #pickHappening(): string {
    // Each life has its own kinds of trouble. With a little of everything, few things would happen
    // together.
    this.#trouble ??= Object.entries(this.#weights).map(([name, weight]) => {
      // The two random numbers give 1/4 on average, so the factor 4 keeps the mean weight as
      // listed. A single life can have anything from almost none to nearly four times as much, and
      // small values are more frequent.
      return [name, weight * this.#random() * this.#random() * 4];
    });
    const entries = this.#trouble;
    // Draws in proportion to the weights by subtracting them until the number is negative. With
    // the weights 10, 25 and 6, a draw of 30 becomes 20 after the first and -5 after the second,
    // so the second one happens.
    let at = this.#random() * entries.reduce((sum, [, weight]) => sum + weight, 0);
    return entries.find(([, weight]) => (at -= weight) < 0)![0];
  }

  /**
   * The names must be the same as in `#weights`. Each happening throws if it isn't possible at the
   * moment.
   */
  readonly #happenings: Record<string, (computer: Computer) => Promise<void>> = {
    create: async (computer) => {
      const { page } = this.#awake(computer);
      const type = this.#pick(["note", "note", "note", "folder", "list", "todo"]);
      // The id is chosen here, not by the page, so that the deed can be noted before the document
      // exists.
      const id = crypto.randomUUID();
      const isLong = type === "note" && this.#random() < 0.15;
      const data =
        type === "list" ? { items: ["Milk", "Eggs"].map((text) => ({ text, done: false })) } : {};
      // One repetition has 39 UTF-16 units, so the text has 117,000. The emoji consists of several
      // units, and a text that is cut in the wrong place has half a character, which `#missing`
      // looks for.
      const body = isLong ? "All work and no play 🧑‍🚀 makes Jack. ".repeat(3000) : "";
      await this.#do(computer, [{ kind: "create", docId: id, text: type }], () =>
        page.docsCreate({ id, type, title: `${type} ${this.#step}`, body, data }),
      );
    },
    write: async (computer) => {
      const document = await this.#someDocument(computer);
      const edit: TextEdit = {};
      const deeds: Pick<Deed, "kind" | "docId" | "text">[] = [];
      if (this.#random() < 0.7) {
        // No two words begin with the same character, so changing one never affects another.
        const word = `${String.fromCharCode(0x4e00 + this.#words)}${this.#words++}👩‍👧`;
        edit.insert = { word, at: this.#random() };
        deeds.push({ kind: "insert", docId: document.id, text: word });
      }
      if (this.#random() < 0.5) {
        // Each computer writes only the field with its own name. So there is one author whose
        // order is known, and `#missing` can tell which values are allowed at the end.
        edit.data = { [`by ${computer.name}`]: this.#step };
        deeds.push({ kind: "field", docId: document.id, text: String(this.#step) });
      }
      await this.#edit(computer, document, edit, deeds);
    },
    cross: async (computer) => {
      const document = await this.#someDocument(computer);
      // Taken from the ledger rather than from the text, so the word may come from anybody and may
      // be gone already or not have arrived here yet.
      const words = this.#deeds.filter(
        (deed) => deed.kind === "insert" && deed.docId === document.id,
      );
      if (words.length === 0) return;
      const { text } = this.#pick(words);
      await this.#edit(computer, document, { remove: text }, [
        { kind: "remove", docId: document.id, text },
      ]);
    },
    tick: async (computer) => {
      const document = await this.#someDocument(computer, "list");
      // Replaces the whole list. If two computers do so at the same time, nobody can say which
      // should win, so no deed is noted. They only have to agree in the end, and the same goes for
      // titles and tags.
      const items = ["Milk", "Eggs"].map((text) => ({ text, done: this.#random() < 0.5 }));
      await this.#edit(computer, document, { data: { items } }, []);
    },
    retitle: async (computer) => {
      const document = await this.#someDocument(computer);
      const tags = ["red", "blue", "green"].filter(() => this.#random() < 0.5);
      await this.#edit(computer, document, { title: `Title ${this.#step}`, tags }, []);
    },
    move: async (computer) => {
      const { page } = this.#awake(computer);
      const document = await this.#someDocument(computer);
      // If there is no folder, the document is moved to none instead of the step failing.
      const folder = await this.#someDocument(computer, "folder").catch(() => undefined);
      await page.notesMove(document.id, folder?.id ?? null);
    },
    delete: async (computer) => {
      const { page } = this.#awake(computer);
      const { id } = await this.#someDocument(computer);
      // The document was listed without its body. The body is needed to know which words this
      // person deleted knowingly; a word that isn't in it may bring the document back.
      const [document] = await page.docsList({ ids: [id] });
      await this.#do(computer, [{ kind: "delete", docId: id, text: document!.body }], () =>
        page.docsDelete(id),
      );
    },
    "delete folder": async (computer) => {
      const { page } = this.#awake(computer);
      const { id } = await this.#someDocument(computer, "folder");
      await this.#do(computer, [{ kind: "delete", docId: id, text: "" }], () =>
        page.notesFolderDelete(id),
      );
    },
    "go offline": async (computer) => {
      // An existing failure is kept, because otherwise the function that ends it would be lost.
      // The huge number of times means that it lasts until `goOnline` is called.
      computer.goOnline ??= this.#options.server.fail(
        /\/v1\//,
        { status: 503 },
        { times: 1e9, device: computer.deviceId },
      );
    },
    "go online": async (computer) => {
      computer.goOnline?.();
      computer.goOnline = undefined;
    },
    sleep: async (computer) => {
      await this.#awake(computer).quit();
    },
    wake: async (computer) => {
      if (computer.host?.isAlive) return;
      if (this.#random() < 0.3) {
        // Up to 50 hours in either direction. A random number of 0.9 gives 0.4 × 100 = 40 hours
        // ahead. The error stays for later starts until another one is drawn.
        computer.clockErrorMs = Math.round((this.#random() - 0.5) * 100 * HOUR_MS);
      }
      await this.#start(computer);
    },
    "get killed": async (computer) => {
      // Squaring makes early kills more likely: 0.5 gives 20 and 0.9 gives 64, and the highest is
      // 79.
      await this.#awake(computer).call("killAfter", Math.floor(this.#random() ** 2 * 80));
      // Gives the process something to do that the kill can interrupt. The error is ignored, and a
      // deed that was already noted stays uncertain.
      if (this.#random() < 0.7) await this.#happenings.write!(computer).catch(() => {});
    },
    "fill disk": async (computer) => {
      await this.#awake(computer).call("fillDisk", true);
      computer.isFull = true;
    },
    "free disk": async (computer) => {
      if (computer.isFull) await this.#awake(computer).call("fillDisk", false);
      computer.isFull = false;
    },
    "back up": async (computer) => {
      // The process has to end first, so that the files don't change while they are copied. The
      // older backup is deleted before, or files that no longer exist would survive in the new
      // one.
      await computer.host?.quit();
      const folder = `${computer.profile}-backup`;
      rmSync(folder, { recursive: true, force: true });
      cpSync(computer.profile, folder, { recursive: true });
      computer.backup = { folder, step: this.#step };
      await this.#start(computer);
    },
    restore: (computer) => this.#restore(computer),
    switch: async (computer) => {
      const { page } = this.#awake(computer);
      await this.#open(computer, this.#pick(await page.workspacesList()).id);
    },
    "new workspace": async (computer) => {
      const { page } = this.#awake(computer);
      const made = await page.workspaceCreate({ name: `Workspace ${this.#step}` });
      if (made.status !== "open") return;
      this.#createdWorkspaces.set(made.activeId, { computer, step: this.#step });
    },
    "delete workspace": async (computer) => {
      const { page } = this.#awake(computer);
      const { activeId } = await page.workspaceState();
      const list = await page.workspacesList();
      const others = list.filter(
        ({ id, shared }) => id !== activeId && id !== "default" && !shared,
      );
      if (others.length === 0) return;
      const { id } = this.#pick(others);
      // Noted before the call, because the workspace may be gone even if the call fails.
      // `#compare` would otherwise report it as lost.
      this.#deletedWorkspaces.add(id);
      await page.workspaceDelete(id);
    },
    "set password": async (computer) => {
      const { page } = this.#awake(computer);
      const newPassword = `password ${this.#step}`;
      // Noted before the attempt, as the password may be set even if no answer comes. `#open` must
      // be able to try it then.
      this.#passwords.push(newPassword);
      const before = await page.workspaceState();
      const known = this.#passwords.slice(0, -1).reverse();
      // The first attempt is without a password, for a workspace that has none. Then the older
      // ones follow, the latest first. Only an error that mentions a password leads to the next
      // attempt.
      for (const currentPassword of [undefined, ...known]) {
        try {
          await page.workspaceSetPassword({
            newPassword,
            remember: this.#random() < 0.5,
            ...(currentPassword && { currentPassword }),
          });
          this.#log(`    now ${newPassword} on ${before.activeId}`);
          return;
        } catch (error) {
          if (!/password/i.test(String(error))) throw error;
        }
      }
    },
    "remove password": async (computer) => {
      const { page } = this.#awake(computer);
      for (const currentPassword of this.#passwords.toReversed()) {
        const isDone = await page.workspaceRemovePassword({ currentPassword }).then(
          () => true,
          () => false,
        );
        if (isDone) return;
      }
    },
    lock: async (computer) => {
      await this.#awake(computer).page.workspaceLock();
    },
    "trouble at the server": async (computer) => {
      const { server, slow } = this.#options;
      // Losing the answer is listed twice to make it more frequent: two of four, or two of six if
      // slow faults are included. The server may then have done what the computer believes to have
      // failed.
      const faults = [{ status: 500 }, { status: 429 }, "lose answer", "lose answer"] as const;
      const slowFaults = ["stall", "stall body"] as const;
      const fault = this.#pick([...faults, ...(slow ? slowFaults : [])]);
      const times = 1 + Math.floor(this.#random() * 6);
      const routes = /\/v1\/sync\/changes|\/v1\/auth\/refresh/;
      // A fault ends after 1 to 6 requests, but the computer may not make that many. `judge`
      // therefore ends those that are left.
      this.#endTrouble.push(server.fail(routes, fault, { times, device: computer.deviceId }));
    },
    prune: async (computer) => {
      if (!this.#options.slow) return;
      // Somebody must have read everything that is deleted, or no device could send it to the
      // others.
      await this.#open(computer, "default");
      // Without a complete sync, the log may still be needed, so nothing is pruned.
      if (!(await this.#sync(computer))) return;
      const { accountId } = await this.#awake(computer).page.accountStatus();
      this.#options.server.pruneLog(accountId!, "default", Math.floor(this.#random() * 1e4));
      this.#prunedAt = this.#step;
    },
    "sign out": async (computer) => {
      const { page } = this.#awake(computer);
      // Signing in again needs the server, so a computer that is offline stays signed in.
      if (computer.goOnline) return;
      const outcome = await page.accountSignOut({});
      if (!outcome.ok) return this.#log(`    ${outcome.message}`);
      await this.#signInAgain(computer);
    },
    sync: async (computer) => void (await this.#sync(computer)),
  };

  /** Replaces some of the files by older copies, like a restored backup. */
  async #restore(computer: Computer): Promise<void> {
    const { backup, profile } = computer;
    if (!backup) return;
    // Documents and sync state are restored together or alone, because each combination leaves a
    // different disagreement between the two for the next start.
    const kind = this.#pick(["documents", "sync", "both", "list", "list and its sync"]);
    // No device would have the changes that the server has deleted since.
    if (this.#prunedAt >= backup.step && (kind === "sync" || kind === "both")) return;
    this.#log(`    ${kind} as of step ${backup.step}`);
    await computer.host?.quit();
    const names = {
      documents: ["documents.db"],
      sync: ["sync.db"],
      both: ["documents.db", "sync.db"],
      list: ["workspaces.json"],
      "list and its sync": ["workspaces.json", "registry-sync.db"],
    }[kind]!;
    const old = readdirSync(backup.folder, { recursive: true, encoding: "utf8" });
    // The names are looked for in all subfolders, so the files of several workspaces can be
    // restored at once.
    for (const path of old.filter((path) => names.some((name) => path.endsWith(`/${name}`)))) {
      // A workspace that was deleted or got another password since isn't restored in part.
      if (!existsSync(join(profile, path))) continue;
      const lock = join(dirname(path), "lock.json");
      // Two missing files also count as equal, so a workspace that had no lock then and has none
      // now is restored.
      if (textOf(join(profile, lock)) !== textOf(join(backup.folder, lock))) continue;
      for (const suffix of ["", "-wal", "-shm", ".bak"]) {
        // Deleted even if the backup has no such file. SQLite keeps recent changes in the `-wal`
        // file, and a newer one must not remain beside an older database.
        rmSync(join(profile, path + suffix), { force: true });
        const copy = join(backup.folder, path + suffix);
        if (existsSync(copy)) cpSync(copy, join(profile, path + suffix));
      }
    }
    if (kind === "list and its sync") {
      // Nobody else may know these workspaces.
      for (const [id, made] of this.#createdWorkspaces) {
        if (made.computer === computer && made.step >= backup.step)
          this.#createdWorkspaces.delete(id);
      }
    }
    // Without a connection, the restored documents may contain things that the older sync state
    // doesn't know.
    if (kind === "both" || (kind === "documents" && computer.hasOldSync)) {
      // What this computer did since the backup may have existed only in the replaced files.
      // Example: with a backup of step 40, a word of step 50 is no longer demanded, unless a
      // complete sync had followed it. A word of step 30 still is.
      for (const deed of this.#deeds) {
        if (deed.device !== computer.name || deed.step < backup.step) continue;
        if (!deed.isKnownElsewhere) deed.isSure = false;
      }
      computer.isBehindItself = true;
    }
    if (kind === "sync") computer.hasOldSync = true;
    await this.#start(computer);
  }

  async #signInAgain(computer: Computer): Promise<void> {
    const { page } = this.#awake(computer);
    await page.accountSignInWithGoogle({ deviceName: computer.name });
    await this.#until(async () => {
      if ((await page.accountStatus()).vaultReady) return;
      // The key may not be available at once, so this is repeated until the account has it or
      // `#until` gives up. The result is only used for the message.
      const adopted = await page.accountAdoptKeptKey();
      if (!(await page.accountStatus()).vaultReady)
        throw new Error(`no key: ${JSON.stringify(adopted)}`);
    });
    // The sign-in may have given the computer another id. With the old one, later faults at the
    // server wouldn't reach it.
    await this.#noteDevice(computer);
  }

  async #noteDevice(computer: Computer): Promise<void> {
    computer.deviceId = (await computer.host!.page.accountStatus()).deviceId!;
  }

  /** Returns whether the server knows everything that was done here in the open workspace. */
  async #sync(computer: Computer): Promise<boolean> {
    const { page } = this.#awake(computer);
    const workspace = await this.#workspace(computer);
    // Only deeds noted before the request are covered by its answer.
    const before = this.#deeds.length;
    const { sync } = await page.syncNow();
    // Each of these means that something may not have reached the server or not been read from it,
    // so no deed may be marked as known.
    if (!sync || sync.pendingPush > 0 || sync.lastError !== null || sync.bootstrapRequired) {
      this.#log(`    ${JSON.stringify(sync)}`);
      return false;
    }
    for (const deed of this.#deeds.slice(0, before)) {
      if (deed.device === computer.name && deed.workspace === workspace)
        deed.isKnownElsewhere = true;
    }
    return true;
  }

  async #edit(
    computer: Computer,
    document: Document,
    edit: TextEdit,
    deeds: Pick<Deed, "kind" | "docId" | "text">[],
  ): Promise<void> {
    await this.#do(computer, deeds, async () => {
      const isThere = await this.#awake(computer).call("edit", document.id, edit);
      // An edit of a missing document has to count as failed. Otherwise its words would become
      // sure and be reported as lost.
      if (!isThere) throw new Error("the document has gone");
    });
  }

  async #do(
    computer: Computer,
    deeds: Pick<Deed, "kind" | "docId" | "text">[],
    work: () => Promise<unknown>,
  ): Promise<void> {
    // Asked before anything is noted. If the computer is off or no workspace is open, this throws,
    // and the ledger stays as it was.
    const workspace = await this.#workspace(computer);
    const { name: device } = computer;
    const noted = deeds.map((deed): Deed => {
      return {
        ...deed,
        device,
        workspace,
        step: this.#step,
        isSure: false,
        isKnownElsewhere: false,
      };
    });
    // Noted before the work begins. If the process is killed during it, the deed remains in the
    // ledger as uncertain, which is right, because it may have been saved.
    this.#deeds.push(...noted);
    await work();
    for (const deed of noted) deed.isSure = deed.kind !== "field" || !computer.isBehindItself;
  }

  async #workspace(computer: Computer): Promise<string> {
    const { activeId } = await this.#awake(computer).page.workspaceState();
    if (!activeId) throw new Error("no workspace is open");
    return this.#nameOf(computer, activeId);
  }

  #nameOf({ email }: Computer, id: string): string {
    // An id such as `default` exists in both accounts, so the address is part of the name. Laptop
    // and desktop have the same address and thus get the same name, which is what makes `#compare`
    // compare them.
    return this.#sharedIds.has(id) ? SHARED : `${email} ${id}`;
  }

  async #someDocument(computer: Computer, type?: string): Promise<Document> {
    const { page } = this.#awake(computer);
    const documents = await page.docsList({ withoutBody: true, ...(type && { type }) });
    const own = documents.filter((document) => document.type !== "job");
    if (own.length === 0) throw new Error("there is no document");
    // Makes the choice independent of the order in which the page lists the documents, which can
    // change with each edit.
    own.sort((one, other) => (one.id < other.id ? -1 : 1));
    return this.#pick(own);
  }

  /** Opens a workspace, and tries its passwords as often as it was changed. */
  async #open(computer: Computer, id: string): Promise<void> {
    const { page } = this.#awake(computer);
    const isOpen = async () => (await page.workspaceState()).activeId === id;
    let last: unknown = (await page.workspaceSwitch(id)).status;
    // The whole list is tried twice, the latest first: with the passwords a and b, this gives b,
    // a, b, a. It ends as soon as the workspace is open, and the last error is kept for the
    // message.
    for (const password of [...this.#passwords, ...this.#passwords].reverse()) {
      if (await isOpen()) return;
      await page.workspaceUnlock({ id, password }).catch((error: unknown) => (last = error));
    }
    if (!(await isOpen())) throw new Error(`${id} does not open: ${String(last)}`);
  }

  #awake(computer: Computer): HostProcess {
    if (!computer.host?.isAlive) throw new Error("it is off");
    return computer.host;
  }

  async #start(computer: Computer): Promise<void> {
    const { server } = this.#options;
    const { profile, email, clockErrorMs } = computer;
    // A new process begins with a disk that has space.
    computer.isFull = false;
    computer.host = await HostProcess.start({
      profile,
      email,
      clockErrorMs,
      environment: { ...server.settings, ASSISTANT_SERVER_URL: server.url },
      onOutput: (text) => this.#log(`        ${computer.name} | ${text.trimEnd()}`),
    });
  }

  #pick<T>(items: readonly T[]): T {
    // The list must not be empty, since the result would be undefined. Callers check that first or
    // pick from a fixed list.
    return items[Math.floor(this.#random() * items.length)]!;
  }

  #log(line: string): void {
    this.#options.log?.(line);
  }

  async #until<T>(work: () => Promise<T>): Promise<T> {
    // Ends only by returning or throwing. The limit is checked after a failure, so there is at
    // least one attempt, and a slow one may last beyond the 30 seconds.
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
    this.#log("everything is well again");
    for (const end of this.#endTrouble) end();
    for (const computer of this.#computers) {
      computer.goOnline?.();
      computer.goOnline = undefined;
      computer.clockErrorMs = 0;
      // The restart is what puts the clock right and frees the disk. It also turns on the
      // computers that were off.
      await computer.host?.quit();
      await this.#start(computer);
      const status = await computer.host!.page.accountStatus();
      // A computer may have lost its session or its key on the way, for example if it was killed
      // between signing out and signing in.
      if (!status.signedIn || status.sessionEnded || !status.vaultReady) {
        this.#log(`${computer.name} signs in again: ${JSON.stringify(status)}`);
        await this.#signInAgain(computer);
      }
    }
    let faults: string[] = [];
    // The computers sync one after the other, so what the tablet sends in round 0 reaches the
    // laptop only in round 1. Differences are faults only if they are still there after eight
    // rounds.
    for (let round = 0; round < 8; round++) {
      faults = await this.#compare();
      this.#log(`round ${round}: ${faults.length} differences ${faults[0] ?? ""}`);
      if (faults.length === 0) return [];
    }
    return faults;
  }

  async #compare(): Promise<string[]> {
    const faults: string[] = [];
    // The documents by name of the workspace, name of the computer and id.
    const held = new Map<string, Map<string, Map<string, Document>>>();
    const lists = new Map<string, string>();
    for (const computer of this.#computers) {
      const { page } = this.#awake(computer);
      // Locked workspaces are opened below.
      await page.syncNow().catch(() => {});
      const list = (await page.workspacesList()).map(({ id, name }) => `${id} ${name}`).sort();
      const listed = lists.get(computer.email);
      // Laptop and desktop have the same account and must list the same workspaces. The tablet is
      // alone in its account, so there is nothing to compare its list with.
      if (listed !== undefined && listed !== list.join()) {
        faults.push(`workspaces differ: ${listed} | ${list.join()}`);
      }
      lists.set(computer.email, list.join());
      for (const { id } of await page.workspacesList()) {
        try {
          await this.#open(computer, id);
          if (!(await this.#sync(computer))) await this.#takeCopy(computer, id);
        } catch (error) {
          // Such a workspace isn't entered in `held`. The other computers are still compared, and
          // this one is tried again in the next round.
          faults.push(`${computer.name}: ${String(error)}`);
          continue;
        }
        const name = this.#nameOf(computer, id);
        const documents = await page.docsList({});
        const at = held.get(name) ?? new Map<string, Map<string, Document>>();
        held.set(name, at);
        at.set(computer.name, new Map(documents.map((document) => [document.id, document])));
      }
    }
    for (const [email, list] of lists) {
      for (const [id, { computer }] of this.#createdWorkspaces) {
        if (computer.email !== email || this.#deletedWorkspaces.has(id) || list.includes(id))
          continue;
        faults.push(`workspace ${id} is gone, and nobody deleted it`);
      }
    }
    for (const [name, at] of held) {
      // Two different questions: whether the computers agree with each other, and whether each has
      // what the ledger demands. If all had lost the same word, only the second would show it.
      faults.push(...differences(name, at));
      for (const [device, documents] of at) faults.push(...this.#missing(name, device, documents));
    }
    return faults;
  }

  /**
   * Gets a copy from another device of the account, which users have to do if the server has
   * deleted old changes.
   */
  async #takeCopy(computer: Computer, workspaceId: string): Promise<void> {
    const { page } = this.#awake(computer);
    // A sync can fail for other reasons, and a copy wouldn't help then. The next round tries
    // again.
    if (!(await page.accountStatus()).sync?.bootstrapRequired) return;
    const id = await page.syncRelayRequest(true);
    this.#log(`    ${computer.name} asks for a copy: ${JSON.stringify(id)}`);
    for (const other of this.#computers) {
      // Only the same account can help, so laptop and desktop serve each other, and nobody serves
      // the tablet.
      if (other === computer || other.email !== computer.email) continue;
      // A locked workspace can't be copied.
      await this.#open(other, workspaceId);
      for (const request of await other.host!.page.syncRelayList()) {
        await other.host!.page.syncRelayServe(request.id);
      }
    }
    const requestId = typeof id === "string" ? id : (id as { id: string }).id;
    await page.syncRelayAwait(requestId);
  }

  #missing(workspace: string, device: string, documents: Map<string, Document>): string[] {
    const faults: string[] = [];
    const deeds = this.#deeds.filter((deed) => deed.workspace === workspace);
    const created = deeds.filter((deed) => deed.kind === "create");
    // Uncertain creations are included too: the document may be missing, but if it is there, what
    // was surely written in it must be there as well.
    for (const { docId, isSure, step } of created) {
      const own = deeds.filter((deed) => deed.docId === docId);
      const deletions = own.filter((deed) => deed.kind === "delete");
      const document = documents.get(docId);
      const at = `${docId} of step ${step} on ${device}`;
      const words = own.filter((deed) => deed.kind === "insert").map(({ text }) => text);
      // If somebody wrote something before they knew of the deletion, the document comes back.
      const isOver = deletions.some(
        (deed) => deed.isSure && words.every((word) => deed.text.includes(word)),
      );
      // It is over if a sure deletion had all the words of the document before it. If one person
      // deleted a text with word A while another added word B, the deletion doesn't contain B, and
      // the document may return.
      if (isOver && document) faults.push(`${at} came back`);
      // An uncertain deletion is enough to end the check here, as the document may be there or
      // not.
      if (deletions.length > 0) continue;
      if (!document) {
        if (isSure) faults.push(`${at} is gone, and nobody deleted it`);
        continue;
      }
      if (!document.body.isWellFormed()) faults.push(`${at} has half a character`);
      // Uncertain removals count as well, so a word that somebody tried to remove is no longer
      // demanded.
      const removed = new Set(own.filter(({ kind }) => kind === "remove").map(({ text }) => text));
      for (const { kind, text, isSure, device: author, step } of own) {
        if (kind !== "insert" || !isSure || removed.has(text)) continue;
        if (!document.body.includes(text)) {
          faults.push(`${at} lacks ${text}, written on ${author} in step ${step}`);
        }
      }
      for (const { name } of this.#computers) {
        const fields = own.filter(({ kind, device }) => kind === "field" && device === name);
        // Anything from the last sure value on is allowed. With the values 12 (sure), 15 (sure)
        // and 18 (uncertain), the field must have 15 or 18, and 12 would mean that a change was
        // lost. Without a sure value, nothing is checked.
        const lastSure = fields.findLastIndex((deed) => deed.isSure);
        const value = String(document.data[`by ${name}`]);
        const allowed = fields.slice(Math.max(lastSure, 0)).map(({ text }) => text);
        if (lastSure >= 0 && !allowed.includes(value)) {
          faults.push(`${at} has ${value} by ${name}, not ${allowed.join(" or ")}`);
        }
      }
    }
    return faults;
  }
}

function differences(workspace: string, at: Map<string, Map<string, Document>>): string[] {
  const faults: string[] = [];
  const [[first, ours], ...others] = [...at] as [[string, Map<string, Document>]];
  // Comparing the first computer with each of the others is enough, because two that are equal to
  // it are equal to each other. With a single computer, there is nothing to compare.
  for (const [second, theirs] of others as [string, Map<string, Document>][]) {
    for (const id of new Set([...ours.keys(), ...theirs.keys()])) {
      const [one, other] = [ours.get(id), theirs.get(id)];
      if ((one ?? other)?.type === "job") continue;
      if (!one || !other) {
        faults.push(
          `${workspace}: ${id} (${(one ?? other)?.title}) is only on ${one ? first : second}`,
        );
        continue;
      }
      for (const field of ["title", "body", "space", "data", "tags", "createdAt"] as const) {
        const [mine, yours] = [canonical(one[field]), canonical(other[field])];
        if (mine === yours) continue;
        // Long texts are left out of the message, where they would hide everything else.
        const texts = mine.length + yours.length < 2000 ? `: ${mine} | ${yours}` : "";
        faults.push(`${workspace}: ${field} of ${id} differs on ${first} and ${second}${texts}`);
      }
    }
  }
  return faults;
}

function canonical(value: unknown): string {
  // Sorts the members of objects at every depth, since the order in which they were written makes
  // no difference: `{b: 1, a: 2}` and `{a: 2, b: 1}` both become `{"a":2,"b":1}`. Arrays keep
  // their order, so the same tags in another order do differ.
  return JSON.stringify(value, (_, member: unknown) =>
    typeof member === "object" && member !== null && !Array.isArray(member)
      ? Object.fromEntries(Object.entries(member).sort(([one], [other]) => (one < other ? -1 : 1)))
      : member,
  );
}

function textOf(file: string): string | undefined {
  return existsSync(file) ? readFileSync(file, "utf8") : undefined;
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
