// The components from which a plugin can build its screen.

import { useState, type KeyboardEvent, type ReactNode } from "react";
import { calendarMonth, DAY_NAMES, monthDayKey } from "../../shared/day-keys.ts";
import type { Document } from "../../shared/documents.ts";
import { localDateKey } from "../../shared/time.ts";
import type {
  UiCalendar,
  UiCards,
  UiChart,
  UiComponent,
  UiExpansion,
  UiList,
  UiStat,
  UiTable,
} from "../../shared/ui-views.ts";
import { ConfirmDialog } from "../parts/ConfirmDialog.tsx";
import { Button, IconButton } from "../parts/Button.tsx";
import { Markdown } from "../parts/Markdown.tsx";
import {
  checklistAddPatch,
  checklistItems,
  checklistTogglePatch,
  toggleIsOn,
  togglePatch,
  type UiChecklist,
} from "./view-edits.ts";
import {
  Block,
  deleteDoc,
  isEditable,
  NothingYet,
  patchDoc,
  Stepwise,
  type UiViewContext,
  useTick,
} from "./view-parts.tsx";
import { chartGroups, docsByDay, queryDocs, renderTemplate } from "./view-values.ts";

/**
 * `Component` is the variant that one view draws, so after the switch below each view is typed for
 * its own fields only.
 */
interface ComponentProps<Component> {
  component: Component;
  context: UiViewContext;
}

/**
 * Chooses the view by `kind`, which also narrows the type of `component` in each case. A kind that
 * isn't listed draws nothing, and the other blocks of the screen still appear.
 */
export function UiComponentView({ component, context }: ComponentProps<UiComponent>) {
  switch (component.kind) {
    case "list":
      return <ListView component={component} context={context} />;
    case "table":
      return <TableView component={component} context={context} />;
    case "cards":
      return <CardsView component={component} context={context} />;
    case "calendar":
      return <SchemaCalendarView component={component} context={context} />;
    case "chart":
      return <ChartView component={component} context={context} />;
    case "stat":
      return <StatView component={component} context={context} />;
    default:
      return null;
  }
}

/**
 * The caller supplies `nowMs` because it also renders the templates with it: filters and texts of
 * one pass then agree on the present moment.
 */
interface FoundDocsProps extends ComponentProps<UiList | UiTable | UiCards> {
  nowMs: number;
  children: (shown: readonly Document[]) => ReactNode;
}

/** Reads the documents for a component and shows the first of them at once. */
function FoundDocs({ component, context, nowMs, children }: FoundDocsProps) {
  return (
    <Block component={component} context={context}>
      {(all) => {
        // Filter, order and limit apply before the steps, so the button for more counts matches
        // only. With 450 matches, 200 are shown and the button reads "Show more (250)".
        const docs = queryDocs(all, component.source, nowMs);
        return docs.length ? <Stepwise docs={docs}>{children}</Stepwise> : <NothingYet />;
      }}
    </Block>
  );
}

function ListView({ component, context }: ComponentProps<UiList>) {
  const { itemTitle, itemSummary } = component;
  // A countdown or elapsed time in either template makes the whole list render every second,
  // otherwise every 30 seconds. Leaving out `itemTitle` is harmless here, as its default "{title}"
  // doesn't tick.
  const nowMs = useTick(itemTitle, itemSummary);
  // One id for the whole list, so at most one row is open. Because it is an id and not a position,
  // the same document stays open when the order changes.
  const [openId, setOpenId] = useState<string | null>(null);
  return (
    <FoundDocs component={component} context={context} nowMs={nowMs}>
      {(shown) => (
        <ul className="schema-list">
          {shown.map((doc) => (
            <ListRow
              key={doc.id}
              doc={doc}
              component={component}
              context={context}
              nowMs={nowMs}
              open={doc.id === openId}
              onOpen={() => setOpenId(doc.id === openId ? null : doc.id)}
            />
          ))}
        </ul>
      )}
    </FoundDocs>
  );
}

interface ListRowProps extends ComponentProps<UiList> {
  doc: Document;
  nowMs: number;
  open: boolean;
  onOpen: () => void;
}

/**
 * Draws one document and keeps no state of its own: `open` belongs to ListView, and the checkbox
 * shows what is stored. A click on it therefore only sends a patch. The patch is worked out from
 * the document that `patchDoc` hands over, not from the rendered `doc`, so two quick clicks switch
 * on and off again instead of writing the same value twice.
 */
function ListRow({ doc, component, context, nowMs, open, onOpen }: ListRowProps) {
  const { itemTitle, itemSummary, toggle, expansion, onPress } = component;
  // A list can mix several types. Rows of a type other than the form's get no Edit or Delete, and
  // neither does any row on a screen without a form.
  const editable = isEditable(context, doc);
  const isOn = toggle ? toggleIsOn(doc, toggle) : false;
  const summary = itemSummary ? renderTemplate(itemSummary, doc, nowMs) : "";
  const title = renderTemplate(itemTitle ?? "{title}", doc, nowMs);
  // "expand" works for each row, "edit" only for those the form can take. In all other cases the
  // title button is disabled, so its click handler needs no further check.
  const presses = onPress === "expand" || (onPress === "edit" && editable);
  // `|| undefined` leaves the attribute out. React would write a plain false as data-done="false",
  // which a selector for [data-done] still matches.
  return (
    <li
      className="schema-row"
      data-done={isOn || undefined}
      data-active={doc.id === context.editingId || undefined}
    >
      <div>
        {toggle && (
          <input
            type="checkbox"
            title="Toggle"
            aria-label={`Toggle ${title}`}
            checked={isOn}
            onChange={() =>
              patchDoc(context, doc.id, (now) => togglePatch(now, toggle, Date.now()))
            }
          />
        )}
        <div className="row-text schema-row-text">
          <button
            type="button"
            className="schema-title"
            disabled={!presses}
            aria-expanded={onPress === "expand" ? open : undefined}
            onClick={() => (onPress === "expand" ? onOpen() : context.onEdit?.(doc))}
          >
            {title}
          </button>
          {summary && <span className="schema-summary">{summary}</span>}
        </div>
        {editable && (
          <span className="schema-actions">
            <Button small look="quiet" onClick={() => context.onEdit?.(doc)}>
              Edit
            </Button>
            <Button small look="quiet" onClick={() => deleteDoc(context, doc.id)}>
              Delete
            </Button>
          </span>
        )}
      </div>
      {open && expansion && <Expansion doc={doc} expansion={expansion} context={context} />}
    </li>
  );
}

interface ExpansionProps<Kind> {
  doc: Document;
  expansion: Kind;
  context: UiViewContext;
}

/**
 * Shows the body as Markdown, with a placeholder if it is empty; an expansion of the other kind is
 * a checklist. It is mounted only while the row is open, so closing the row also drops an item
 * typed but not added.
 */
function Expansion({ doc, expansion, context }: ExpansionProps<UiExpansion>) {
  return (
    <div className="schema-expansion">
      {expansion.kind === "markdown-body" ? (
        <Markdown text={doc.body || "*no details*"} />
      ) : (
        <Checklist doc={doc} expansion={expansion} context={context} />
      )}
    </div>
  );
}

/**
 * Items have no id, so they are addressed by position. This works because `checklistItems` returns
 * one entry for each stored element, even an invalid one: index 2 here is index 2 in the stored
 * list that `checklistTogglePatch` changes.
 */
function Checklist({ doc, expansion, context }: ExpansionProps<UiChecklist>) {
  const [text, setText] = useState("");
  const add = (event: KeyboardEvent) => {
    const added = text.trim();
    // While an input method is composing, Enter confirms its suggestion and must not add the item.
    // Blank text is ignored too.
    if (event.key !== "Enter" || event.nativeEvent.isComposing || !added) return;
    // `added` was read before the field is emptied, so the change can run later and still has the
    // text.
    patchDoc(context, doc.id, (now) => checklistAddPatch(now, expansion, added));
    setText("");
  };
  return (
    <ul className="schema-checklist">
      {checklistItems(doc, expansion).map((item, index) => (
        <li key={index}>
          <label className="check" data-done={item.done || undefined}>
            <input
              type="checkbox"
              checked={item.done}
              onChange={() =>
                patchDoc(context, doc.id, (now) => checklistTogglePatch(now, expansion, index))
              }
            />
            <span>{item.text}</span>
          </label>
        </li>
      ))}
      {expansion.allowAdd && (
        <li>
          <input
            className="input"
            placeholder="Add item…"
            aria-label="Add item"
            value={text}
            onChange={(event) => setText(event.target.value)}
            onKeyDown={add}
          />
        </li>
      )}
    </ul>
  );
}

/**
 * `allowDelete` alone decides about the Delete column. `isEditable` plays no part here, unlike in
 * lists and cards, so rows can be deleted on a screen without a form and whatever their type.
 */
function TableView({ component, context }: ComponentProps<UiTable>) {
  const { columns, allowDelete } = component;
  // One ticking column is enough to render the whole table every second.
  const nowMs = useTick(...columns.map(({ value }) => value));
  // The document that waits for confirmation. The button in the row only sets it; `deleteDoc` runs
  // from the dialog. Holding the document rather than a flag gives the one dialog its title and
  // id.
  const [deleting, setDeleting] = useState<Document | null>(null);
  return (
    <FoundDocs component={component} context={context} nowMs={nowMs}>
      {(shown) => (
        <div className="schema-table">
          <table>
            <thead>
              <tr>
                {columns.map(({ header }, index) => (
                  <th key={index}>{header}</th>
                ))}
                {allowDelete && (
                  <th>
                    <span className="sr-only">Actions</span>
                  </th>
                )}
              </tr>
            </thead>
            <tbody>
              {shown.map((doc) => (
                <tr key={doc.id}>
                  {columns.map(({ header, value }, index) => (
                    <td key={index} data-header={header}>
                      {renderTemplate(value, doc, nowMs)}
                    </td>
                  ))}
                  {allowDelete && (
                    <td>
                      <Button
                        small
                        look="quiet"
                        aria-label={`Delete ${doc.title}`}
                        onClick={() => setDeleting(doc)}
                      >
                        Delete
                      </Button>
                    </td>
                  )}
                </tr>
              ))}
            </tbody>
          </table>
          {deleting && (
            <ConfirmDialog
              title={`Delete “${deleting.title}”?`}
              text="It stops now and can’t be brought back."
              action="Delete"
              onConfirm={() => deleteDoc(context, deleting.id)}
              onClose={() => setDeleting(null)}
            />
          )}
        </div>
      )}
    </FoundDocs>
  );
}

/**
 * Cards have no Edit button: the title is the way into the form, and only if `onPress` is "edit"
 * and the document is editable.
 */
function CardsView({ component, context }: ComponentProps<UiCards>) {
  const { cardTitle, cardSubtitle, cardBody, onPress } = component;
  const nowMs = useTick(cardTitle, cardSubtitle, cardBody);
  // A plain function called from `map`, not a component, so it can't use hooks and has to set the
  // key itself.
  const card = (doc: Document) => {
    const editable = isEditable(context, doc);
    const subtitle = cardSubtitle ? renderTemplate(cardSubtitle, doc, nowMs) : "";
    // A `cardBody` of exactly "$body" shows the document's own body as Markdown, or nothing if
    // that is empty. Any other value is a template, and its result is shown as plain text.
    return (
      <article
        key={doc.id}
        className="schema-card card"
        data-active={doc.id === context.editingId || undefined}
      >
        <header>
          <button
            type="button"
            className="schema-title"
            disabled={!(editable && onPress === "edit")}
            onClick={() => context.onEdit?.(doc)}
          >
            {renderTemplate(cardTitle ?? "{title}", doc, nowMs)}
          </button>
          {editable && (
            <span className="schema-actions">
              <Button small look="quiet" onClick={() => deleteDoc(context, doc.id)}>
                Delete
              </Button>
            </span>
          )}
        </header>
        {subtitle && <p className="schema-summary">{subtitle}</p>}
        {cardBody === "$body"
          ? doc.body && <Markdown text={doc.body} />
          : cardBody && <p>{renderTemplate(cardBody, doc, nowMs)}</p>}
      </article>
    );
  };
  return (
    <FoundDocs component={component} context={context} nowMs={nowMs}>
      {(shown) => <div className="schema-cards">{shown.map(card)}</div>}
    </FoundDocs>
  );
}

/**
 * Uses Block directly instead of FoundDocs, because a calendar without entries should still show
 * its grid, and entries held back behind a button for more would leave days incomplete. A `limit`
 * in the source still applies.
 */
function SchemaCalendarView({ component, context }: ComponentProps<UiCalendar>) {
  const { source, startField } = component;
  const nowMs = useTick();
  // Starts at the present month, counted from 0 as in Date. After that only the two arrows change
  // it; the passing of time doesn't.
  const [shown, setShown] = useState(() => {
    const today = new Date();
    return { year: today.getFullYear(), month: today.getMonth() };
  });
  const { year, month } = shown;
  const turn = (by: number) => {
    // Date carries a month outside 0 to 11 into the next or previous year: from December 2024,
    // month 11 + 1 gives January 2025. Using day 1 keeps the result in the intended month, as each
    // month has one.
    const first = new Date(year, month + by, 1);
    setShown({ year: first.getFullYear(), month: first.getMonth() });
  };
  const name = new Date(year, month, 1).toLocaleDateString(undefined, {
    month: "long",
    year: "numeric",
  });
  // Derived from the ticking time, so the mark for today moves on within about 30 seconds after
  // midnight while the screen stays open.
  const today = localDateKey(nowMs);
  // On a screen with a form, marks the entries of types that the form doesn't edit. Without a form
  // there is no such distinction, and nothing is marked.
  const isMirror = (doc: Document) => context.onEdit && doc.type !== context.formDocType;

  return (
    <Block component={component} context={context}>
      {(all) => {
        // Grouped once for the whole month, so each cell needs only a lookup. Documents whose
        // start can't be read appear on no day.
        const days = docsByDay(queryDocs(all, source, nowMs), startField);
        return (
          <div className="schema-calendar">
            <nav>
              <IconButton small label="Previous month" onClick={() => turn(-1)}>
                ←
              </IconButton>
              <b aria-live="polite">{name}</b>
              <IconButton small label="Next month" onClick={() => turn(1)}>
                →
              </IconButton>
            </nav>
            <table>
              <thead>
                <tr>
                  {DAY_NAMES.map((day) => (
                    <th key={day}>{day}</th>
                  ))}
                </tr>
              </thead>
              <tbody>
                {calendarMonth(year, month).weeks.map((week, row) => (
                  <tr key={row}>
                    {week.map((day, column) => {
                      // Cells that pad the first and last week have no day and so no key; they
                      // stay empty and can't match `today`. For the others, `monthDayKey` must
                      // give the same form of key as `localDateKey`, which made the keys of
                      // `days`.
                      const key = day ? monthDayKey(year, month, day) : undefined;
                      return (
                        <td key={column} aria-current={key === today ? "date" : undefined}>
                          {day && <span>{day}</span>}
                          {(key ? (days.get(key) ?? []) : []).map((doc) => (
                            <div
                              key={doc.id}
                              className="ellipsis schema-entry"
                              data-mirror={isMirror(doc) || undefined}
                              title={doc.title}
                            >
                              {doc.title}
                            </div>
                          ))}
                        </td>
                      );
                    })}
                  </tr>
                ))}
              </tbody>
            </table>
          </div>
        );
      }}
    </Block>
  );
}

function ChartView({ component, context }: ComponentProps<UiChart>) {
  const nowMs = useTick();
  return (
    <Block component={component} context={context}>
      {(all) => {
        // Gets all documents, because `chartGroups` applies the filters of the source itself.
        const groups = chartGroups(all, component, nowMs);
        // The longest bar is full width: counts of 2 and 4 give 50% and 100%. The 1 covers groups
        // that all count 0, where 0 / 0 would give a width of NaN%.
        const most = Math.max(1, ...groups.map(({ count }) => count));
        // Used twice: joined, such as "open: 3, done: 5", as the label of the whole image, and
        // singly as the tooltip of each bar.
        const descriptions = groups.map(({ label, count }) => `${label}: ${count}`);
        // Declared groups are present even with a count of 0, so this appears only if there are no
        // groups at all.
        if (!groups.length) return <NothingYet />;
        return (
          <div className="schema-chart" role="img" aria-label={descriptions.join(", ")}>
            {groups.map(({ label, count }, index) => (
              <div key={label} title={descriptions[index]}>
                <span className="ellipsis">{label}</span>
                <span className="bar schema-bar">
                  <span style={{ width: `${(count / most) * 100}%` }} />
                </span>
                <span>{count}</span>
              </div>
            ))}
          </div>
        );
      }}
    </Block>
  );
}

/**
 * The number is counted after the `limit` of the source, so a limit of 10 never shows more than
 * 10. No match is shown as 0, not as an empty block.
 */
function StatView({ component, context }: ComponentProps<UiStat>) {
  // Needed although no text ticks: a filter with "$now" can match other documents as time passes.
  const nowMs = useTick();
  return (
    <Block component={component} context={context}>
      {(all) => (
        <div className="schema-stat">
          <b>{queryDocs(all, component.source, nowMs).length}</b>
          <span>{component.label}</span>
        </div>
      )}
    </Block>
  );
}
