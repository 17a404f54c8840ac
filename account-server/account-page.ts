// The page where accounts of this server are deleted: the application has no button for it.

import { deleteAccount, keepAccount, type AccountRow } from "./accounts.ts";
import { normalAddress } from "./identity.ts";
import { escapeHtml } from "../main/lib/card-page.ts";
import { OneTime, showPage, type Page } from "./pages.ts";
import type { ServerContext } from "./routes.ts";

const PATH = "/account";
const TITLE = "Accounts on this server";

/**
 * GET shows a form for each account, and POST carries out what one of them sends. Both writes to
 * the store run inside `commit`, and the list is built after them, so the answer already shows the
 * new state.
 */
export function accountPages(
  server: ServerContext,
  hasOutsideProvider: boolean,
  commit: <T>(work: () => T) => T,
): Page[] {
  const { store } = server;
  // Ties the token in each form to one account. The form sends no account id, so POST acts only on
  // an account that this page has offered.
  const forms = new OneTime<{ account: string }>(server.now);

  // Issues new tokens on each call, so that a mistyped address can be corrected in the very page
  // that reports it.
  const list = (note = "") => {
    const accounts = store.all<AccountRow>`SELECT * FROM accounts ORDER BY created_at`;
    const when =
      server.deletionDays > 0
        ? `This happens in ${server.deletionDays} days; until then it can be called off here.`
        : "This happens at once and can't be undone.";
    const entries = accounts.map((account) =>
      entry(account, when, forms.issue({ account: account.id })),
    );
    return `${note}${entries.join("") || "<p>Nobody has signed in here yet.</p>"}`;
  };

  return [
    {
      method: "GET",
      path: PATH,
      answer({ response }) {
        if (hasOutsideProvider) {
          const note =
            "<p>People sign in here with an outside service, so this page offers nothing.</p>";
          return showPage(response, 200, TITLE, note);
        }
        showPage(response, 200, TITLE, list());
      },
    },
    {
      method: "POST",
      path: PATH,
      answer({ response, form }) {
        const account = hasOutsideProvider ? undefined : forms.take(form.get("page"))?.account;
        // The row is read again because the account may have gone since the page was shown. That
        // case, an unknown token and a server with an outside provider all end in the same 400.
        const row = account && store.one<AccountRow>`SELECT * FROM accounts WHERE id = ${account}`;
        if (!row) {
          const note = '<p>This page has expired. <a href="/account">Open it again</a></p>';
          return showPage(response, 400, TITLE, note);
        }
        // This comes before the address check, because the form with the keep button has no
        // `confirm` field.
        if (form.has("keep")) {
          commit(() => keepAccount(server, row.id));
          return showPage(response, 200, TITLE, list("<p>The account stays.</p>"));
        }
        if (normalAddress(form.get("confirm") ?? "") !== row.email) {
          const note = `<p role="alert">Nothing was deleted: the address does not match.</p>`;
          return showPage(response, 400, TITLE, list(note));
        }
        // Without a date, `deletionDays` is 0 or less and the account has been erased already.
        const date = commit(() => deleteAccount(server, row.id));
        const note = date ? "<p>The deletion is booked.</p>" : "<p>The account is gone.</p>";
        showPage(response, 200, TITLE, list(note));
      },
    },
  ];
}

function entry({ id, email, deletion_at }: AccountRow, when: string, pageToken: string): string {
  const page = `<input type="hidden" name="page" value="${pageToken}">`;
  const name = escapeHtml(email ?? id);
  // A booked account gets the keep button in place of the delete form.
  if (deletion_at) {
    const day = deletion_at.slice(0, 10);
    return `<section><form method="post">${page}<p>${name} will be deleted on ${day}.</p>
<button class="main" name="keep" value="1">Keep account</button></form></section>`;
  }
  return `<section><form method="post">${page}
<label for="confirm-${id}">To delete ${name} and everything it keeps here, type its address</label>
<input id="confirm-${id}" name="confirm" required autocomplete="off">
<p>${when}</p>
<button>Delete account</button></form></section>`;
}
