import { test } from "vitest";
import { startModelServer } from "../stand-ins/model-server.ts";
import { openApplication, startServer } from "./application.ts";

test("without a model, the settings lead from a wrong address to a first answer", async () => {
  await using server = await startServer();
  await using app = await openApplication({ environment: server.settings });
  const models = await startModelServer({ models: [{ id: "auto", owned_by: "route" }] });
  await app.signIn();
  const { page } = app;

  await page.getByRole("button", { name: "Settings", exact: true }).click();
  await page.getByRole("button", { name: "+ Add server" }).click();
  await page.getByLabel("Name").fill("Home");
  await page.getByLabel("Base URL").fill("http://127.0.0.1:9");
  await page.getByRole("button", { name: "Add", exact: true }).click();
  const row = page.locator(".server", { hasText: "Home" });
  await row.getByRole("button", { name: "Refresh models" }).click();
  await row.getByText("Error").waitFor();
  await app.screenshot("settings-wrong-address");

  await row.getByRole("button", { name: "Edit" }).click();
  await row.getByLabel("Base URL").fill(models.url);
  // What was typed is still there after a look elsewhere.
  await page.locator(".settings-tabs").getByRole("button", { name: "About" }).click();
  await page.locator(".settings-tabs").getByRole("button", { name: "Model" }).click();
  await row.getByRole("button", { name: "Save" }).click();
  await row.getByRole("button", { name: "Refresh models" }).click();
  await row.getByText("1 route").waitFor();
  await page.getByLabel("Active server & route").selectOption({ label: "Home · 1 route" });

  models.reply({ text: "Good morning." });
  await page.getByRole("textbox", { name: /ask|message/i }).fill("Hello");
  await page.keyboard.press("Enter");
  await page.getByText("Good morning.").waitFor();
  await models.close();
});
