// A fast model sends an answer in thousands of pieces. The page would draw for each of them, and
// react to nothing else for minutes, not even to "Stop". So pieces are joined before they are sent.

import type { BackendEvent, BackendEventOf } from "../../bridge/events.ts";
import { runSoon, type Timers } from "../lib/clock.ts";

/** About the time for which the screen shows one picture. */
const JOIN_MS = 16;

export function withJoinedPieces(
  send: (event: BackendEvent) => void,
  timers?: Timers,
): (event: BackendEvent) => void {
  const waiting: BackendEventOf<"chat-delta" | "chat-reasoning">[] = [];
  const sendWaiting = () => waiting.splice(0).forEach((piece) => send(piece));
  const soon = runSoon(JOIN_MS, sendWaiting, timers);

  return (event) => {
    if (event.type !== "chat-delta" && event.type !== "chat-reasoning") {
      // The end of a run must not arrive before its last words.
      sendWaiting();
      return send(event);
    }
    const last = waiting.findLast(({ taskId }) => taskId === event.taskId);
    if (last?.type === event.type && !event.reset) last.delta += event.delta;
    else waiting.push({ ...event });
    soon.ask();
  };
}
