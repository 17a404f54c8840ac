// The assistant writes a script and a plugin. This follows them from the first draft and the user's
// approval to their use as tools, jobs, hooks and a screen, and to their removal.

import { expect, test } from "vitest";
import { startModelServer } from "../stand-ins/model-server.ts";
import { say, useModel } from "./application.ts";
import { barriers } from "./barriers.ts";
import { twoApplications } from "./one-application.ts";

const people = twoApplications({ ACCOUNT_SERVER_SIGN_IN_AS: "" });

/**
 * With the text "hello", the source creates a note titled HELLO and returns that title. The grant
 * names the document type `note`, which is what the approval dialog has to show.
 */
const shouts = {
  name: "shout",
  description: "Writes a note in capitals",
  source:
    'const note: any = await tools.store_create({ type: "note", title: params.text.toUpperCase() });\nreturn note.title;',
  params_schema: { type: "object", properties: { text: { type: "string" } }, required: ["text"] },
  grant: { doc_types: ["note"], effects: ["sound"] },
};

/**
 * A tool in the manifest is joined to its code by name: `habit_add` stands in both `tools` and
 * `impls`. `follow` is not declared as a tool and runs only through the `onChange` hook, which
 * turns a note titled LATER into a habit titled "Read LATER". Both write only habits, which is all
 * that the grant names. In the view, pressing an entry opens the checklist at `data.steps`, and
 * its toggle sets `data.done`, which the "Done today" figure counts.
 */
const habits = {
  manifest: {
    id: "habits",
    name: "Habits",
    version: "1",
    description: "Keeps track of what you want to do every day.",
    docTypes: [{ type: "habit", description: "Something to do every day" }],
    tools: [
      {
        name: "habit_add",
        description: "Adds a habit",
        inputSchema: {
          type: "object",
          properties: { title: { type: "string" } },
          required: ["title"],
        },
      },
    ],
    ui: {
      views: [
        {
          id: "habits",
          docType: "habit",
          label: "Habits",
          icon: "🌱",
          accent: "green",
          widget: {
            components: [
              { kind: "stat", source: { docType: "habit" }, aggregate: "count", label: "Habits" },
            ],
          },
          view: {
            components: [
              { kind: "stat", source: { docType: "habit" }, aggregate: "count", label: "Habits" },
              {
                kind: "stat",
                source: { docType: "habit", where: [{ path: "data.done", op: "eq", value: true }] },
                aggregate: "count",
                label: "Done today",
              },
              {
                kind: "list",
                heading: "Every day",
                source: { docType: "habit", orderBy: "title" },
                itemSummary: "{data.when} · {createdAt|relative}",
                onPress: "expand",
                toggle: {
                  isOn: { path: "data.done", equals: true },
                  set: { "data.done": true },
                  unset: { "data.done": false },
                },
                expansion: {
                  kind: "checklist",
                  path: "data.steps",
                  textField: "text",
                  doneField: "done",
                  allowAdd: true,
                },
              },
              {
                kind: "chart",
                chart: "bar",
                heading: "By time of day",
                source: { docType: "habit" },
                groupBy: "data.when",
                groups: ["morning", "evening"],
                emptyGroup: "any time",
              },
              {
                kind: "calendar",
                heading: "Begun",
                source: { docType: "habit" },
                startField: "createdAt",
              },
            ],
          },
          form: {
            fields: [
              { key: "title", label: "Habit", input: "text", target: "title", required: true },
              {
                key: "when",
                label: "When",
                input: "select",
                target: "data",
                options: ["morning", "evening"],
              },
            ],
          },
        },
      ],
    },
  },
  impls: {
    habit_add: {
      source:
        'return (await tools.store_create({ type: "habit", title: params.title, data: { when: "morning" } })).title',
    },
    follow: {
      source:
        'await tools.store_create({ type: "habit", title: `Read ${params.title}`, data: { when: "evening" } })',
    },
  },
  hooks: { onChange: [{ impl: "follow", docTypes: ["note"] }] },
  grant: { doc_types: ["habit"] },
  learned_from: "What you told me about your mornings",
  summary: "A list of habits, a tool to add one, and a reading habit for every new note.",
};

test("a script and a plugin from the first draft to their end", async () => {
  // Some `when` texts are words of the user, others are part of what a tool has returned. The
  // first draft reads `parms`, which does not exist, and the answer that mentions it leads to the
  // corrected script. Likewise HELLO is the script's return value, and Run is the title that
  // `habit_add` returns. A change to a script's result therefore needs a change here.
  const model = await startModelServer({
    replies: [
      {
        when: "Write a script",
        calls: [{ name: "script_save", arguments: { ...shouts, source: "return parms.text" } }],
      },
      { when: "parms", calls: [{ name: "script_save", arguments: shouts }] },
      { when: '"saved":true', text: "The script is ready." },
      { when: "Shout hello", calls: [{ name: "script__shout", arguments: { text: "hello" } }] },
      { when: "HELLO", text: "I shouted." },
      {
        when: "Shout later",
        calls: [
          {
            name: "job_schedule",
            arguments: { script_name: "shout", params: { text: "later" }, every_seconds: 1 },
          },
        ],
      },
      { when: '"scheduled"', text: "I will shout later." },
      { when: "Keep my habits", calls: [{ name: "plugin_install", arguments: habits }] },
      { when: '"installed":true', text: "The habits are ready." },
      { when: "I will run", calls: [{ name: "habit_add", arguments: { title: "Run" } }] },
      { when: "Run", text: "Noted: running." },
    ],
  });
  const app = people.first;
  await app.signIn("ada@home.example");
  await useModel(app, model);
  const { page } = app;
  const rail = page.getByRole("complementary", { name: "Assistant" });
  // Reads the store and not the screen. The type is passed as an argument because the inner
  // function runs in the page and cannot see the test's variables.
  const titles = (type: string) =>
    page.evaluate(
      async (type) => (await assistant.docsList({ type })).map(({ title }) => title),
      type,
    );

  await say(app, "Write a script");
  // A locator is looked up anew at each use, so this one serves for the script's, the job's and
  // the plugin's question.
  const question = page.getByRole("dialog");
  await question.getByText("documents of type note").waitFor();
  await app.screenshot("grant-of-a-script");
  // Clicked once although `script_save` is called twice: the faulty draft has to be turned down
  // without a question to the user.
  await question.getByRole("button", { name: "Allow" }).click();
  await rail.getByText("The script is ready.").waitFor();
  await say(app, "Shout hello");
  await rail.getByText("I shouted.").waitFor();
  // An exact comparison is possible only now, before the job begins to add notes.
  expect(await titles("note")).toEqual(["HELLO"]);
  await say(app, "Shout later");
  // Permission to save the script does not include running it on a schedule, so there is a second
  // question.
  await question.getByText("Let the script “shout” run by itself").waitFor();
  await app.screenshot("script-by-itself");
  await question.getByRole("button", { name: "Allow" }).click();
  await rail.getByText("I will shout later.").waitFor();
  // The job runs every second and may already have written several notes, so this only asks for
  // one of them.
  await expect.poll(() => titles("note")).toContain("LATER");

  await say(app, "Keep my habits");
  await question.getByText("Learned from What you told me").waitFor();
  await app.screenshot("grant-of-a-plugin");
  await question.getByRole("button", { name: "Allow" }).click();
  await rail.getByText("The habits are ready.").waitFor();
  await say(app, "I will run");
  await rail.getByText("Noted: running.").waitFor();
  // Run comes from the tool, and "Read LATER" from the hook, once the job writes a note with the
  // plugin installed. How many such habits there are depends on the time, hence no exact list.
  await expect.poll(() => titles("habit")).toEqual(expect.arrayContaining(["Run", "Read LATER"]));

  await page.getByRole("button", { name: "Assistant", exact: true }).click();
  await page.getByRole("button", { name: "Jobs", exact: true }).click();
  // The space after "Delete" keeps the dialog's own button, called just "Delete", out of the
  // count.
  const stop = page.getByRole("button", { name: /^Delete / });
  // `count` does not wait, so without this line it could give 0 before the list is drawn and the
  // loop would be skipped.
  await stop.first().waitFor();
  for (let left = await stop.count(); left > 0; left--) {
    await stop.first().click();
    await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
    // The row has to be gone before the next round, or `first` could pick the one that is just
    // being removed. With two jobs, the count goes from 2 to 1 to 0.
    await expect.poll(() => stop.count()).toBe(left - 1);
  }
  // The jobs have to end before the habits are looked at. Otherwise each run would add a note, and
  // the hook a habit, while the test works in the view.
  await expect.poll(() => titles("job")).toEqual([]);
  await page.getByRole("button", { name: "Habits", exact: true }).click();
  const view = page.getByRole("main", { name: "Habits" });
  // Typed but not yet submitted. The changes that follow redraw the view, and the draft must
  // survive them, which is checked before Create is pressed.
  await view.getByRole("textbox", { name: "Habit *" }).fill("Stretch");
  // Created past the form, because the form has no field for steps. Without `data.when` the habit
  // belongs to the chart's "any time" group.
  await page.evaluate(() =>
    assistant.docsCreate({
      type: "habit",
      title: "Tea",
      data: { steps: [{ text: "Boil water" }] },
    }),
  );
  await view.getByRole("button", { name: "Tea" }).click();
  await view.getByText("Boil water").click();
  await view.getByRole("checkbox", { name: "Toggle Run" }).click();
  expect(await view.getByRole("textbox", { name: "Habit *" }).inputValue()).toBe("Stretch");
  await app.screenshot("view-of-a-plugin");
  expect(await barriers(page)).toEqual([]);
  await view.getByRole("button", { name: "Create" }).click();
  await view.getByRole("button", { name: "Stretch" }).waitFor();

  await page.getByRole("button", { name: "Scripts", exact: true }).click();
  await page.getByRole("cell", { name: "shout", exact: true }).waitFor();
  await app.screenshot("scripts");
  await page.getByRole("button", { name: "Delete shout" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  await page.getByText("Nothing here yet.").waitFor();
  await page.getByRole("button", { name: "Plugins", exact: true }).click();
  const plugins = page.getByRole("main", { name: "Plugins" });
  await plugins.getByRole("checkbox", { name: "habit_add" }).click();
  // Waits for the box in its unticked state, so the rollback doesn't begin before the change has
  // arrived.
  await plugins.getByRole("checkbox", { name: "habit_add", checked: false }).waitFor();
  await page.evaluate(() => assistant.pluginRollback("habits", 1));
  // Going back to version 1 must not shorten the history: two versions are listed afterwards.
  await plugins.getByRole("button", { name: "Version history (2)" }).click();
  await app.screenshot("plugins");
  expect(await barriers(page)).toEqual([]);
  await plugins.getByRole("button", { name: "Uninstall" }).click();
  await plugins.getByText("No plugins installed yet.").waitFor();
  await expect
    .poll(() => page.getByRole("button", { name: "Habits", exact: true }).count())
    .toBe(0);
  // Uninstalling takes away the screen but not the documents that the user has made with it.
  expect(await titles("habit")).toContain("Stretch");
  await model.close();
});

test("what a member adds to a shared workspace is one question on the others' computers", async () => {
  // Read inside the test, because the getters have nothing to return until the setup has borrowed
  // the applications.
  const { first: ada, second: ben } = people;
  await Promise.all([ada.signIn("ada@home.example"), ben.signIn("ben@home.example")]);
  // The exact name matters: without it, "Invite" would also match any button whose name merely
  // contains the word.
  const click = ({ page }: typeof ada, name: string) =>
    page.getByRole("button", { name, exact: true }).click();
  const menu = async ({ page }: typeof ada, name: string) => {
    await page.locator(".switcher").click();
    await page.locator(".switcher-menu").getByRole("button", { name }).click();
  };
  await menu(ada, "New workspace");
  await ada.page.getByLabel("Name").fill("Trip");
  await click(ada, "Create & switch");
  await ada.page.getByRole("dialog").waitFor({ state: "detached" });
  await menu(ada, "Members…");
  await ada.page.getByLabel("Email to invite").fill("ben@home.example");
  await click(ada, "Invite");
  // The invitation has to be out before Ben looks for it in his menu.
  await ada.page.getByText("They join once they accept.").waitFor();
  await click(ada, "Done");
  await menu(ben, "Join");
  await ben.page
    .getByRole("dialog", { name: /^Join/ })
    .getByRole("button", { name: "Join" })
    .click();
  await ben.page.locator(".switcher-open", { hasText: "Trip" }).click();
  // Ben's scripts go into the workspace that is open, so the switch must have happened before they
  // are created.
  await expect.poll(() => ben.page.locator(".switcher").getAttribute("title")).toBe("Trip");

  await ben.page.evaluate(async () => {
    const grant = { tools: [], docTypes: ["note"], network: [] };
    const code = {
      description: "Counts notes",
      source: "return 1",
      paramsSchema: { type: "object" },
    };
    // Each script already carries an approved grant equal to the one it asks for. Ada's computer
    // has to ask all the same, because that approval was not given there.
    const data = { ...code, grant, approvedGrant: grant, version: 1, versions: [] };
    for (let at = 1; at <= 12; at++) {
      await assistant.docsCreate({ type: "script", title: `count_${at}`, data });
    }
  });
  // The number in the dialog's name grows with what has arrived, so this waits until `count_1` to
  // `count_12` are gathered in a single question.
  const question = ada.page.getByRole("dialog", { name: "Allow 12 scripts and plugins?" });
  await question.waitFor();
  await ada.screenshot("grant-list");
  // Unticks one of the twelve, and the button must then offer 11.
  await question.getByRole("checkbox").first().click();
  await question.getByRole("button", { name: "Allow 11" }).click();
  await question.waitFor({ state: "detached" });
  // That nothing appears cannot be waited for. The pause leaves time for a late second question,
  // for instance about the script that was left out, before the dialogs are counted.
  await new Promise((resolve) => setTimeout(resolve, 2_000));
  expect(await ada.page.getByRole("dialog").count()).toBe(0);
});
