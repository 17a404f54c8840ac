/*
 * Mounts the whole page on a fake bridge and checks it by its text, its buttons and the calls that
 * the bridge has recorded. A test changes what the host answers with `bridge.answer`, and pushes
 * an event when the page has to ask for its lists again. The first test needs no page and checks
 * `buildConfig` directly.
 */
import { beforeEach, expect, test } from "vitest";
import type { ConnectionInfo, McpCatalogEntry } from "../../../shared/connections.ts";
import { createFakeBridge, type FakeBridge } from "../../../tests/stand-ins/fake-bridge.ts";
import { held, mountPage, type Page } from "../../../tests/stand-ins/page.tsx";
import { buildConfig, EMPTY_FORM } from "./connection-form.ts";
import { ConnectionsView } from "./ConnectionsView.tsx";

/**
 * A connected local server without a key. Tests name only the fields that matter to them.
 */
const aConnection = (fields: Partial<ConnectionInfo>): ConnectionInfo => ({
  id: "files",
  label: "Files",
  transport: "stdio",
  auth: "none",
  status: "connected",
  error: null,
  tools: [],
  hasSecret: false,
  ...fields,
});

/**
 * Each entry takes another way through the card: a sign-in flow, a local command that needs a key,
 * and no template at all. Their buttons start as "Connect", "Add" and "Set up manually".
 */
const CATALOGUE: McpCatalogEntry[] = [
  {
    key: "google-calendar",
    label: "Google Calendar",
    source: "curated",
    description: "Click Connect.",
    oauthFlow: "google-calendar",
    template: { id: "google-calendar", label: "G", transport: { type: "http", url: "https://g" } },
  },
  {
    key: "local",
    label: "Local tool",
    source: "curated",
    needsApiKey: true,
    template: {
      id: "local",
      label: "L",
      transport: { type: "stdio", command: "npx", args: ["-y", "tool@1.2.3"] },
    },
  },
  { key: "other", label: "Other", source: "curated" },
];

let bridge: FakeBridge;
let page: Page;
// A new bridge and page for each test, so that recorded calls and typed text don't carry over.
beforeEach(async () => {
  bridge = createFakeBridge([], { mcpCatalog: () => CATALOGUE, mcpPendingCalendars: () => [] });
  page = await mountPage(<ConnectionsView />, bridge);
});
const callsOf = (key: string) => bridge.calls.filter((call) => call.key === key);

test("a form makes the connection it describes", () => {
  // The label is left empty, so it falls back to the trimmed id. Runs of spaces and tabs between
  // arguments count as one gap.
  const local = { ...EMPTY_FORM, id: " a ", command: " npx ", args: " -y \t tool  x " };
  expect(buildConfig(local)).toEqual({
    id: "a",
    label: "a",
    transport: { type: "stdio", command: "npx", args: ["-y", "tool", "x"] },
    auth: { kind: "none" },
  });
  const remote = { ...EMPTY_FORM, id: "b", label: "B", transportType: "http" as const, url: " u " };
  expect(buildConfig(remote).transport).toEqual({ type: "http", url: "u" });
});

test("one action at a time, except to open a closed sign-in page again", async () => {
  const waiting = aConnection({ id: "wiki", label: "Wiki", auth: "oauth", status: "connecting" });
  bridge.answer({ mcpList: () => [aConnection({}), waiting] });
  await page.settle(() => bridge.push({ type: "mcp-changed" }));
  // Stays unanswered until the test resolves it, which keeps the page busy while the buttons are
  // checked.
  const answer = held<ConnectionInfo[]>();
  bridge.answer({ mcpDisconnect: () => answer.promise });
  await page.click("Disconnect");
  expect(page.button("Disconnect").disabled).toBe(true);
  const [wiki] = [...document.querySelectorAll("li")].filter((row) =>
    row.textContent.includes("Wiki"),
  );
  // The row that is still connecting keeps both Connect and Remove usable while the other request
  // runs.
  expect([...wiki!.querySelectorAll("button")].map(({ disabled }) => disabled)).toEqual([
    false,
    false,
  ]);
  // The answer to a change is the new list, so an empty one removes both rows without another
  // request for the list.
  await page.settle(() => answer.resolve([]));
  expect(page.text()).toContain("No connections yet.");
});

test("a failed request says why and keeps what was typed; a cancelled sign-in says nothing", async () => {
  const fail = (message: string) => () => {
    throw new Error(message);
  };
  // The second message has to match the one that `useConnections` keeps silent, character for
  // character.
  bridge.answer({
    mcpAdd: fail("There is one already."),
    mcpOAuthConnect: fail("Google sign-in was cancelled."),
  });
  await page.click("Set up manually");
  await page.click("Add & connect");
  expect(page.text()).toContain("There is one already.");
  // The id was filled in from the entry's key by "Set up manually" and must survive the failure.
  expect(document.querySelector<HTMLInputElement>("form input")!.value).toBe("other");
  await page.click("Connect");
  expect(page.text()).not.toContain("cancelled");
});

test("a program from the catalogue runs only once the user has seen its command", async () => {
  bridge.answer({ mcpAdd: () => [] });
  // The first press only opens the key field. The second one, with a key typed, brings up the
  // question with the command.
  await page.click("Add");
  await page.type("input[type=password]", "key");
  await page.click("Add");
  expect(page.text()).toContain("npx -y tool@1.2.3");
  // Nothing may reach the host before the user confirms.
  expect(callsOf("mcpAdd")).toEqual([]);
  await page.click("Run it");
  expect(callsOf("mcpAdd")[0]!.args).toMatchObject([{ secret: "key" }]);
});

test("a calendar connected on another device says that it is read-only here", async () => {
  const calendar = {
    sourceKey: "s",
    provider: "google",
    label: "ann@x.org",
    serverId: "google-calendar",
  };
  // `serverId` equals the id in the Google entry's template, which is how the page finds the card
  // to change.
  bridge.answer({ mcpPendingCalendars: () => [calendar] });
  await page.settle(() => bridge.push({ type: "docs-changed" }));
  expect(page.text()).toContain("Connected on your other devices as ann@x.org.");
});
