// A row of buttons above the table that contains the cursor.

import { Plugin, Selection, type Command, type PluginView } from "prosemirror-state";
import {
  addColumnAfter,
  addRowAfter,
  deleteColumn,
  deleteRow,
  deleteTable,
  isInTable,
  selectedRect,
  TableMap,
} from "prosemirror-tables";
import type { EditorView } from "prosemirror-view";
import { zoom } from "../../../lib/zoom.ts";
import { followedBy } from "../commands.ts";
import { element } from "./panel-view.ts";

/**
 * showMenu takes the first character of each label as its sign and the rest as its text, so a
 * label has to begin with a key of PLAIN_SIGNS.
 */
const BUTTONS: readonly { label: string; title: string; command: Command }[] = [
  { label: "＋ col", title: "Insert column after", command: addColumnAfter },
  { label: "－ col", title: "Delete column", command: stayingInTable(deleteColumn) },
  { label: "＋ row", title: "Insert row below", command: addRowAfter },
  { label: "－ row", title: "Delete row", command: stayingInTable(deleteRow) },
  { label: "✕ table", title: "Delete table", command: deleteTable },
];

const PLAIN_SIGNS: Record<string, string> = { "＋": "+", "－": "−", "✕": "✕" };

const ABOVE_TABLE_PX = 34;
const MIN_TOP_PX = 4;

export const tableMenu = new Plugin({ view: showMenu });

/** Keeps the cursor in the table when the last column or row is deleted. */
export function stayingInTable(command: Command): Command {
  return (state, dispatch) => {
    if (!isInTable(state)) return false;
    // Read before the command runs, because the deletion changes the selection. tableStart lies
    // just inside the table, so the table node itself is at tableStart - 1.
    const { left, top, tableStart } = selectedRect(state);
    const staying = followedBy(command, (tr) => {
      const table = tr.doc.nodeAt(tableStart - 1);
      if (table?.type.name !== "table") return;
      const map = TableMap.get(table);
      // If the last of three rows goes, top is 2 and the new height is 2, so the cursor moves to
      // row 1.
      const row = Math.min(top, map.height - 1);
      // The map lists the cells row by row: in a table three columns wide, row 1 and column 2 are
      // entry 5. Its values are offsets from tableStart.
      const cell = map.map[row * map.width + Math.min(left, map.width - 1)]!;
      tr.setSelection(Selection.near(tr.doc.resolve(tableStart + cell + 1)));
    });
    return staying(state, dispatch);
  };
}

function showMenu(view: EditorView): PluginView {
  const menu = element("div", "zuravu-pm-tablemenu");
  for (const { label, title, command } of BUTTONS) {
    const button = document.createElement("button");
    button.type = "button";
    const sign = element("span", "", label.charAt(0));
    sign.dataset["sign"] = PLAIN_SIGNS[sign.textContent];
    button.append(sign, label.slice(1));
    button.title = title;
    // Clicking a button must not change the selection in the editor.
    button.addEventListener("mousedown", (event) => event.preventDefault());
    button.addEventListener("click", () => {
      command(view.state, view.dispatch);
      view.focus();
    });
    menu.append(button);
  }
  const host = view.dom.parentElement!;
  host.append(menu);

  const update = () => {
    // When the cursor is outside a table, the menu is only hidden and stays in the page for the
    // next time.
    const table = isInTable(view.state) ? tableAtSelection(view) : null;
    menu.hidden = !table;
    if (!table) return;
    const hostBox = host.getBoundingClientRect();
    const tableBox = table.getBoundingClientRect();
    // The boxes are measured on the zoomed screen, but styles count unzoomed pixels from the start
    // of the scrolled content. With 200 px between the boxes, zoom 2 and scrollTop 50, top is 100
    // + 50 - 34 = 116.
    const top = (tableBox.top - hostBox.top) / zoom() + host.scrollTop - ABOVE_TABLE_PX;
    menu.style.top = `${Math.max(MIN_TOP_PX, top)}px`;
    menu.style.left = `${(tableBox.left - hostBox.left) / zoom() + host.scrollLeft}px`;
  };
  update();
  return { update, destroy: () => menu.remove() };
}

function tableAtSelection(view: EditorView): Element | null {
  // The position can fall in a text node, which has no closest().
  const { node } = view.domAtPos(view.state.selection.from);
  const start = node instanceof Element ? node : node.parentElement;
  return start?.closest(".tableWrapper") ?? start?.closest("table") ?? null;
}
