/*
 * Builds a bridge that answers the interface with invented documents, chats and settings.
 * sampleBridge picks the base data for a scene, then replaces single answers or adds documents for
 * the locked, signed-out and ringing scenes; a name without a branch of its own gets the plain
 * day. Sending a message asks no model: chatSend lets playRun push a fixed run as events and then
 * returns a finished conversation. Dates are counted from the current clock, so the samples look
 * fresh whenever they are loaded. The settings and the id counter belong to the module and are
 * shared by all bridges made from it.
 */
import type { ConversationSummary, TaskMessage } from "../../shared/agent.ts";
import type { Document, DocumentData } from "../../shared/documents.ts";
import type { Settings } from "../../shared/settings.ts";
import { localDateKey } from "../../shared/time.ts";
import { aDocument, createFakeBridge, type FakeBridge } from "../stand-ins/fake-bridge.ts";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/**
 * Gives an instant, with negative offsets in the past. dayAfter gives a local calendar date
 * instead, for due dates and all-day events, which have no time of day.
 */
const at = (offsetMs: number) => new Date(Date.now() + offsetMs).toISOString();
const dayAfter = (days: number) => localDateKey(Date.now() + days * DAY);

/**
 * One counter runs through all types: a first load gives timer-1, spotlight-2, spotlight-3. The
 * day uses up 23 numbers, so the timers added by the ringing scene become timer-24 and timer-25
 * and replace nothing.
 */
let count = 0;
function doc(type: string, title: string, data: DocumentData, more: Partial<Document> = {}) {
  return aDocument({ id: `${type}-${++count}`, type, title, data, ...more });
}

/**
 * The running timer's figures must agree: 9 minutes gone and 16 left make its 25. The other
 * entries vary on purpose of coverage: events with and without an end, a to-do two days overdue,
 * one with five tags, one done, and notes from 12 minutes to 20 days old.
 */
function dayAtATime(): Document[] {
  return [
    doc("timer", "Write the introduction", {
      status: "running",
      durationMs: 25 * MINUTE,
      startedAt: at(-9 * MINUTE),
      endsAt: at(16 * MINUTE),
    }),
    doc(
      "spotlight",
      "The train to Lyon leaves at 18:04",
      {
        priority: 5,
        action: { type: "open-view", viewId: "notes" },
        actionLabel: "Open the packing list",
      },
      {
        body: "You have **two to-dos** left before the trip: *print tickets* and *water the plants*.",
      },
    ),
    doc(
      "spotlight",
      "Rain from four o'clock",
      { priority: 2 },
      { body: "12° and a steady drizzle until late evening. Take the umbrella." },
    ),
    doc("spotlight", "Time for a short break?", {
      priority: 1,
      action: { type: "start-timer", minutes: 5, label: "Break" },
    }),
    doc("event", "Review of the spring programme", {
      start: at(95 * MINUTE),
      end: at(155 * MINUTE),
      location: "Room 2, with Ada and Jonas",
    }),
    doc("event", "Dentist", { start: at(4 * HOUR), end: at(5 * HOUR) }),
    doc("event", "Lyon", {
      start: dayAfter(1),
      end: dayAfter(4),
      allDay: true,
      location: "Hôtel des Artistes",
    }),
    doc("event", "Choir", { start: at(2 * DAY), recur: "weekly", location: "St. Mary's" }),
    doc("event", "Call with the printers", {
      start: at(3 * DAY + HOUR),
      end: at(3 * DAY + 2 * HOUR),
    }),
    doc("event", "Handover of the keys", { start: at(6 * DAY) }),
    doc(
      "todo",
      "Print tickets",
      { status: "open", due: dayAfter(0), priority: "high" },
      { tags: ["travel"] },
    ),
    doc("todo", "Water the plants", { status: "open", due: dayAfter(0) }, { tags: ["home"] }),
    doc(
      "todo",
      "Send the invoice for February to the association",
      { status: "open", due: dayAfter(-2), priority: "medium" },
      { tags: ["work", "money", "office", "urgent", "2026"] },
    ),
    doc(
      "todo",
      "Ask Jonas about the stage lights",
      { status: "open", priority: "high" },
      { tags: ["work"] },
    ),
    doc(
      "todo",
      "Book a table for Saturday",
      { status: "open", due: dayAfter(3) },
      { tags: ["travel"] },
    ),
    doc("todo", "Return the library books", { status: "open", due: dayAfter(9) }),
    doc("todo", "Find a new strap for the camera", { status: "open", priority: "low" }),
    doc("todo", "Done already", { status: "done" }),
    doc("note", "Spring programme, second draft", {}, { updatedAt: at(-12 * MINUTE) }),
    doc("note", "Lyon: what to see, where to eat", {}, { updatedAt: at(-3 * HOUR) }),
    doc("note", "Reading list", {}, { updatedAt: at(-2 * DAY) }),
    doc("note", "Recipe: leek and potato soup", {}, { updatedAt: at(-6 * DAY) }),
    doc("note", "Ideas for the garden", {}, { updatedAt: at(-20 * DAY) }),
  ];
}

/**
 * Serves both as the stored answer in TURN and as the text playRun streams, so a reopened chat
 * shows what was streamed. The backticks are escaped because they would otherwise end the template
 * literal.
 */
const ANSWER = `Done. Your list for **Lyon** has three parts now:

1. Papers: tickets, insurance card
2. Clothes for *four* days, one warm layer
3. Camera, charger, the small tripod

| Day | Plan | Weather |
| --- | --- | --- |
| Thursday | Old town, traboules | 14° |
| Friday | Musée des Confluences | 17°, sun |

- [x] Timer for the packing
- [ ] Check in online

> The museum is closed on Mondays.

\`\`\`
18:04  Part-Dieu, platform B
\`\`\`

See [the timetable](https://example.com/trains) for later trains. <b onclick="alert(1)">Tags stay text.</b>`;

/**
 * A tool call takes two messages, tied by the same id: the assistant's request, then the result.
 * Arguments are a JSON string and not an object, so they are encoded here.
 */
function call(id: string, name: string, args: object, result: string): TaskMessage[] {
  return [
    {
      role: "assistant",
      content: null,
      tool_calls: [{ id, type: "function", function: { name, arguments: JSON.stringify(args) } }],
    },
    { role: "tool", tool_call_id: id, content: result },
  ];
}

/**
 * Six messages: the question, two calls of two messages each, and the answer. transcriptGet relies
 * on the question coming first.
 */
const TURN: TaskMessage[] = [
  {
    role: "user",
    content: "Make a packing list for Lyon and start a 25 minute timer so that I get it done.",
    context: {
      query: "packing list for Lyon",
      topSimilarity: 0.81,
      margin: 0.2,
      hits: [
        {
          citation: "1",
          source: "documents",
          docId: "note-2",
          title: "Lyon: what to see, where to eat",
          kind: "note",
          text: "The old town is best early in the morning. Bouchons open at noon; book two days ahead.",
          similarity: 0.81,
        },
      ],
    },
  },
  ...call(
    "call-1",
    "list_create",
    { title: "Packing for Lyon", items: ["tickets", "charger"] },
    '{"id":"list-1","items":2}',
  ),
  ...call("call-2", "timer_start", { minutes: 25 }, '{"id":"timer-1","ends":"16:20"}'),
  { role: "assistant", content: ANSWER },
];

function chat(
  id: string,
  title: string,
  status: ConversationSummary["status"] = "completed",
): ConversationSummary {
  // Only a failed chat carries an error; the other states need null here.
  const error = status === "failed" ? "The model server did not answer: connection refused" : null;
  return { id, title, status, model: "auto", error, createdAt: at(-DAY), updatedAt: at(-HOUR) };
}

const CHATS = [
  chat("chat-1", "Make a packing list for Lyon and start a 25 minute timer so that I get it done."),
  chat("chat-2", "What is left to do this week?", "failed"),
  chat("chat-3", "Summarise my notes on the spring programme"),
  chat("chat-long", "Five hundred messages"),
];

/**
 * settingsUpdate writes into this object, so changes last until the page is loaded again.
 */
const SETTINGS: Settings = {
  modelProvider: "server",
  localModel: "small",
  localThinking: true,
  servers: [{ id: "velmora", name: "Velmora", url: "http://127.0.0.1:8080", models: [] }],
  activeModel: { serverId: "velmora", modelId: "" },
  maxSteps: 20,
  contextMode: "prioritize-cache",
  autoContext: true,
  defaultCalendarHome: { kind: "local" },
  webSearch: { provider: "server" },
};

export function sampleBridge(scene: string): FakeBridge {
  const bridge: FakeBridge = createFakeBridge(scene === "empty" ? [] : dayAtATime(), {
    conversationsList: () => (scene === "empty" ? [] : CHATS),
    transcriptGet: (id) => {
      const task = CHATS.find((known) => known.id === id) ?? chat(id, "New chat");
      if (id === "chat-long") {
        // A hundred turns give 600 messages, cut to 500. That is 83 full turns and two messages
        // more, so the list ends with a request for call-1 that has no result after it.
        return {
          task,
          messages: Array.from({ length: 100 }, () => TURN)
            .flat()
            .slice(0, 500),
        };
      }
      // A failed chat stops at the question. An id not in CHATS, such as chat-new after a message
      // was sent, gets the full turn.
      return { task, messages: task.status === "failed" ? TURN.slice(0, 1) : TURN };
    },
    chatSend: async ({ text, conversationId = "chat-new" }) => {
      // Thrown before playRun starts, so the interface sees a rejected call and no events of a
      // run.
      if (scene === "failing")
        throw new Error("No model server is set up. Name one in the settings.");
      // Waiting here makes the summary arrive after the last event. The closure can use bridge
      // because it runs once a message is sent, when the constant has been assigned.
      await playRun(bridge, conversationId);
      return chat(conversationId, text);
    },
    chatCancel: () => true,
    settingsGet: () => SETTINGS,
    // The merge is shallow: a patch with servers replaces the whole list. It returns the same
    // object that settingsGet hands out.
    settingsUpdate: (patch) => Object.assign(SETTINGS, patch),
    localModelsList: () => [
      {
        id: "small",
        label: "Small",
        file: "small-q4.gguf",
        folder: "~/.assistant/models",
        quant: "Q4",
        sizeBytes: 1.3e9,
        contextSize: 8192,
        ready: false,
      },
    ],
    grantRespond: () => {},
    workspaceUnlock: () => {
      throw new Error("Incorrect password.");
    },
  });

  if (scene === "locked") {
    // Both ids name the same workspace, and workspaceUnlock above throws for whatever password is
    // typed, so this scene stays locked.
    bridge.answer({ workspaceState: () => ({ activeId: "home", locked: true, lockedId: "home" }) });
  }
  if (scene === "signed-out") {
    // Asked before the answer is replaced; calling accountStatus from inside its own replacement
    // could lead straight back to it. The promise is kept, and each later call spreads its result
    // with the sign-in fields changed.
    const status = bridge.api.accountStatus();
    bridge.answer({
      accountGoogleAvailable: () => true,
      accountStatus: async () => ({
        ...(await status),
        signedIn: false,
        accountId: null,
        vaultReady: false,
      }),
    });
  }
  if (scene === "ringing") {
    // Both timers share this data. It started 5 minutes ago and lasts 5 minutes, so it completes
    // exactly now.
    const data = {
      status: "ringing",
      durationMs: 5 * MINUTE,
      startedAt: at(-5 * MINUTE),
      completedAt: at(0),
    };
    for (const title of ["Tea", "Bread"]) {
      const timer = doc("timer", title, data);
      bridge.docs.set(timer.id, timer);
    }
  }
  return bridge;
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** Simulates the events of a run: thoughts, a tool, and an answer in small parts. */
async function playRun(bridge: FakeBridge, taskId: string): Promise<void> {
  // The cast switches off type checking for these events, so a misspelt field will not be reported
  // by the compiler.
  const run = (event: object) =>
    bridge.push({ type: "harness", event: { taskId, ...event } as never });
  // Cuts the text into pieces of up to six characters: "Done. Your list" becomes "Done. ", "Your
  // l", "ist". The s flag lets the dot match line breaks, which would otherwise be lost from the
  // answer. Only the first piece carries reset, which marks the start of a new text; an empty text
  // has no match and pushes nothing.
  const say = async (type: "chat-delta" | "chat-reasoning", text: string) => {
    let reset = true;
    for (const delta of text.match(/.{1,6}/gs) ?? []) {
      bridge.push({ type, taskId, delta, reset });
      reset = false;
      await pause(8);
    }
  };
  run({ type: "task-start", model: "auto" });
  await pause(400);
  await say(
    "chat-reasoning",
    "The user is going to Lyon.\nI should look at their notes first, then write a list.",
  );
  run({ type: "assistant", content: null, toolCalls: ["list_create"] });
  // The start and end of the tool carry the same callId, which is what ties them together; the
  // pause between them leaves the tool visibly at work.
  run({ type: "tool-start", callId: "call-1", tool: "list_create" });
  await pause(700);
  run({ type: "tool-end", callId: "call-1", tool: "list_create", ok: true });
  // No event for the end of the run follows; the caller learns of it when chatSend resolves.
  await say("chat-delta", ANSWER);
}
