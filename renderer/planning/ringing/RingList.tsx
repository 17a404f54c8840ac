/*
 * Draws one column with the active timers, the alarms and the recent timers. The caller has
 * already sorted the documents into three lists, which are drawn in the order given. A shared row
 * builder lays out every entry, and the lists differ in the line of text and in the control at the
 * row's end. Selecting, deleting and creating are left to the callbacks.
 */
import type { ReactNode } from "react";
import type { AlarmData } from "../../../shared/alarms.ts";
import type { Document } from "../../../shared/documents.ts";
import { remainingMs, type TimerData } from "../../../shared/timers.ts";
import { Button, CrossButton } from "../../parts/Button.tsx";
import { ScreenTitle } from "../../parts/Glyph.tsx";
import type { Selection } from "./AlarmTimerView.tsx";
import { formatAlarmDays, formatAlarmTime, formatHMS } from "./clock-text.ts";
import type { Mode } from "./composer.ts";
import { SoundToggle } from "./SoundToggle.tsx";

interface RingListProps {
  active: readonly Document<TimerData>[];
  alarms: readonly Document<AlarmData>[];
  recent: readonly Document<TimerData>[];
  /**
   * The remaining times are computed against this, so they move on only when the parent passes a
   * later value.
   */
  nowMs: number;
  use24h: boolean;
  /**
   * Handed on to SoundToggle, which draws nothing when it is null.
   */
  me: string | null;
  selectedId: string | undefined;
  onSelect: (selection: Selection) => void;
  onDelete: (id: string) => void;
  onNew: () => void;
}

export function RingList(props: RingListProps) {
  const { active, alarms, recent, nowMs, use24h, me, selectedId, onSelect, onDelete } = props;
  // The control at the end is a sibling of the button that opens the row, not its child: buttons
  // can't be nested, and a click on the control must not select the row as well. For rows that
  // aren't selected, aria-current becomes undefined, which leaves the attribute out.
  const row = (kind: Mode, doc: Document<TimerData | AlarmData>, line: string, end: ReactNode) => (
    <div key={doc.id} className="row ring-row" data-kind={kind} data-status={doc.data.status}>
      <button
        type="button"
        className="row-open"
        aria-current={doc.id === selectedId || undefined}
        onClick={() => onSelect({ kind, id: doc.id })}
      >
        <span className="status-dot ring-dot" />
        <span className="row-text">
          <span className="ellipsis">{doc.title}</span>
          <small>{line}</small>
        </span>
        <small className="ring-kind">{kind === "timer" ? "Timer" : "Alarm"}</small>
      </button>
      {end}
    </div>
  );

  return (
    <aside className="column ring-list">
      <header className="column-head">
        <ScreenTitle id="timers">Alarm / Timer</ScreenTitle>
        <Button small onClick={props.onNew}>
          + New
        </Button>
      </header>
      <h2 className="group-title">Active</h2>
      {active.length === 0 && <p className="ring-none">No live timers</p>}
      {active.map((doc) =>
        row(
          "timer",
          doc,
          `${formatHMS(remainingMs(doc.data, nowMs))} ${doc.data.status}`,
          <SoundToggle doc={doc} me={me} />,
        ),
      )}
      <h2 className="group-title">Alarms</h2>
      {alarms.length === 0 && <p className="ring-none">No alarms</p>}
      {alarms.map((doc) => {
        const { hour, minute, second, days } = doc.data;
        // An alarm at 7, 30 and 0 on days 1 to 5 reads "7:30 AM Weekdays" on the 12-hour clock.
        const line = `${formatAlarmTime(hour, minute, second, use24h)} ${formatAlarmDays(days)}`;
        return row("alarm", doc, line, <SoundToggle doc={doc} me={me} />);
      })}
      {recent.length > 0 && <h2 className="group-title">Recent timers</h2>}
      {recent.map((doc) =>
        row(
          "timer",
          doc,
          `${formatHMS(doc.data.durationMs)} done`,
          <CrossButton
            className="on-hover ring-delete"
            title="Delete"
            label={`Delete ${doc.title}`}
            onClick={() => onDelete(doc.id)}
          />,
        ),
      )}
    </aside>
  );
}
