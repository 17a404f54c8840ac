/*
 * Passes HTML through sanitizeHtml, which parses it, removes what a note may not contain, limits
 * its tables and writes it out again. The cases compare the exact result, so a change in the order
 * of attributes also fails. The last tests check only that oversized tables lose their cells but
 * keep their words.
 */
import { expect, test } from "vitest";
import { sanitizeHtml } from "./sanitize.ts";

/**
 * Its grid is small: 8 + 4 = 12 columns in 2 rows are 24 places, and 3 cells allow 600. The inner
 * table is in a cell, so it stays a table.
 */
const JOINED = `<table><tbody><tr><th colspan="8" rowspan="0">a</th><td colspan="4"><table><tbody><tr><td>b</td></tr></tbody></table></td></tr><tr><td>c</td></tr></tbody></table>`;

/**
 * In the last case, 999 columns in 2 rows exceed the 600 places for 3 cells. Each width is then
 * limited to the 2 cells of the longest row, which also writes colspan="1" to the other cells.
 */
const cases = [
  { name: "scripts go with their text", html: "a<script>alert(1)</script>b", clean: "ab" },
  { name: "handlers go", html: `<p onclick="x()" title="t">a</p>`, clean: `<p title="t">a</p>` },
  {
    name: "addresses that run script go",
    html: `<a href="java&#10;script:x()">a</a><img src="javascript:x()">`,
    clean: "<a>a</a><img>",
  },
  {
    name: "forms, frames and styles go",
    html: `<form action="/x"><button>Send</button></form><iframe src="/"></iframe><p style="position:fixed">a</p><style>*{}</style>`,
    clean: "Send<p>a</p>",
  },
  {
    name: "a field can only be a ticked or empty box",
    html: `<input type="password" name="p">`,
    clean: `<input name="user-content-p" disabled type="checkbox">`,
  },
  {
    name: "script inside a drawing goes, and its gradient is still found",
    html: `<svg viewBox="0 0 1 1" onload="x()"><script>x()</script><linearGradient id="g"/><path d="M0 0" stroke-width="2" fill="url(#g)"/><foreignObject><b>x</b></foreignObject></svg>`,
    clean: `<svg viewBox="0 0 1 1"><linearGradient id="user-content-g"></linearGradient><path d="M0 0" stroke-width="2" fill="url(#user-content-g)"></path><b>x</b></svg>`,
  },
  {
    name: "a picture inside the note stays",
    html: `<img src="data:image/gif;base64,R0lG" alt="a">`,
    clean: `<img src="data:image/gif;base64,R0lG" alt="a">`,
  },
  {
    name: "words in the address of a link aren't sent there",
    html: `<a href="//x.org/?\n\nI am\n\n">a</a><a href="//x.org/?我">b</a>`,
    clean: `<a>a</a><a>b</a>`,
  },
  { name: "joined cells stay joined", html: JOINED, clean: JOINED },
  {
    name: "a cell across the whole table is as wide as the table",
    html: "<table><tr><td colspan=999>a<tr><td>b<td>c</table>",
    clean: `<table><tbody><tr><td colspan="2">a</td></tr><tr><td colspan="1">b</td><td colspan="1">c</td></tr></tbody></table>`,
  },
];

for (const { name, html, clean } of cases) {
  test(name, () => expect(sanitizeHtml(html)).toBe(clean));
}

// Narrower cells don't help here. In the first grid, 300 cells of width 1 still reach down through
// all rows, so 300 columns in 300 rows make 90,000 places, and 300 cells allow 60,000.
test.each([
  ["joined cells", "", "<tr><td colspan=1000 rowspan=1000>x</td></tr>"],
  ["other spellings", "", `<TR><TH COLSPAN='&#49;000px' RowSpan=" 0">x`],
  ["one long row above short ones", "<td></td>".repeat(1000), "<tr><td>x"],
  ["rows within a tag that goes", "<td><math>", "<tr><td colspan=1000 rowspan=0>x</td></tr>"],
])("a huge grid of %s is drawn as its words", (_name, start, row) => {
  const clean = sanitizeHtml(`<table>${start}${row.repeat(300)}</table>`);
  expect(clean).not.toMatch(/>x<\/t[dh]>/);
  // All 300 words are still there, now in plain blocks.
  expect(clean.match(/>x</g)).toHaveLength(300);
});
