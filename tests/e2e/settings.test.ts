/*
 * Takes one signed-in application from having no model server to a chat answered by a chosen
 * model. One server entry, "Home", is corrected step by step: an address where nothing listens, a
 * missing key, a wrong key, a server that stays silent, then the right key. After each mistake the
 * same sentence has to appear both in the settings and in the chat. The steps build on each other,
 * so their order matters. Once the application is closed, its profile and output are searched for
 * the key.
 */
import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { startModelServer } from "../stand-ins/model-server.ts";
import { openApplication, say, startServer } from "./application.ts";

declare const assistant: AssistantBridge;

test("without a model, the chat's own sentence leads to a first answer, past every mistake", async () => {
  await using server = await startServer();
  await using app = await openApplication({ environment: server.settings });
  const models = await startModelServer({
    key: "sk-right",
    models: [{ id: "small" }, { id: "large", context_window: 128_000 }],
  });
  // Starting a server and closing it again yields a well-formed address at which nothing answers.
  const gone = await startModelServer();
  await gone.close();
  await app.signIn();
  const { page } = app;
  const settings = page.locator(".settings-fields");
  const row = page.locator(".server", { hasText: "Home" });
  const chat = page.getByRole("complementary", { name: "Assistant" });

  /** Checks that the settings and the chat show the same model. */
  const bothSay = async (sentence: RegExp, name: string) => {
    // The refresh makes the settings show the current mistake before the chat is asked, so neither
    // side is compared with the previous step's sentence.
    await row.getByRole("button", { name: "Refresh models" }).click();
    await settings.getByText(sentence).waitFor();
    await say(app, "Hello");
    await chat.getByText(sentence).waitFor();
    await app.screenshot(`settings-${name}`);
  };
  const edit = async (label: string, value: string) => {
    await row.getByRole("button", { name: "Edit" }).click();
    await row.getByLabel(label, { exact: true }).fill(value);
    await row.getByRole("button", { name: "Save" }).click();
  };

  await say(app, "Hello");
  await page.getByText(/Open Settings → Model, press “\+ Add server”/).waitFor();
  await app.screenshot("settings-no-model");
  await page.getByRole("button", { name: "Settings", exact: true }).click();
  await page.getByRole("button", { name: "+ Add server" }).click();
  await page.getByLabel("Name").fill("Home");
  await page.getByLabel("Base URL").fill(gone.url);
  await app.screenshot("settings-add-server");
  await page.getByRole("button", { name: "Add", exact: true }).click();
  // The option carries this label only after the first attempt to reach the server has failed, and
  // selectOption waits for it.
  await page.getByLabel("Active server & route").selectOption({ label: "Home · error" });
  await bothSay(/^Nothing answers at/, "wrong-address");

  await row.getByRole("button", { name: "Edit" }).click();
  await row.getByLabel("Base URL").fill(models.url);
  // What was typed is still there after the user has opened another tab.
  await page.locator(".settings-tabs").getByRole("button", { name: "About" }).click();
  await page.locator(".settings-tabs").getByRole("button", { name: "Model" }).click();
  await row.getByRole("button", { name: "Save" }).click();
  await bothSay(/ asks for a key\./, "no-key");
  await edit("Key", "sk-wrong");
  await bothSay(/ doesn't accept the key/, "wrong-key");
  // The wrong key is still saved here, so a refusal would come back if the server answered at all.
  models.silent = true;
  await bothSay(/ takes too long to answer/, "slow-server");
  models.silent = false;

  await edit("Key", "sk-right");
  await row.getByRole("button", { name: "Refresh models" }).click();
  await row.getByRole("cell", { name: "large" }).waitFor();
  await page.getByLabel("Route", { exact: true }).selectOption("large");
  models.reply({ text: "Good morning." });
  await say(app, "Hello again");
  await page.getByText("Good morning.").waitFor();
  // Earlier requests may be in the list too, so only the last one tells which route the chat used.
  expect(models.requests.at(-1)?.model).toBe("large");

  // The key was sent to the server and is stored nowhere else.
  await row.getByRole("button", { name: "Edit" }).click();
  await row.getByText("A key is saved for this address").waitFor();
  await expect.poll(() => row.getByLabel("Key", { exact: true }).inputValue()).toBe("");
  await app.screenshot("settings-key-saved");
  const shown = await page.evaluate(async () => [
    document.documentElement.outerHTML,
    JSON.stringify(await assistant.settingsGet()),
  ]);
  await app.close();
  // The recursive listing also names folders, and an entry may vanish before it is examined.
  // statSync then gives undefined instead of throwing, and the filter drops it. Reading as latin1
  // turns each byte into one character, so the key can be found inside binary files too.
  const stored = readdirSync(app.profile, { recursive: true, encoding: "utf8" })
    .map((name) => join(app.profile, name))
    .filter((path) => statSync(path, { throwIfNoEntry: false })?.isFile())
    .map((path) => readFileSync(path, "latin1"));
  expect([...shown, ...stored, app.output()].some((text) => text.includes("sk-right"))).toBe(false);
  await models.close();
});
