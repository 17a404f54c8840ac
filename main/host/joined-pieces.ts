// Every event costs the window a call and a drawing. A fast server sends the pieces of an answer
// by the thousand, and the window would work through them for minutes, deaf to "Stop" too.

import type { BackendEvent, BackendEventOf } from "../../bridge/events.ts";
import { runSoon, type Timers } from "../lib/clock.ts";

/** About the time that one picture on the screen stays. */
const JOIN_MS = 16;

/** Sends on every event. Pieces of an answer that come in the same moment go as one. */
export function withJoinedPieces(
  send: (event: BackendEvent) => void,
  timers?: Timers,
): (event: BackendEvent) => void {
  const waiting: BackendEventOf<"chat-delta" | "chat-reasoning">[] = [];
  const sendWaiting = () => waiting.splice(0).forEach((piece) => send(piece));
  const soon = runSoon(JOIN_MS, sendWaiting, timers);

  return (event) => {
    if (event.type !== "chat-delta" && event.type !== "chat-reasoning") {
      // The end of a run must not overtake its last words.
      sendWaiting();
      return send(event);
    }
    const last = waiting.findLast(({ taskId }) => taskId === event.taskId);
    if (last?.type === event.type && !event.reset) last.delta += event.delta;
    else waiting.push({ ...event });
    soon.ask();
  };
}
