// Lends running applications to the test files, because starting one takes longer than most tests.
// The process of a file ends with it, so they belong to the process of the whole run.

import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { openVirtualDisplay } from "../stand-ins/display.ts";
import { startApplication, startServer, type RunningApplication } from "./application.ts";

export interface Computer {
  profile: string;
  pid: number;
}

export interface Kind {
  /** More variables for the account server, as for `startServer`. */
  server?: Record<string, string>;
  /** On a virtual display, which has a clipboard of its own. */
  hasDisplay?: boolean;
}

/** An account server and the computers that use it. */
export interface Household {
  kind: Kind;
  url: string;
  /** The environment of the applications. */
  settings: Record<string, string>;
  computers: Computer[];
}

interface Requests {
  /** A household with at least so many computers, on which nobody has signed in. */
  borrow(wanted: { kind: Kind; count: number }): Promise<Household>;
  /** Waits until the application has ended, and opens it again on the same profile. */
  reopen(at: { profile: string; settings: Record<string, string> }): Promise<Computer>;
  /** Takes back a household that is as it was. */
  giveBack(household: Household): Promise<void>;
}

export async function startLender(): Promise<() => Promise<void>> {
  const opened = new AsyncDisposableStack();
  const applications = new Map<string, RunningApplication>();
  const idle: Household[] = [];

  const open = (environment: Record<string, string>, profile?: string): Computer => {
    const application = startApplication({ environment, profile });
    applications.set(application.profile, application);
    // Whoever waits for its window only learns that it never came.
    void application.exited.then((code) => {
      if (code) console.error(`An application ended with ${code}:\n${application.output()}`);
    });
    return { profile: application.profile, pid: application.process.pid! };
  };
  const found = async (kind: Kind): Promise<Household> => {
    const { url, settings } = opened.use(await startServer(kind.server));
    if (!kind.hasDisplay) return { kind, url, settings, computers: [] };
    const display = await openVirtualDisplay();
    opened.defer(display.stop);
    return { kind, url, settings: { ...settings, DISPLAY: display.name }, computers: [] };
  };
  const requests: Requests = {
    async borrow({ kind, count }) {
      const fits = idle.filter((one) => JSON.stringify(one.kind) === JSON.stringify(kind));
      fits.sort((one, other) => one.computers.length - other.computers.length);
      const known = fits.find(({ computers }) => computers.length >= count) ?? fits.at(-1);
      if (known) idle.splice(idle.indexOf(known), 1);
      const household = known ?? (await found(kind));
      while (household.computers.length < count) household.computers.push(open(household.settings));
      return household;
    },
    async reopen({ profile, settings }) {
      await applications.get(profile)!.exited;
      return open(settings, profile);
    },
    async giveBack(household) {
      idle.push(household);
    },
  };

  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const { name, wanted } = (await json(request)) as { name: keyof Requests; wanted: never };
    try {
      response.end(JSON.stringify((await requests[name](wanted)) ?? null));
    } catch (error) {
      response.writeHead(500).end(String(error));
    }
  };
  const lender = createServer((request, response) => void answer(request, response));
  await new Promise<void>((resolve) => lender.listen(0, "127.0.0.1", resolve));
  process.env.LENDER_URL = `http://127.0.0.1:${(lender.address() as AddressInfo).port}`;

  return async () => {
    lender.close();
    const running = [...applications.values()];
    for (const application of running) application.process.kill("SIGTERM");
    await Promise.all(running.map(({ exited }) => exited));
    await opened.disposeAsync();
  };
}

/** Asks the lender, from the process of a test file. */
export async function ask<Name extends keyof Requests>(
  name: Name,
  wanted: Parameters<Requests[Name]>[0],
): Promise<Awaited<ReturnType<Requests[Name]>>> {
  const answer = await fetch(process.env.LENDER_URL!, {
    method: "POST",
    body: JSON.stringify({ name, wanted }),
  });
  if (!answer.ok) throw new Error(await answer.text());
  return (await answer.json()) as Awaited<ReturnType<Requests[Name]>>;
}
