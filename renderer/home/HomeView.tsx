/*
 * Lays out the Home screen as a bar with the date, the spotlight band and two columns of cards.
 * The current minute and the events are read once here and passed down, so both event cards work
 * from the same list and the same moment. Cards get their navigation as callbacks, built only for
 * panels that exist.
 */
import { useMinuteTick } from "../lib/time-labels.ts";
import type { Navigation } from "../shell/panels.tsx";
import { ScreenTitle } from "../parts/Glyph.tsx";
import { InterruptRecall } from "../parts/InterruptButtons.tsx";
import { UndoMessage } from "../parts/UndoMessage.tsx";
import { CalendarCard, NextUp, useEvents } from "./calendar-cards.tsx";
import { RecentNotes } from "./RecentNotes.tsx";
import { SpotlightPanel } from "./SpotlightPanel.tsx";
import { TodayTasks } from "./TodayTasks.tsx";
import "./home.css";

export function HomeView({ openView, openNew, openNote, hasView }: Navigation) {
  const nowMs = useMinuteTick();
  const events = useEvents();
  // Undefined if there is no such panel; `HomeCard` then shows a plain heading instead of a
  // button.
  const opener = (panelId: string) => (hasView(panelId) ? () => openView(panelId) : undefined);
  // Follows the same rule, so an empty card offers no button that would lead nowhere.
  const starter = (panelId: string, label: string) =>
    hasView(panelId) ? { label, onBegin: () => openNew(panelId) } : undefined;
  // Derived from the minute tick, so the date moves on after midnight while Home stays open. The
  // empty list selects the default locale.
  const date = new Date(nowMs).toLocaleDateString([], {
    weekday: "long",
    month: "long",
    day: "numeric",
  });

  return (
    <div className="home">
      <header className="home-bar">
        <ScreenTitle id="home">Today</ScreenTitle>
        <InterruptRecall />
        <time>{date}</time>
      </header>
      <SpotlightPanel openView={openView} hasView={hasView} />
      <div className="home-columns">
        <div className="home-column">
          <NextUp events={events} nowMs={nowMs} onOpen={opener("events")} />
          <CalendarCard
            events={events}
            nowMs={nowMs}
            onOpen={opener("events")}
            firstStep={starter("events", "+ New event")}
          />
        </div>
        <div className="home-column">
          <TodayTasks
            nowMs={nowMs}
            onOpen={opener("todos")}
            firstStep={starter("todos", "+ New to-do")}
          />
          <RecentNotes
            nowMs={nowMs}
            onOpen={opener("notes")}
            onOpenNote={openNote}
            firstStep={starter("notes", "+ New note")}
          />
        </div>
      </div>
      <UndoMessage of={["todo", "ring", "card"]} shows={({ type }) => type !== "alarm"} />
    </div>
  );
}
