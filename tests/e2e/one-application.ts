import { afterAll, afterEach, beforeAll, beforeEach } from "vitest";
import type { LocalServer } from "../../scripts/local-server.ts";
import { openVirtualDisplay } from "../stand-ins/display.ts";
import {
  eraseAccounts,
  openApplication,
  startServer,
  type OpenApplication,
} from "./application.ts";

export interface OneApplication {
  readonly app: OpenApplication;
  /** Closes the application and opens it again on the same profile. */
  restart(): Promise<OpenApplication>;
}

interface Options {
  /** More variables for the account server, as for `startServer`. */
  server?: Record<string, string>;
  /** On a virtual display, which has a clipboard of its own. */
  hasDisplay?: boolean;
}

/**
 * One signed-in application for all tests around this call, because starting one takes longer than
 * most tests. Each test begins in an empty workspace.
 */
export function oneApplication(options: Options = {}): OneApplication {
  const opened = new AsyncDisposableStack();
  let environment: Record<string, string>;
  let app: OpenApplication;

  beforeAll(async () => {
    const server = opened.use(await startServer(options.server));
    environment = server.settings;
    if (options.hasDisplay) {
      const display = await openVirtualDisplay();
      opened.defer(display.stop);
      environment = { ...environment, DISPLAY: display.name };
    }
    app = await openApplication({ environment });
    opened.defer(() => app.close());
    await app.signIn();
  });
  beforeEach(() => app.startAnew());
  afterAll(() => opened.disposeAsync());

  return {
    get app() {
      return app;
    },
    async restart() {
      await app.close();
      return (app = await openApplication({ profile: app.profile, environment }));
    },
  };
}

export interface TwoApplications {
  readonly server: LocalServer;
  readonly first: OpenApplication;
  readonly second: OpenApplication;
}

/**
 * Two applications on one account server for all tests around this call. Each test begins with new
 * computers and without accounts.
 */
export function twoApplications(environment?: Record<string, string>): TwoApplications {
  const opened = new AsyncDisposableStack();
  const shared = {} as { -readonly [Key in keyof TwoApplications]: TwoApplications[Key] };

  beforeAll(async () => {
    const server = opened.use(await startServer(environment));
    const open = async () => opened.use(await openApplication({ environment: server.settings }));
    Object.assign(shared, { server, first: await open(), second: await open() });
  });
  afterEach(async () => {
    await Promise.all([shared.first.giveAway(), shared.second.giveAway()]);
    await eraseAccounts(shared.server.url);
  });
  afterAll(() => opened.disposeAsync());
  return shared;
}
