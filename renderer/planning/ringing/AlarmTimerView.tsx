// Beside the list is either the selected timer or alarm, or the fields for a new one.

import { useEffect, useMemo, useState } from "react";
import { alarmOff, alarmOn, type AlarmData } from "../../../shared/alarms.ts";
import { isChimeId, resolveChime } from "../../../shared/chimes.ts";
import type { Document } from "../../../shared/documents.ts";
import type { LastChimes } from "../../../shared/settings.ts";
import { MINUTE_MS } from "../../../shared/time.ts";
import {
  pauseTimer,
  remainingMs,
  restartTimer,
  resumeTimer,
  startTimer as newTimer,
  type TimerData,
} from "../../../shared/timers.ts";
import { errorText } from "../../lib/error-text.ts";
import { useFormDraft } from "../../lib/form-drafts.ts";
import { useAccountId } from "../../lib/use-account-id.ts";
import { useCountdownTick } from "../../lib/use-countdown-tick.ts";
import { checkedAlarm, useAlarms, useTimers } from "../../lib/use-rings.ts";
import { ErrorLine } from "../../parts/Notice.tsx";
import { UndoMessage } from "../../parts/UndoMessage.tsx";
import { keepToFirstButton } from "../double-click.ts";
import { changeRing, deleteRing, endRing, editRing, createRing } from "../ring-changes.ts";
import { soonestRunningEndsAt } from "./clock-text.ts";
import {
  alarmTime,
  NEW_COMPOSER,
  timerLengthMs,
  withAlarm,
  withClockFormat,
  withMode,
  type Mode,
} from "./composer.ts";
import { AlarmHero, TimerHero } from "./heroes.tsx";
import { RingComposer } from "./RingComposer.tsx";
import { RingList } from "./RingList.tsx";
import { SoundMenu } from "./SoundMenu.tsx";
import "./ringing.css";

type Timer = Document<TimerData>;
type Alarm = Document<AlarmData>;

/**
 * Holds the id rather than the document, so the view looks up the newest copy at each render.
 */
export interface Selection {
  kind: Mode;
  id: string;
}

const RECENT_TIMERS = 12;

/**
 * Joins the list, the selected timer or alarm and the form. `selection` decides what stands beside
 * the list: if it finds a document, that is drawn, otherwise the form is. Changes go through
 * `attempt`, which puts failures into the error line, and the result comes back through
 * `useTimers` and `useAlarms`. `made` bridges the time until a new document arrives there.
 */
export function AlarmTimerView() {
  const timers = useTimers();
  const alarms = useAlarms();
  const me = useAccountId();
  const draft = useFormDraft("ring", NEW_COMPOSER);
  const { draft: composer, change: setComposer } = draft;
  const chimes = useChimes(composer.sounds);
  const [selection, setSelection] = useState<Selection | null>(null);
  /** The timer or alarm that was just created and isn't in the list yet. */
  const [made, setMade] = useState<Document | null>(null);
  // Turns on the entrance animation for something just set. Selecting from the list or the end of
  // the animation turns it off.
  const [entering, setEntering] = useState(false);
  /** A timer or alarm is being saved, and another click must not set a second one. */
  const [isSetting, setSetting] = useState(false);
  const [error, setError] = useState<string | null>(null);

  // Sets state while rendering, so React renders again at once without `made`. Otherwise a new
  // timer would be in `running` twice. The condition is false on the next pass, so this doesn't
  // loop.
  if (made && [...timers, ...alarms].some(({ id }) => id === made.id)) setMade(null);
  // A timer that was just made must count here, or the tick below would not know its end yet.
  const running = made?.type === "timer" ? [...timers, made as unknown as Timer] : timers;
  const nowMs = useCountdownTick(soonestRunningEndsAt(running), true);
  // Timers that are paused or ringing stay in this group. `filter` has already made a new array,
  // so sorting in place leaves `timers` as it was.
  const active = running
    .filter(({ data }) => data.status !== "done")
    .sort((a, b) => remainingMs(a.data, nowMs) - remainingMs(b.data, nowMs));
  const recent = useMemo(
    () => timers.filter(({ data }) => data.status === "done").slice(0, RECENT_TIMERS),
    [timers],
  );
  const ordered = useMemo(
    () => alarms.toSorted((a, b) => secondOfDay(a) - secondOfDay(b)),
    [alarms],
  );

  // Finds the selected document if it is of this kind, so at most one of `timer` and `alarm` is
  // set. If it was deleted elsewhere, the result is `undefined` and the form appears.
  const find = (kind: Mode, docs: readonly Document[]) =>
    selection?.kind === kind
      ? [...docs, ...(made?.type === kind ? [made] : [])].find(({ id }) => id === selection.id)
      : undefined;
  const timer = find("timer", timers) as Timer | undefined;
  const alarm = find("alarm", alarms) as Alarm | undefined;

  // Doesn't reject: callers learn from the boolean whether the work succeeded. A success also
  // clears an earlier error.
  const attempt = async (work: () => Promise<unknown>): Promise<boolean> => {
    try {
      await work();
      setError(null);
      return true;
    } catch (failure) {
      setError(errorText(failure));
      return false;
    }
  };
  const changeTimer = (
    timer: Timer,
    verb: string,
    change: (data: TimerData) => TimerData | undefined,
  ) => attempt(() => changeRing<TimerData>(timer, verb, change));
  // The data goes through `checkedAlarm` before the change sees it, so callbacks can rely on the
  // shape of `AlarmData`.
  const changeAlarm = (alarm: Alarm, verb: string, change: (data: AlarmData) => AlarmData) =>
    attempt(() => changeRing<AlarmData>(alarm, verb, (data) => change(checkedAlarm(data))));

  const create = async (type: Mode, title: string, data: TimerData | AlarmData) => {
    // An empty `ringFor` means that it rings for nobody. Without `silent` the field is left out
    // altogether.
    const audience = composer.silent ? { ringFor: [] } : {};
    const doc = await createRing(type, title, { ...data, ...audience });
    // Must be set before the new id is selected, or `find` would come up empty until the list has
    // the document.
    setMade(doc);
    return doc.id;
  };
  const setOnce = (work: () => Promise<void>) => {
    if (isSetting) return;
    setSetting(true);
    // `attempt` also resolves after a failure, so the form can be submitted again.
    void attempt(work).then(() => setSetting(false));
  };
  // Keeps what is in the form but forgets which alarm it belonged to. Otherwise the next "set"
  // would overwrite that alarm instead of creating one.
  const endEdit = () => {
    if (composer.editingAlarmId) draft.begin({ ...composer, editingAlarmId: null }, 0);
  };
  // Called only after the host has stored the timer or alarm. If that fails, the draft is still
  // there for another try.
  const showSet = (kind: Mode, id: string) => {
    draft.forget();
    setEntering(true);
    setSelection({ kind, id });
  };

  const startTimer = () => {
    // Rounds before the check, so a length below half a millisecond is refused as 0.
    const durationMs = Math.round(timerLengthMs(composer));
    if (durationMs <= 0) return setError("Set a positive duration");
    chimes.remember("timer");
    // The countdown starts from the click, not from the host's answer.
    const data = { ...newTimer(durationMs, Date.now()), sound: chimes.chosen.timer };
    const title = composer.label.trim() || "Timer";
    setOnce(async () => showSet("timer", await create("timer", title, data)));
  };

  const setAlarm = () => {
    const time = alarmTime(composer);
    const days = [...composer.days];
    const data = alarmOn({ ...time, days, sound: chimes.chosen.alarm }, Date.now());
    const title = composer.label.trim() || "Alarm";
    chimes.remember("alarm");
    // Empty for a new alarm, which then skips the lookup below and goes straight to `create`.
    const ids = composer.editingAlarmId ? [composer.editingAlarmId] : [];
    setOnce(async () => {
      // If the alarm was deleted elsewhere while it was edited, it is created again.
      const [edited] = ids.length ? await assistant.docsList({ ids, withoutBody: true }) : [];
      if (edited) await editRing(edited.id, title, data);
      // An edited alarm keeps its id; `create` runs only if no stored alarm was found.
      const id = edited?.id ?? (await create("alarm", title, data));
      endEdit();
      showSet("alarm", id);
    });
  };

  const remove = async (id: string) => {
    const removed = await attempt(() => deleteRing(id));
    // The user may have selected something else while the host was working, so the selection is
    // cleared only if it is still the deleted one.
    if (removed) setSelection((now) => (now?.id === id ? null : now));
  };

  const drawTimer = (shown: Timer) => (
    <TimerHero
      doc={shown}
      use24h={composer.use24h}
      onPauseResume={() =>
        void changeTimer(shown, shown.data.status === "running" ? "Paused" : "Resumed", (data) => {
          // Decided from the data being changed, not from what was drawn. If the timer is neither
          // running nor paused by then, `undefined` leaves it alone.
          if (data.status === "running") return pauseTimer(data, Date.now());
          return data.status === "paused" ? resumeTimer(data, Date.now()) : undefined;
        })
      }
      onAddMin={() => void changeTimer(shown, "Added a minute to", withMinute)}
      onStop={() => void attempt(() => endRing(shown)).then(() => setSelection(null))}
      onRestart={() => void changeTimer(shown, "Started", (data) => restartTimer(data, Date.now()))}
      onNew={() => setSelection(null)}
      onDelete={() => void remove(shown.id)}
    />
  );

  const drawAlarm = (shown: Alarm) => (
    <AlarmHero
      doc={shown}
      use24h={composer.use24h}
      onToggle={() =>
        void changeAlarm(
          shown,
          shown.data.status === "enabled" ? "Switched off" : "Switched on",
          (data) => (data.status === "enabled" ? alarmOff(data) : alarmOn(data, Date.now())),
        )
      }
      onDismiss={() => {
        // An alarm without days rings once, so its view closes after dismissal. One that repeats
        // stays open.
        const isOnce = shown.data.days.length === 0;
        void attempt(() => endRing(shown)).then(() => {
          if (isOnce) setSelection(null);
        });
      }}
      onDays={(days) =>
        void changeAlarm(shown, "Changed the days of", (data) => ({
          ...data,
          days,
          ...(data.status === "enabled" && alarmOn({ ...data, days }, Date.now())),
        }))
      }
      onEdit={() => {
        // A stored sound that is not a known chime is replaced by the alarm sound used last.
        const alarm = isChimeId(shown.data.sound) ? shown.data.sound : chimes.last.alarm;
        const sounds = { ...composer.sounds, alarm };
        draft.begin({ ...withAlarm(composer, shown), sounds });
        // The form is shown only while nothing is selected, so the alarm has to be deselected for
        // editing.
        setSelection(null);
      }}
      onDelete={() => void remove(shown.id)}
      onClockFormat={(use24h) => setComposer(withClockFormat(composer, use24h))}
    />
  );

  const { mode } = composer;
  // What is selected takes the place of the form, and with `undefined` here the form comes back.
  const hero = timer ?? alarm;
  return (
    <div className="ring-room" onClickCapture={keepToFirstButton}>
      <UndoMessage of={["ring"]} form={hero ? undefined : draft} />
      <div className="ring-screen" data-kind={alarm || mode === "alarm" ? "alarm" : "timer"}>
        <RingList
          active={active}
          alarms={ordered}
          recent={recent}
          nowMs={nowMs}
          use24h={composer.use24h}
          me={me}
          selectedId={hero?.id}
          onSelect={(next) => {
            setEntering(false);
            setSelection(next);
          }}
          onDelete={(id) => void remove(id)}
          onNew={() => {
            // Leaves editing as well, so that the form sets a new alarm rather than the one edited
            // before.
            setSelection(null);
            endEdit();
          }}
        />
        <div className="ring-stage">
          {hero ? (
            <section
              key={hero.id}
              className={entering ? "card ring-hero entering" : "card ring-hero"}
              data-status={hero.data.status}
              aria-label={hero.title}
              onAnimationEnd={(event) => {
                // Animation events bubble, so one that ends inside the section must not cut its
                // own entrance short.
                if (event.target === event.currentTarget) setEntering(false);
              }}
            >
              {timer ? drawTimer(timer) : drawAlarm(alarm!)}
            </section>
          ) : (
            <RingComposer
              composer={composer}
              onChange={setComposer}
              onMode={(next) => {
                setComposer(withMode(composer, next));
                setMade(null);
                setSelection(null);
              }}
              onSubmit={mode === "timer" ? startTimer : setAlarm}
              sound={
                <SoundMenu
                  kind={mode}
                  value={chimes.chosen[mode]}
                  lastUsed={chimes.last[mode]}
                  onChange={(id) =>
                    setComposer({ ...composer, sounds: { ...composer.sounds, [mode]: id } })
                  }
                />
              }
            />
          )}
          <ErrorLine message={error} onHide={() => setError(null)} />
        </div>
      </div>
    </div>
  );
}

/**
 * Sorts alarms by time of day: 7:30:15 gives 25200 + 1800 + 15 = 27015.
 */
function secondOfDay({ data }: Alarm): number {
  return data.hour * 3600 + data.minute * 60 + data.second;
}

/**
 * Adds a minute to the full length and to the time left, so that the two stay in step. A paused
 * timer stores its time left, a running one its end, hence the two branches.
 */
function withMinute(data: TimerData): TimerData | undefined {
  const durationMs = data.durationMs + MINUTE_MS;
  if (data.status === "paused") {
    return { ...data, durationMs, remainingMs: (data.remainingMs ?? 0) + MINUTE_MS };
  }
  // A timer in another state, or a running one without an end, is left unchanged.
  if (data.status !== "running" || !data.endsAt) return undefined;
  // Moves the stored end instead of counting from now, so 15:05:20 becomes 15:06:20 however late
  // the click is handled.
  const endsAt = new Date(Date.parse(data.endsAt) + MINUTE_MS).toISOString();
  return { ...data, durationMs, endsAt };
}

/** The sounds used last, until the user chooses others. */
function useChimes(chosen: Partial<Record<Mode, string>>) {
  // Stays empty until the settings have been read, and also if reading them fails.
  const [last, setLast] = useState<LastChimes>({});

  useEffect(() => {
    assistant.settingsGet().then(
      ({ lastChimes }) => setLast(lastChimes ?? {}),
      () => {
        // The sounds stay as they are.
      },
    );
  }, []);

  const lastOf = (kind: Mode) => resolveChime(undefined, kind, last).id;
  // A sound chosen in the form wins over the one used last, separately for timers and alarms.
  const now = { timer: chosen.timer ?? lastOf("timer"), alarm: chosen.alarm ?? lastOf("alarm") };
  return {
    last: { timer: lastOf("timer"), alarm: lastOf("alarm") },
    chosen: now,
    // Replaces the sound of one kind and keeps the other. The state changes at once, and a failure
    // to save the setting is ignored, so it can't get in the way of setting the timer or alarm.
    remember(kind: Mode) {
      const lastChimes = { ...last, [kind]: now[kind] };
      setLast(lastChimes);
      assistant.settingsUpdate({ lastChimes }).catch(() => {});
    },
  };
}
