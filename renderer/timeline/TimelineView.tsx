/*
 * Shows the host's tasks in a column and, beside it, the activity of the selected one. The list is
 * read on mount and again when a task starts, resumes, completes or fails. Selecting a task reads
 * its stored events into `feed`, and live events of that task are then appended to the same state.
 * `TaskDetail` keeps no state: it derives the lines and the usage summary from the feed at each
 * render.
 */
import { useEffect, useRef, useState } from "react";
import type { BackendEvent } from "../../bridge/events.ts";
import type { ConversationSummary, TaskStatus } from "../../shared/agent.ts";
import { useBridgeEvent } from "../lib/bridge.ts";
import { errorText } from "../lib/error-text.ts";
import { useLatestOnly } from "../lib/latest-only.ts";
import { relative } from "../lib/time-labels.ts";
import { Empty } from "../parts/Empty.tsx";
import { ScreenTitle } from "../parts/Glyph.tsx";
import { ErrorBanner } from "../parts/Notice.tsx";
import { RowsInSight } from "../parts/RowsInSight.tsx";
import { describe, formatCost, formatTokens, percent, usageSummary } from "./describe.ts";
import "./timeline.css";

/**
 * These events can add a task or change its status, so the list is read again. Others, such as
 * steps and tool calls, only concern the feed.
 */
const LIST_CHANGES = ["task-start", "task-resume", "task-complete", "task-failed"];
/** The host stores the same number for each task. */
const FEED_CAP = 500;

/**
 * Class of the dot in the list and of the chip in the detail. Being a `Record` over `TaskStatus`,
 * it stops compiling if a status is added without an entry.
 */
const DOT: Record<TaskStatus, string> = {
  pending: "",
  running: "warn",
  completed: "ok",
  failed: "bad",
};

export function TimelineView() {
  const [tasks, setTasks] = useState<ConversationSummary[]>([]);
  const [selected, setSelected] = useState<string | null>(null);
  const [feed, setFeed] = useState<BackendEvent[]>([]);
  const [error, setError] = useState<string | null>(null);
  const reading = useLatestOnly();
  const list = useRef<HTMLDivElement>(null);

  // A failed read leaves the present list in place and sets the error, which a later success
  // doesn't clear.
  const refresh = () => {
    assistant.conversationsList().then(setTasks, (failure) => setError(errorText(failure)));
  };
  useEffect(refresh, []);

  const select = async (id: string) => {
    const isLatest = reading.begin();
    setSelected(id);
    // Emptied before the wait, so that the previous task's events don't appear under the new
    // title.
    setFeed([]);
    try {
      // The host stores an event before it reports it, so none from the meantime is missing.
      const events = await assistant.taskEvents(id);
      // After a click on A and then on B, the answer for A may arrive last. It must not fill the
      // feed of B.
      if (isLatest()) setFeed(events);
    } catch (failure) {
      if (isLatest()) setError(errorText(failure));
    }
  };
  useBridgeEvent(["harness"], (event) => {
    // Events of other tasks aren't kept here, because `select` reads them from the host when
    // needed.
    if (event.event.taskId === selected) {
      setFeed((known) => [...known, event].slice(-FEED_CAP));
    }
    if (LIST_CHANGES.includes(event.event.type)) refresh();
  });

  // Looked up at each render, so the detail follows the status that `refresh` brings. Undefined
  // while nothing is selected or the list lacks the id.
  const task = tasks.find(({ id }) => id === selected);
  return (
    <div className="timeline">
      <aside className="column">
        <header className="column-head">
          <ScreenTitle id="timeline">Timeline</ScreenTitle>
        </header>
        <div ref={list} className="timeline-list">
          {tasks.length === 0 && <p className="field-hint">No tasks yet — start a chat.</p>}
          <RowsInSight rows={tasks} keyOf={({ id }) => id} scroller={list} rowHeight={50}>
            {({ id, title, status, model }) => (
              <button
                type="button"
                className="row timeline-task"
                aria-current={id === selected || undefined}
                onClick={() => void select(id)}
              >
                <i className={`status-dot ${DOT[status]}`} />
                <span>
                  <b className="ellipsis">{title}</b>
                  <small className="ellipsis">{model ? `${status} · ${model}` : status}</small>
                </span>
              </button>
            )}
          </RowsInSight>
        </div>
      </aside>
      <section className="timeline-detail">
        {error && <ErrorBanner message={error} onDismiss={() => setError(null)} />}
        {task ? (
          <TaskDetail task={task} feed={feed} />
        ) : (
          <Empty glyph="timeline" text="Select a task to see its activity." />
        )}
      </section>
    </div>
  );
}

function TaskDetail({ task, feed }: { task: ConversationSummary; feed: BackendEvent[] }) {
  const { title, status, model, error, updatedAt } = task;
  // Null until the feed holds a `context` event. Calls that the cap has pushed out of the feed
  // don't count.
  const usage = usageSummary(feed);
  return (
    <>
      <header className="stack">
        <h2>{title}</h2>
        <div className="timeline-meta">
          <span className={`chip ${DOT[status]}`}>{status}</span>
          {model && <span>model: {model}</span>}
          {usage && (
            <span title="Session token/cost usage for this task">
              {formatCost(usage.costUsd)} · {formatTokens(usage.lastPromptTokens)} ctx (
              {percent(usage.lastFraction)})
            </span>
          )}
          <span>updated {relative(updatedAt)}</span>
        </div>
        {error && <ErrorBanner message={error} />}
      </header>
      {feed.length === 0 ? (
        <p className="field-hint">
          No live activity buffered for this task (it may predate this app session).
        </p>
      ) : (
        <ol className="timeline-feed">
          {feed.map((event, i) => {
            const line = describe(event);
            return (
              line && (
                <li key={i} className={line.tone}>
                  {line.text}
                </li>
              )
            );
          })}
        </ol>
      )}
    </>
  );
}
