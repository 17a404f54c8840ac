import { expect, test } from "vitest";
import { sanitizeHtml } from "./sanitize.ts";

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
];

for (const { name, html, clean } of cases) {
  test(name, () => expect(sanitizeHtml(html)).toBe(clean));
}
