/*
 * Shows the form for a new or existing to-do and writes what was changed in it. The state the form
 * was opened with is kept beside the draft, and saving compares the two, so that a field the user
 * left alone doesn't overwrite what somebody else changed meanwhile. Text goes out as one request,
 * and data and tags as another. If a repeating to-do was completed elsewhere while its form was
 * open, the edit is carried on to the next one of its series. The steps of one save are put into a
 * single undo entry.
 */
import { useContext, useState } from "react";
import { FormPanel } from "../FormPanel.tsx";
import { MONTH_NAMES } from "../../../shared/day-keys.ts";
import type { Document, DocumentStep } from "../../../shared/documents.ts";
import { withSameChange } from "../../../shared/sets.ts";
import { isDateOnly, localDateKey } from "../../../shared/time.ts";
import {
  HIGHEST_FIRST,
  isOpen,
  seriesIdOf,
  seriesIndexOf,
  TODO_TYPE,
  type Freq,
  type TodoData,
} from "../../../shared/todos.ts";
import {
  allReadText,
  sharedByText,
  takenOutText,
  useIsTakenOut,
} from "../../account/people/shared-items.ts";
import { changeDocument } from "../../lib/document-changes.ts";
import { useFormDraft } from "../../lib/form-drafts.ts";
import { tagColor } from "../../lib/tags.ts";
import { EveryField, Field, LAST_DATE, TextField, textsOf } from "../../parts/Field.tsx";
import { Segments } from "../../parts/Segments.tsx";
import { Notice } from "../../parts/Notice.tsx";
import { PRIO } from "./order.ts";
import { ReceivedTodos, useIsReadOnly } from "./received-todos.tsx";
import { isRecurring, todosUndo } from "./todo-changes.ts";
import {
  hasOtherRepeat,
  repeatProblem,
  todoDataFrom,
  todoFormInit,
  withDueDayOf,
  withFrequency,
  type TodoFormState,
} from "./todo-form.ts";

/**
 * The value "none" exists only in the form and is no Freq, so the repeat fields are left out for
 * it.
 */
const REPEATS = [
  { value: "none", label: "Never" },
  { value: "daily", label: "Daily" },
  { value: "weekly", label: "Weekly" },
  { value: "monthly", label: "Monthly" },
  { value: "yearly", label: "Yearly" },
] as const;

const UNITS: Record<Freq, string> = {
  daily: "day(s)",
  weekly: "week(s)",
  monthly: "month(s)",
  yearly: "year(s)",
};

/**
 * The position is the number that gets stored as the weekday, so Sunday is 0 and Tuesday is 2. The
 * order must not change.
 */
const DAYS = ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"];

const ENDS = [
  { value: "never", label: "Never" },
  { value: "on", label: "On date" },
  { value: "after", label: "After" },
] as const;

const PRIORITIES = HIGHEST_FIRST.map((value) => ({
  value,
  label: PRIO[value].label,
}));

/**
 * The draft key of a form for a new to-do. Existing ones use this word, a space and their id, so
 * the two kinds can't meet.
 */
export const NEW_TODO = "todo";

interface TodoFormPanelProps {
  /** The complete to-do as it was opened; null for a new one. */
  editing: Document<TodoData> | null;
  knownTags: readonly string[];
  onClose: () => void;
  onError: (failure: unknown) => void;
  onDelete: () => void;
}

export function TodoFormPanel(props: TodoFormPanelProps) {
  const { editing, knownTags, onClose, onError, onDelete } = props;
  // Worked out once and then kept, even if `editing` changes while the form is open. Every
  // comparison on saving starts from it; a fresher copy would make somebody else's changes look
  // like the user's. Its tags array must also stay the same object, because writeChanges compares
  // tags by identity.
  const [opened] = useState(() => todoFormInit(editing));
  const draft = useFormDraft(editing ? `todo ${editing.id}` : NEW_TODO, opened);
  const { draft: state, change: setState } = draft;
  // The id stays the same for the life of the form, so saving again after a failure asks for the
  // same document and not for a second one.
  const [newId] = useState(() => crypto.randomUUID());
  // Merges into the latest state instead of the one last drawn. Adding a tag makes two changes in
  // a row, and the second would otherwise bring back what the first removed.
  const set = (changes: Partial<TodoFormState>) => setState((known) => ({ ...known, ...changes }));
  const text = textsOf(state, set);

  const id = editing?.id ?? "";
  const isReadOnly = useIsReadOnly(id);
  const sharedBy = sharedByText(useContext(ReceivedTodos), id);
  const isTakenOut = useIsTakenOut(id);
  const heading = isReadOnly ? "To-do" : editing ? "Edit to-do" : "New to-do";
  // With a blank title saving is off, and the repeat isn't checked either. A view-only to-do shows
  // the same fields, but the fieldset disables them all and there is no delete action.
  return (
    <FormPanel
      heading={heading}
      isNew={!editing}
      isReadOnly={isReadOnly}
      canSave={state.title.trim() !== ""}
      draft={draft}
      times={["dueDay", "time"]}
      problemOf={(state) => (state.title.trim() ? repeatProblem(state, editing && opened) : "")}
      save={(state) => (editing ? writeEdited(editing, state, opened) : writeNew(newId, state))}
      onDelete={editing && !isReadOnly ? { label: "Delete", run: onDelete } : undefined}
      onClose={onClose}
      onError={onError}
    >
      {isReadOnly && (
        <Notice text="Shared with you as view-only — you can read this to-do but not change it." />
      )}
      {sharedBy && <Notice text={allReadText(sharedBy)} />}
      {isTakenOut && <Notice text={takenOutText(isReadOnly)} />}
      <fieldset disabled={isReadOnly}>
        <TextField label="Title" placeholder="e.g. Renew passport" {...text("title")} />
        <div className="form-pair">
          <TextField
            type="date"
            label="Due date"
            value={state.dueDay}
            onChange={(event) => {
              const dueDay = event.target.value;
              // If the to-do already repeated before, it keeps its days.
              if (opened.freq !== "none") set({ dueDay });
              else setState((known) => withDueDayOf(known, dueDay));
            }}
          />
          <TextField type="time" label="Time" {...text("time")} />
        </div>
        <div className="field">
          <span className="field-label">Repeats</span>
          <Segments
            label="Repeats"
            value={state.freq}
            options={REPEATS}
            onChange={(freq) => setState(withFrequency(state, freq))}
          />
        </div>
        {state.freq !== "none" && <RepeatFields freq={state.freq} state={state} set={set} />}
        <div className="field">
          <span className="field-label">Priority</span>
          <Segments
            label="Priority"
            value={state.priority}
            options={PRIORITIES}
            onChange={(priority) => set({ priority })}
          />
        </div>
        <TagChoices
          known={[...knownTags, ...opened.tags]}
          chosen={state.tags}
          onChosen={(tags) => set({ tags })}
          text={state.newTag}
          onText={(newTag) => set({ newTag })}
        />
        <Field label="Notes">
          {(control) => (
            <textarea
              className="input"
              rows={5}
              {...control}
              placeholder="Optional details…"
              {...text("notes")}
            />
          )}
        </Field>
      </fieldset>
    </FormPanel>
  );
}

async function writeNew(id: string, state: TodoFormState): Promise<void> {
  const title = state.title.trim();
  const data = todoDataFrom(state, null, { status: "open" }, id);
  const after = await assistant.docsCreate({
    id,
    type: TODO_TYPE,
    title,
    body: state.notes,
    data,
    tags: [...state.tags],
  });
  // A step without `before` stands for a creation, so undoing it removes the document.
  todosUndo.pushSteps(`Created “${title}”`, [{ after }]);
}

/**
 * Saves an edit and, where needed, repeats it on the next one of the series. Say "Call" is renamed
 * to "Call Ann" while somebody ticks it off: the stored to-do gets the name and stays done, and
 * the open one after it gets the name too. A to-do that was already done when opened is treated as
 * history, and the next one is left alone.
 */
async function writeEdited(
  editing: Document<TodoData>,
  state: TodoFormState,
  opened: TodoFormState,
): Promise<void> {
  // If nothing was changed, there is nothing to take back.
  const isAsOpened = (form: TodoFormState) => JSON.stringify(form) === JSON.stringify(opened);
  // The comparison goes by content, so a title that was changed and then put back counts as
  // unchanged. It relies on both states having their keys in the same order, which spreading
  // changes over the known state preserves.
  if (isAsOpened(state)) return;
  const { title, notes, tags, priority } = state;
  // What the next one may take over: the words, tags and priority. Due day, time and repeat stay
  // as opened, so they don't count as changes and the next one keeps its own dates.
  const forNext = { ...opened, title, notes, tags, priority };
  // Whether it is done comes from the documents as saved, since `editing` may be out of date by
  // now.
  const { steps, isDone } = await writeChanges(editing, state, opened);
  // The first write has gone through at this point. The early returns and any failure below still
  // pass through `finally`, so what was written can be undone.
  try {
    // Completed elsewhere while the form was open: the next one was created without these changes.
    if (!isDone || !isOpen(editing)) return;
    const next = await nextOf(editing);
    const renewed = hasOtherRepeat(state, opened)
      ? await assistant.todoRenewNext(editing.id, next?.id ?? null)
      : [];
    steps.push(...renewed);
    // If the next one was created again, it already has the new text.
    const isReplaced = renewed.some(({ after }) => after?.createdAt !== next?.createdAt);
    // A step whose `after` is missing or has another createdAt means that the old next one was
    // replaced. If it was kept, it still has its old text and is written below, unless the user
    // changed only the due or the repeat.
    if (!next || isReplaced || isAsOpened(forNext)) return;
    // The changes are measured against `opened`, not against the next one, so a title it was given
    // separately is overwritten only if the user changed the title here.
    steps.push(...(await writeChanges(next, forNext, opened)).steps);
  } finally {
    // One entry covers both to-dos, so a single undo takes back the whole save.
    todosUndo.pushSteps(`Edited “${title.trim()}”`, steps);
  }
}

/**
 * Finds the first open to-do of the same series with a higher index. An earlier one that is still
 * open is passed over, and a to-do that doesn't repeat gives undefined without a request.
 */
async function nextOf(todo: Document<TodoData>): Promise<Document | undefined> {
  if (!isRecurring(todo)) return undefined;
  const todos = await assistant.docsList({ type: TODO_TYPE });
  return todos.find(
    (other) =>
      seriesIdOf(other) === seriesIdOf(todo) &&
      seriesIndexOf(other.data) > seriesIndexOf(todo.data) &&
      isOpen(other),
  );
}

/**
 * Writes the difference between `state` and `opened` to one to-do and returns the steps for undo.
 * Data and tags are worked out from the document as changeDocument hands it over, not from
 * `editing`. For example, opened tags [] and form tags ["home"] turn stored tags ["theirs"] into
 * ["theirs", "home"]. If either request fails, this throws and returns no steps.
 */
async function writeChanges(
  editing: Document,
  state: TodoFormState,
  opened: TodoFormState,
): Promise<{ steps: DocumentStep[]; isDone: boolean }> {
  const { id } = editing;
  // Trimmed before comparing, so a space typed after the title is no change. New notes are sent
  // along with the text they started from.
  const title = state.title.trim();
  const texts = {
    ...(title !== opened.title && { title }),
    ...(state.notes !== opened.notes && { body: state.notes, baseBody: opened.notes }),
  };
  const hasTexts = Object.keys(texts).length > 0;
  // Both requests are sent at once, because a closing window sends nothing later.
  const changing = changeDocument(
    id,
    ({ data, tags }) => ({
      data: { ...todoDataFrom(state, opened, data as TodoData, id) },
      ...(state.tags !== opened.tags && {
        tags: withSameChange(tags, opened.tags, state.tags),
      }),
    }),
    editing,
  );
  // Without changed text this is just false: nothing is sent, and no step is made for it below.
  const writing = hasTexts && assistant.docsUpdate(id, texts);
  // Waits until both have ended before either error is thrown. Otherwise a failure of the first
  // would leave the second running, and its own rejection would go unhandled.
  await Promise.allSettled([changing, writing]);
  // If both fail, the first error explains that somebody has deleted the to-do.
  const [step, saved] = [await changing, await writing];
  const before = { title: editing.title, body: opened.notes };
  // Both sides of the text step are built from `saved`, so they differ only in what `texts` holds.
  // Data and tags have a step of their own and must not be taken back through this one.
  const steps = [
    ...(step ? [step] : []),
    ...(saved
      ? [{ before: { ...saved, ...before }, after: { ...saved, ...before, ...texts } }]
      : []),
  ];
  // Either answer may be absent, and either one alone is enough to show that the to-do is done.
  return { steps, isDone: [step?.after, saved].some((todo) => todo && !isOpen(todo)) };
}

interface RepeatFieldsProps {
  freq: Freq;
  state: TodoFormState;
  set: (changes: Partial<TodoFormState>) => void;
}

/**
 * Shows only the fields that fit the frequency. `freq` is passed separately because the one in
 * `state` may also be "none", for which UNITS has no entry.
 */
function RepeatFields({ freq, state, set }: RepeatFieldsProps) {
  // These are positions in DAYS, in the order they were clicked: Monday and then Sunday gives [1,
  // 0].
  const { weekdays, ends } = state;
  const text = textsOf(state, set);
  // Months are stored from 1, unlike weekdays, so January is 1. The last day can't be picked
  // before the due day, or before today while there is no complete due day.
  return (
    <>
      <EveryField max={365} unit={UNITS[freq]} {...text("interval")} />
      {freq === "weekly" && (
        <div className="field" role="group" aria-label="On">
          <span className="field-label">On</span>
          <div className="weekday-choices">
            {DAYS.map((name, day) => (
              <button
                key={name}
                type="button"
                title={name}
                aria-label={name}
                aria-pressed={weekdays.includes(day)}
                onClick={() =>
                  set({
                    weekdays: weekdays.includes(day)
                      ? weekdays.filter((other) => other !== day)
                      : [...weekdays, day],
                  })
                }
              >
                {name[0]}
              </button>
            ))}
          </div>
        </div>
      )}
      {(freq === "monthly" || freq === "yearly") && (
        <div className="field" role="group" aria-label="On">
          <span className="field-label">On</span>
          <div className="form-amount">
            {freq === "yearly" && (
              <select className="input" aria-label="Month" {...text("month")}>
                {MONTH_NAMES.map((name, index) => (
                  <option key={name} value={index + 1}>
                    {name}
                  </option>
                ))}
              </select>
            )}
            day
            <input
              className="input"
              type="number"
              min={1}
              max={31}
              aria-label="Day of the month"
              {...text("monthDay")}
            />
          </div>
        </div>
      )}
      <div className="field">
        <span className="field-label">Ends</span>
        <Segments
          label="Ends"
          value={ends}
          options={ENDS}
          onChange={(next) => set({ ends: next })}
        />
        {ends === "on" && (
          <input
            className="input"
            type="date"
            aria-label="Last day"
            min={isDateOnly(state.dueDay) ? state.dueDay : localDateKey()}
            max={LAST_DATE}
            {...text("until")}
          />
        )}
        {ends === "after" && (
          <div className="form-amount">
            <input className="input" type="number" min={1} aria-label="Times" {...text("count")} />
            times
          </div>
        )}
      </div>
    </>
  );
}

interface TagChoicesProps {
  known: readonly string[];
  chosen: readonly string[];
  /**
   * Gets the whole new list, not just the tag that was clicked.
   */
  onChosen: (tags: string[]) => void;
  /** The new tag that is being typed. */
  text: string;
  onText: (text: string) => void;
}

function TagChoices({ known, chosen, onChosen, text, onText }: TagChoicesProps) {
  // The tags from when the form was opened are among `known`, so one that is switched off keeps
  // its button. A newly typed tag is only in `chosen` and disappears when it is switched off.
  const all = [...new Set([...known, ...chosen])].sort();
  // Runs on Enter and on leaving the field. " Home " becomes "home"; blanks or a tag that is
  // already chosen only empty the field. After Enter there is no text left, so leaving the field
  // later adds nothing.
  const add = () => {
    const tag = text.trim().toLowerCase();
    // These are two changes, so that undo can remove the tag without bringing back the text.
    if (text) onText("");
    if (tag && !chosen.includes(tag)) onChosen([...chosen, tag]);
  };
  return (
    <div className="field" role="group" aria-label="Tags">
      <span className="field-label">Tags</span>
      <div className="tag-choices">
        {all.map((tag) => (
          <button
            key={tag}
            type="button"
            className="ellipsis tag-pill"
            aria-pressed={chosen.includes(tag)}
            style={{ color: tagColor(tag) }}
            onClick={() =>
              onChosen(
                chosen.includes(tag) ? chosen.filter((other) => other !== tag) : [...chosen, tag],
              )
            }
          >
            {tag}
          </button>
        ))}
        <input
          className="input"
          aria-label="New tag"
          placeholder="+ add"
          value={text}
          onChange={(event) => onText(event.target.value)}
          onBlur={add}
          onKeyDown={(event) => {
            if (event.key !== "Enter") return;
            // This key is for the tag field and must not submit the form.
            event.preventDefault();
            add();
          }}
        />
      </div>
    </div>
  );
}
