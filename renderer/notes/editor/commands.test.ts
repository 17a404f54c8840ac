/*
 * Runs the editor's actions, keys and input rules against ProseMirror states without mounting a
 * real editor view. The tests write a note as markdown with a mark for the cursor, turn it into a
 * state, send a command or typed letters through it, and write the result as markdown with the
 * mark put back. Before and after can therefore be compared as plain strings. One broad test
 * instead goes through many cursor places in three notes and asks only whether letters were lost.
 * The states share nothing, so the tests can run in any order.
 */
import type { Node } from "prosemirror-model";
import {
  AllSelection,
  EditorState,
  NodeSelection,
  TextSelection,
  type Command,
} from "prosemirror-state";
import type { EditorView } from "prosemirror-view";
import { deleteColumn, deleteRow } from "prosemirror-tables";
import { describe, expect, test } from "vitest";
import type { FormatAction } from "../source-actions.ts";
import { ACTIONS, applyPmAction } from "./commands.ts";
import { mdToDoc } from "./from-markdown.ts";
import { typeAfterFormula, zuravuInputRules } from "./input-rules.ts";
import { buildKeymap } from "./key-map.ts";
import { docToMarkdown } from "./to-markdown.ts";
import { stayingInTable } from "./views/table-menu.ts";

/**
 * Notes in these tests can't use this character for anything else, since the first two found are
 * taken out as selection ends.
 */
const CARET = "¦";

/** The editor's state for a markdown text. "¦" marks the cursor, or both ends of the selection. */
function stateOf(markdown: string): EditorState {
  const state = EditorState.create({ doc: mdToDoc(markdown), plugins: [zuravuInputRules] });
  const { tr } = state;
  // The first mark must be deleted before the second is looked for, so that both positions fit the
  // final text. In "a ¦word¦" the first is at 3. Without it, the second is at 7, and 3 to 7 is
  // exactly "word". With one mark, both ends are the same. With none, the cursor is at 1.
  const from = takeMark(tr.doc, (pos) => tr.delete(pos, pos + 1)) ?? 1;
  const to = takeMark(tr.doc, (pos) => tr.delete(pos, pos + 1)) ?? from;
  return state.apply(tr.setSelection(TextSelection.create(tr.doc, from, to)));
}

/**
 * Only text nodes have `text`, so a mark inside a formula or an address is not found. The position
 * before a text node plus the index in its text is the position in the note. Removal waits until
 * the walk is over, because it changes the document.
 */
function takeMark(doc: Node, remove: (pos: number) => void): number | undefined {
  let found: number | undefined;
  doc.descendants((node, pos) => {
    const at = node.text?.indexOf(CARET) ?? -1;
    if (found === undefined && at >= 0) found = pos + at;
  });
  if (found !== undefined) remove(found);
  return found;
}

/**
 * Only the start of a selection is shown, so a result has one mark even if a range is selected.
 * The mark is written like a letter, which is why it also widens a table column: "¦c" needs two
 * dashes. The state itself stays unchanged.
 */
function markdownWithCaret(state: EditorState): string {
  return docToMarkdown(state.tr.insertText(CARET, state.selection.from).doc).trimEnd();
}

/**
 * If the command does not dispatch, the same state comes back, so a refused command looks like one
 * without effect.
 */
function run(state: EditorState, command: Command): EditorState {
  let next = state;
  command(state, (tr) => (next = state.apply(tr)));
  return next;
}

function type(state: EditorState, text: string): EditorState {
  // The rules and `typeAfterFormula` get only these three members. If one of them comes to need
  // more of the view, it has to be added here.
  const view = {
    state,
    composing: false,
    dispatch: (tr: EditorState["tr"]) => (view.state = view.state.apply(tr)),
  };
  // Rules look at the text before the cursor after each letter, so the text can't be inserted at
  // once. The state and selection are read anew each time, because a rule may have replaced the
  // block. A letter is inserted here only if neither handler took it.
  for (const letter of text) {
    const { from, to } = view.state.selection;
    const insert = () => view.state.tr.insertText(letter);
    if (typeAfterFormula(view as unknown as EditorView, letter)) continue;
    const handled = zuravuInputRules.props.handleTextInput!.call(
      zuravuInputRules,
      view as unknown as EditorView,
      from,
      to,
      letter,
      insert,
    );
    if (!handled) view.dispatch(insert());
  }
  return view.state;
}

test("no action, key or rule loses a letter, wherever it is used", () => {
  // Within a note, each Greek letter occurs once, so a missing letter shows which part was lost.
  // Typed rules and the names in the JSON have no Greek letters that could hide a loss.
  const notes = [
    "α [β **γ**](https://δ.org/x) [[ε|ζ]] $η$\nθ ![ι](κ.png)\n\n```\nλ\n\nμ\n```\n\nν [[ξ]]\nο",
    "- α [[β]]\n  γ\n  - δ $ε$\n\n    ζ\n- [ ] η\n\nθ [ι](/κ)\n\n$$\nλ\n$$\n\nμ <kbd>ν</kbd>",
    "> [!tip] α $β$\n> γ [[δ]]\n\n| ε [[ζ]] | η |\n| - | - |\n| θ<br>ι | $κ$ |\n\n# λ[^1]\n\n[^1]: μ",
  ];
  // Actions and keys are read from the code under test, so new ones are covered without a change
  // here. The typed rules below are a list kept by hand.
  const actions = (Object.keys(ACTIONS) as FormatAction[]).map((action): [string, Command] => [
    action,
    (state, dispatch) => applyPmAction(state, dispatch, action),
  ]);
  const keys = Object.entries(buildKeymap({ onSave: () => {} }));
  const rules = ["# ", "```sh ", "---", "[ ] ", "- ", "1. ", "> ", ">[!tip] ", "$$ ", "[[n]]"];
  const lettersIn = (text: string): string[] => text.match(/\p{sc=Greek}/gu) ?? [];

  for (const note of notes) {
    const doc = mdToDoc(note);
    const places = Array.from({ length: doc.content.size }, (_, place) => place).filter(
      (place) => doc.resolve(place).parent.inlineContent,
    );
    // Besides the bare cursor, each place gets a range to a distant one. With 20 places, number 5
    // reaches to 35 % 20 = 15, and number 18 back to 126 % 20 = 6, so some ranges run backwards
    // and many cross blocks.
    const selections = places.flatMap((place, index) => [
      TextSelection.create(doc, place),
      TextSelection.create(doc, place, places[(index * 7) % places.length]),
    ]);
    for (const selection of selections) {
      const state = EditorState.create({ doc, selection, plugins: [zuravuInputRules] });
      const after = actions.map(([name, command]) => [name, run(state, command)] as const);
      // Keys and typing may rightly remove what is selected, so they are tried only with a bare
      // cursor.
      if (selection.empty) {
        after.push(...keys.map(([name, command]) => [name, run(state, command)] as const));
        after.push(...rules.map((typed) => [typed, type(state, typed)] as const));
      }
      for (const [name, { doc }] of after) {
        // If the cursor is in a link, these remove the link.
        const isUnlinked = name === "link" || name === "Mod-k";
        // Cutting the address turns "[ι](/κ)" into "[ι", so κ may go, but ι must stay.
        const expected = isUnlinked ? note.replace(/\]\([^)]*\)/g, "") : note;
        const where = `${name} at ${selection.from}-${selection.to} of ${note}`;
        // The JSON includes attributes, so a letter may move between text and an address or
        // formula without counting as lost.
        const left = lettersIn(JSON.stringify(doc));
        const lost = lettersIn(expected).filter((letter) => !left.includes(letter));
        expect(lost, where).toEqual([]);
      }
    }
  }
});

describe("toolbar actions", () => {
  // Two marks select a range, and the result shows only its start. A wikilink is made of words
  // within one line. Across two paragraphs, the selected text stays and a new link is added at the
  // end.
  const cases: [action: FormatAction, before: string, after: string][] = [
    ["bold", "a ¦word¦", "a ¦**word**"],
    ["bold", "**¦word¦**", "¦word"],
    ["code", "**¦word¦**", "`¦word`"],
    ["h2", "# ¦a", "## ¦a"],
    ["h2", "## ¦a", "¦a"],
    ["task", "¦a", "- [ ] ¦a"],
    ["task", "- [x] ¦a\n- b", "- ¦a\n- b"],
    ["task", "- ¦a", "- [ ] ¦a"],
    ["quote", "¦a", "> ¦a"],
    ["callout", "a\n\n¦b\n\nc¦\n\nd", "a\n\n> [!note] ¦Note\n>\n> b\n>\n> c\n\nd"],
    ["callout", "- ¦a\n- b", "> [!note] ¦Note\n>\n> - a\n> - b"],
    ["link", "¦word¦", "¦[word](url)"],
    ["link", "[¦word¦](/x)", "¦word"],
    ["wikilink", "a ¦b ¦c", "a [[b]]¦ c"],
    ["wikilink", "a¦", "a[[Note title]]¦"],
    ["wikilink", "a ¦b\n\nc¦", "a b\n\nc[[Note title]]¦"],
    ["mathInline", "a ¦b¦", "a $b$¦"],
    ["codeblock", "¦a\nb\nc¦", "```\n¦a\nb\nc\n```"],
    [
      "codeblock",
      "¦See [[Plan]], $x^2$, ![pic](a.png), [a **b**](/x) and 2 * 3 * 4_5¦",
      "```\n¦See [[Plan]], $x^2$, ![pic](a.png), [a b](/x) and 2 * 3 * 4_5\n```",
    ],
  ];
  test.each(cases)("%s on %j", (action, before, after) => {
    const state = run(stateOf(before), (now, dispatch) => applyPmAction(now, dispatch, action));
    expect(markdownWithCaret(state)).toBe(after);
  });

  test("a new table has the cursor in its first cell", () => {
    // The table above has one column, so a cursor that went there instead of into the new table
    // would not match.
    const state = run(stateOf("| a |\n| - |\n\ntext¦"), (now, dispatch) =>
      applyPmAction(now, dispatch, "table"),
    );
    expect(markdownWithCaret(state)).toContain(
      "| ¦ |   |   |\n| - | - | - |\n|   |   |   |\n|   |",
    );
  });
});

describe("keys", () => {
  // In the dates, the new item gets number 5 although a 5 follows, because later numbers are kept.
  // Deleting a whole list leaves one empty item, but if text after it was selected too, a plain
  // line stays.
  const cases: [name: string, key: string, before: string, after: string][] = [
    ["what follows a done task is still to do", "Enter", "- [x] a¦", "- [x] a\n- [ ] ¦"],
    ["a new day changes no other", "Enter", "4. Mai a¦\n5. Mai b", "4. Mai a\n5. ¦\n5. Mai b"],
    ["an empty last item leaves the list", "Enter", "- a\n- ¦", "- a\n\n¦"],
    ["an empty only item goes with its list", "Backspace", "- ¦", "¦"],
    ["text after a list goes onto its last item", "Backspace", "- a\n- b\n\n# ¦c", "- a\n- b¦c"],
    ["a callout is left", "Mod-Enter", "> [!tip]\n> a¦\n\nb", "> [!tip]\n>\n> a\n\n¦\n\nb"],
    ["an item goes under the one before it", "Tab", "- a\n- ¦b", "- a\n  - ¦b"],
    ["a line ends within its paragraph", "Shift-Enter", "a¦b", "a\n¦b"],
    [
      "a callout's text does not run into its title",
      "Backspace",
      "> [!tip] a\n> ¦b",
      "> [!tip] a¦\n>\n> b",
    ],
    [
      "a title does not take the place of the text above",
      "Backspace",
      "a\n\n> [!tip] ¦b",
      "a¦\n\n> [!tip] b",
    ],
    ["a title leads to its empty text", "Enter", "> [!tip] a¦", "> [!tip] a\n>\n> ¦"],
    ["a cell keeps its paragraph", "Enter", "| a¦ |\n| - |", "| a<br>¦ |\n| ------ |"],
    [
      "text below code joins it",
      "Backspace",
      "```\na\n```\n\n¦b [[c]]\nd",
      "```\na¦b [[c]]\nd\n```",
    ],
    ["text below code comes up", "Delete", "```\na¦\n```\n\nb [[c]]\nd", "```\na¦b [[c]]\nd\n```"],
    ["code joins the text above", "Backspace", "a\n\n```\n¦b\nc\n```", "a¦b\nc"],
    ["code keeps its lines", "Enter", "```\na¦b\n```", "```\na\n¦b\n```"],
    ["no line begins with a blank", "Enter", "a¦ b [[c]]", "a\n\n¦b [[c]]"],
    [
      "words go from a callout and a quote",
      "Delete",
      "> [!tip] a¦b\n\n---\n\n> c¦d\n>\n> e",
      "> [!tip] a¦\n\n> d\n>\n> e",
    ],
    ["a tab between words is a space", "Tab", "Mon¦9:00", "Mon ¦9:00"],
    ["a deleted list leaves its place", "Backspace", "a\n\n- ¦b\n- c¦\n\n# d", "a\n\n- ¦\n\n# d"],
    ["with more it leaves a line", "Delete", "a\n\n- ¦b\n- c\n\nd¦\n\n# e", "a\n\n¦\n\n# e"],
  ];
  const keys = buildKeymap({ onSave: () => {} });
  test("no key fails while the whole note is selected", () => {
    const state = stateOf("- [ ] a\n\n| b |\n| - |");
    // Here the selection's ends are directly in the document and not in a line. A key that asks
    // for the surrounding block without checking the depth would throw.
    const all = state.apply(state.tr.setSelection(new AllSelection(state.doc)));
    for (const key of Object.keys(keys)) expect(() => run(all, keys[key]!), key).not.toThrow();
  });
  test("the tab key never leaves the text", () => {
    // Without a dispatch function, the command only reports whether it would act. A false would
    // leave the key to the browser, which moves the focus away.
    const isTaken = (text: string) => keys["Tab"]!(stateOf(text), undefined);
    expect(["- a¦", "- a\n  - b¦", "| a¦ |\n| - |", "a¦"].every(isTaken)).toBe(true);
  });
  test.each(cases)("%s", (_name, key, before, after) => {
    expect(markdownWithCaret(run(stateOf(before), keys[key]!))).toBe(after);
  });
});

describe("typed markdown", () => {
  // Rules act as soon as they match, so the order of letters matters. "> " makes a quote at the
  // blank, and a callout typed after it lands inside, while ">[!Tip] " becomes a callout itself. A
  // "5." after item 2 begins a list of its own, written "5)" to keep the two apart in markdown.
  const cases: [typed: string, into: string, after: string][] = [
    ["## a", "¦", "## a¦"],
    ["- [ ] a", "¦", "- [ ] a¦"],
    ["[x] a", "- ¦", "- [x] a¦"],
    ["[ ] a", "¦", "[ ] a¦"],
    ["3. c", "1. a\n2. b\n\n¦", "1. a\n2. b\n3. c¦"],
    ["5. c", "1. a\n2. b\n\n¦", "1. a\n2. b\n\n5) c¦"],
    ["20. Mai b", "13. Mai a\n14. ¦", "13. Mai a\n20. Mai b¦"],
    ["> [!tip] a", "¦", "> > [!tip] a¦"],
    [">[!Tip] a", "¦", "> [!tip] a¦"],
    [">[!nothing] a", "¦", "\\>\\[!nothing] a¦"],
    ["$$ ", "¦b", "$$\nb\n$$"],
    ["```sh ", "¦a [[b]]\nc", "```sh\n¦a [[b]]\nc\n```"],
    ["**a** *b* ~~c~~ `d` e", "¦", "**a** *b* ~~c~~ `d` e¦"],
    ["[[ A | b ]] $x$ ", "¦", "[[ A | b ]] $x$ ¦"],
    ["3 * 4 * 5 ~~ 6 ~~", "¦", "3 * 4 * 5 \\~\\~ 6 \\~\\~¦"],
    ["$5 and $10 or $5-$10", "¦", "$5 and $10 or $5-$10¦"],
    ["[a *b*](https://x.org/c) d", "¦", "[a *b*](https://x.org/c) d¦"],
    ["https://x.org/*a*?b=[[c]]&d=$e$ *f*", "¦", "<https://x.org/*a*?b=[[c]]&d=$e$> *f*¦"],
    ["---a", "¦", "---\n\na¦"],
    ["**a** ", "```\n¦\n```", "```\n**a** ¦\n```"],
  ];
  test.each(cases)("%j into %j", (typed, into, after) => {
    const state = type(stateOf(into), typed);
    // After "$$ " the selection is not in text, so there is no place for the mark and the expected
    // markdown has none.
    const isText = state.selection instanceof TextSelection;
    const markdown = isText ? markdownWithCaret(state) : docToMarkdown(state.doc).trimEnd();
    expect(markdown).toBe(after);
  });
});

test("behind a link that an arrow key has selected goes what is written there", () => {
  const { doc } = stateOf("a [[b]]$c$");
  for (const key of ["Enter", "Shift-Enter"]) {
    // Position 3 is just before the link: the paragraph opens at 0, and "a " fills 1 to 3.
    const state = EditorState.create({ doc, selection: NodeSelection.create(doc, 3) });
    const { doc: after } = run(state, buildKeymap({ onSave: () => {} })[key]!);
    // Enter leaves an empty line in the markdown and Shift-Enter doesn't, so one replacement lets
    // both share an expected text.
    expect(docToMarkdown(after).replace("\n\n", "\n")).toBe("a [[b]]\n$c$\n");
  }
});

// The cursor is in the last cell, which both commands delete. The paragraph below gives it a wrong
// place to go, but it must land in a remaining cell: c in the same row, or b in the same column.
test("the caret stays in the table whose last column or row is deleted", () => {
  const table = "| a | b |\n| - | - |\n| c | d¦ |\n\nbelow\n";
  const cases = [
    { command: deleteColumn, after: "| a  |\n| -- |\n| ¦c |\n\nbelow" },
    { command: deleteRow, after: "| a | ¦b |\n| - | -- |\n\nbelow" },
  ];
  for (const { command, after } of cases) {
    expect(markdownWithCaret(run(stateOf(table), stayingInTable(command)))).toBe(after);
  }
});
