/*
 * Renders the compact chat over a fake bridge and clicks both links of a stored answer, to check
 * that an address reaches window.open only once the host has allowed it.
 */
import { expect, test, vi } from "vitest";
import { createFakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { mountPage } from "../../tests/stand-ins/page.tsx";
import { createChatSession } from "./chat-session.ts";
import { ChatView } from "./ChatView.tsx";

test("a link in an answer opens when the host allows it", async () => {
  const allowed = "https://weather.example/";
  const task = { id: "c1", title: "Weather", status: "completed" } as const;
  const messages = [
    { role: "user", content: "Weather?" },
    { role: "assistant", content: `[Sunny](${allowed}) [More](https://evil.example/?q=diary)` },
  ];
  const bridge = createFakeBridge([], {
    transcriptGet: () => ({ task, messages }) as never,
    chatMayFollow: (_, address) => address === allowed,
  });
  const opened = vi.spyOn(window, "open").mockReturnValue(null);
  const session = createChatSession();
  const page = await mountPage(<ChatView session={session} compact />, bridge);
  await page.settle(() => session.select("c1"));
  // The loop below takes the links that exist at that moment, so both have to be rendered first.
  await vi.waitFor(() => expect(document.querySelectorAll("a")).toHaveLength(2), 10_000);
  for (const link of document.querySelectorAll("a")) await page.settle(() => link.click());
  expect(opened.mock.calls.map(([address]) => address)).toEqual([allowed]);
  // Both clicks asked the host, so the second link stayed shut because of the answer and not
  // because its click was lost.
  expect(bridge.calls.filter(({ key }) => key === "chatMayFollow")).toHaveLength(2);
});
