// Connects tool servers that others have written, from the settings to an answer in the chat.

import { join } from "node:path";
import { expect, test } from "vitest";
import { startEverythingServer } from "../stand-ins/everything-server.ts";
import { startModelServer } from "../stand-ins/model-server.ts";
import { openApplication, say, startServer } from "./application.ts";

const EVERYTHING = join(
  import.meta.dirname,
  "../../node_modules/@modelcontextprotocol/server-everything/dist/index.js",
);

test("add a local and a remote server by hand and let the assistant use their tools", async () => {
  // One use of a tool takes three turns of the model: it loads the tool, calls it and then
  // answers. Only the first is tied to the user's message, and the other two follow it.
  const uses = (name: string, message: string) => [
    { when: message, calls: [{ name: "load_tools", arguments: { names: [name] } }] },
    { calls: [{ name, arguments: { message } }] },
    { text: `That was ${message}.` },
  ];
  // The middle part of a tool's name is the connection id, so "local" and "remote" must be the ids
  // typed into the form below.
  const model = await startModelServer({
    replies: [...uses("mcp__local__echo", "near"), ...uses("mcp__remote__echo", "far")],
  });
  await using remote = await startEverythingServer("streamableHttp");
  await using server = await startServer({
    ACCOUNT_SERVER_MODEL_URL: model.url,
    ACCOUNT_SERVER_MODEL: "stand-in",
  });
  await using app = await openApplication({ environment: server.settings });
  await app.signIn();
  const { page } = app;
  await page.getByRole("button", { name: "Connections", exact: true }).click();
  const screen = page.getByRole("main", { name: "Connections" });
  await screen.getByText("No connections yet.").waitFor();
  await app.screenshot("connections-empty");

  await screen.getByRole("button", { name: "Add a custom server (advanced)" }).click();
  await screen.getByLabel("Connection id").fill("local");
  // The local server is run by the same Node that runs this test.
  await screen.getByLabel("Command").fill(process.execPath);
  // Several spaces between the two arguments must not produce empty arguments.
  await screen.getByLabel("Arguments (space-separated)").fill(`${EVERYTHING}   stdio`);
  await app.screenshot("connections-form");
  await screen.getByRole("button", { name: "Add & connect" }).click();
  await screen.getByText("Connected", { exact: true }).waitFor();

  await screen.getByLabel("Connection id").fill("remote");
  await screen.getByLabel("Transport").selectOption("http");
  await screen.getByLabel("Server URL").fill(remote.url);
  await screen.getByLabel("Auth").selectOption("apiKey");
  await screen.getByLabel("API key").fill("s3cr3t-key");
  await screen.getByRole("button", { name: "Add & connect" }).click();
  await screen.getByText("🔑 key stored").waitFor();
  // A second "Connected" exists only when both servers are connected. The first alone would
  // already be there from the local one.
  await screen.getByText("Connected", { exact: true }).nth(1).waitFor();
  await screen
    .getByRole("button", { name: /^Grants \d+ tools$/ })
    .first()
    .click();
  await screen.getByText("echo", { exact: true }).waitFor();
  await app.screenshot("connections-two");

  const rail = page.getByRole("complementary", { name: "Assistant" });
  for (const place of ["near", "far"]) {
    await say(app, `Say ${place}`);
    await rail.getByText(`That was ${place}.`).waitFor();
  }
  // "Echo: far" is the remote server's own answer, so its presence in a request proves that the
  // call went there and its result came back to the model.
  expect(JSON.stringify(model.requests)).toContain("Echo: far");
  // Neither the model nor the application's output may contain the key. Looking only for its
  // beginning also finds a shortened copy.
  expect(JSON.stringify(model.requests) + app.output()).not.toContain("s3cr3t");
  // Links to the test's own server are expected. Connecting must not have opened others.
  expect(app.openedLinks().filter((link) => !link.startsWith(server.url))).toEqual([]);
});
