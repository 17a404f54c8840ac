// Nothing that was just typed gets lost, however the window closes.

import { expect, test } from "vitest";
import type { OpenApplication } from "./application.ts";
import { addNote, openNotes, storedBody } from "./notebook.ts";
import { oneApplication } from "./one-application.ts";

const shared = oneApplication();

/**
 * An ending has to bring the process down, since `reopen` waits for that before it uses the
 * profile again. The first one therefore checks that the words are stored and then ends the
 * application itself.
 */
const endings = [
  {
    name: "another panel is shown",
    end: async (app: OpenApplication) => {
      await app.page.getByRole("button", { name: "Home", exact: true }).click();
      await expect.poll(() => storedBody(app, "Draft")).toContain("last word");
      app.process.kill("SIGTERM");
    },
  },
  {
    name: "the window is closed",
    end: (app: OpenApplication) => app.page.close({ runBeforeUnload: true }),
  },
  {
    name: "the application quits",
    end: (app: OpenApplication) => app.process.kill("SIGTERM"),
  },
  {
    name: "the application is killed a second later",
    // SIGKILL can't be handled, so nothing can be saved on the way out. The words must have been
    // stored during the 1.5 seconds before.
    end: async (app: OpenApplication) => {
      await app.page.waitForTimeout(1500);
      app.process.kill("SIGKILL");
    },
  },
];

for (const { name, end } of endings) {
  test(`what was just typed is kept when ${name}`, async () => {
    const { app } = shared;
    await addNote(app, "Draft", "");
    const { text } = await openNotes(app);
    await text.click();
    // Nothing is pressed or awaited after the typing, so the ending meets text that may not have
    // been saved yet.
    await app.page.keyboard.type("my last word");
    await end(app);

    const again = await shared.reopen();
    await again.page.getByText("Draft").first().waitFor();
    expect(await storedBody(again, "Draft")).toContain("my last word");
  });
}
