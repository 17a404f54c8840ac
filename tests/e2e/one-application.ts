import { rmSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach } from "vitest";
import { eraseAccounts, lookAt, signInBoth, type OpenApplication } from "./application.ts";
import { ask, type Computer, type Household, type Kind } from "./lender.ts";

const lookAtComputer = ({ profile, pid }: Computer) =>
  lookAt({ profile, process: { kill: (signal) => process.kill(pid, signal) } });

/** Borrows a household for all tests around this call. */
function borrow(count: number, kind: Kind = {}) {
  const borrowed = { isNew: true } as {
    household: Household;
    computers: OpenApplication[];
    isNew: boolean;
  };
  beforeAll(async () => {
    const household = await ask("borrow", { kind, count });
    const computers = await Promise.all(household.computers.slice(0, count).map(lookAtComputer));
    Object.assign(borrowed, { household, computers });
    return async () => {
      await Promise.all(borrowed.computers.map(({ browser }) => browser.close()));
      // What one file has left behind must not reach the next.
      if (borrowed.isNew) await ask("giveBack", household);
    };
  });
  const makeNew = async () => {
    borrowed.isNew = false;
    await Promise.all(borrowed.computers.map((computer) => computer.giveAway()));
    await eraseAccounts(borrowed.household.url);
    for (const { profile } of borrowed.computers) {
      // Otherwise the application would forget what its next user does in the page when it ends, and keep
      // the account server out of their chat.
      for (const mark of ["browser.forgotten", "own-model"])
        rmSync(join(profile, mark), { force: true });
    }
    borrowed.isNew = true;
  };
  /** Waits until an application has ended, and opens it again on the same profile. */
  const reopen = async (at: number) => {
    const { household, computers } = borrowed;
    const { profile } = computers[at]!;
    household.computers[at] = await ask("reopen", { profile, settings: household.settings });
    return (computers[at] = await lookAtComputer(household.computers[at]));
  };
  return { borrowed, makeNew, reopen };
}

export interface OneApplication {
  readonly app: OpenApplication;
  /** Closes the application and opens it again on the same profile. */
  restart(): Promise<OpenApplication>;
  /** The same for an application that ends by itself. */
  reopen(): Promise<OpenApplication>;
  /** Signs out and deletes the account. The test has to sign in again. */
  makeNew(): Promise<void>;
}

/**
 * One signed-in application for all tests around this call, because starting one takes longer than
 * most tests. Each test begins in an empty workspace.
 */
export function oneApplication(kind?: Kind): OneApplication {
  const { borrowed, makeNew, reopen } = borrow(1, kind);
  beforeAll(() => borrowed.computers[0]!.signIn());
  beforeEach(() => borrowed.computers[0]!.startAnew());
  afterAll(makeNew);

  return {
    get app() {
      return borrowed.computers[0]!;
    },
    makeNew,
    reopen: () => reopen(0),
    restart() {
      borrowed.computers[0]!.process.kill("SIGTERM");
      return reopen(0);
    },
  };
}

export interface TwoApplications {
  readonly server: Household;
  readonly first: OpenApplication;
  readonly second: OpenApplication;
  /** Waits until the second application has ended, and opens it again on the same profile. */
  reopenSecond(): Promise<OpenApplication>;
}

/**
 * Two applications on one account server for all tests around this call. Each test begins with new
 * computers and without accounts.
 */
export function twoApplications(server?: Record<string, string>): TwoApplications {
  const { borrowed, makeNew, reopen } = borrow(2, { server });
  afterEach(makeNew);
  return {
    get server() {
      return borrowed.household;
    },
    get first() {
      return borrowed.computers[0]!;
    },
    get second() {
      return borrowed.computers[1]!;
    },
    reopenSecond: () => reopen(1),
  };
}

/** Two computers of one account for all tests around this call. */
export function twoComputers(): { laptop: OpenApplication; desktop: OpenApplication } {
  const { borrowed, makeNew } = borrow(2);
  const computers = {} as ReturnType<typeof twoComputers>;
  beforeAll(async () => {
    const [laptop, desktop] = borrowed.computers as [OpenApplication, OpenApplication];
    Object.assign(computers, { laptop, desktop });
    await signInBoth(laptop, desktop);
  });
  afterAll(makeNew);
  return computers;
}
