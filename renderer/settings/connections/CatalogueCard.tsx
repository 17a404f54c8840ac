/*
 * Draws one entry of the catalogue as a card and decides what its button does. `nextStep` derives
 * the label and the action from the entry on each render, and requests that change connections go
 * through the page's shared `run`, so one started elsewhere on the page disables this button too.
 * The page decides whether the key field is open, while the typed key and the open question about
 * running a program are kept in the card.
 */
import { useState } from "react";
import type { McpCatalogEntry, PendingCalendar } from "../../../shared/connections.ts";
import { useHostAnswer } from "../../lib/use-host-answer.ts";
import { Button } from "../../parts/Button.tsx";
import { ConfirmDialog } from "../../parts/ConfirmDialog.tsx";
import { TextField } from "../../parts/Field.tsx";
import type { ConnectionsState } from "./use-connections.ts";

const LOGO_SERVICE = "https://www.google.com/s2/favicons";
/**
 * Looked up by the `key` of an entry. An entry that isn't listed causes no picture request and
 * shows a letter instead.
 */
const LOGO_DOMAINS: Readonly<Record<string, string>> = {
  "google-calendar": "calendar.google.com",
  "apple-calendar": "apple.com",
};

interface CatalogueCardProps {
  entry: McpCatalogEntry;
  /** Set if the same calendar is connected on another device of the account. */
  elsewhere: PendingCalendar | undefined;
  state: ConnectionsState;
  isKeyOpen: boolean;
  onKeyOpen: (open: boolean) => void;
  onSetUp: () => void;
}

export function CatalogueCard(props: CatalogueCardProps) {
  const { entry, elsewhere, isKeyOpen, onKeyOpen } = props;
  const { isBusy, run } = props.state;
  const { key, label, description, homepage, template } = entry;
  // Closing the key field with Cancel doesn't clear this, so `add` sends it only while the field
  // is open.
  const [secret, setSecret] = useState("");
  const [isAsking, setAsking] = useState(false);
  // Null for a remote server and for an entry without a template. Only a local command needs the
  // question before it is added.
  const command = template?.transport.type === "stdio" ? template.transport : null;

  const add = async () => {
    if (!template) return;
    const config = template;
    // After a failure, what was typed stays for another attempt.
    if (!(await run(() => assistant.mcpAdd({ config, ...(isKeyOpen && { secret }) })))) return;
    // Reached only after success: the key is dropped from the card and its field closes.
    setSecret("");
    onKeyOpen(false);
  };
  // The order of the checks matters. An entry with `oauthFlow` can have a template too, and must
  // start its own sign-in instead of being added. An entry that needs a key and runs a command
  // takes three steps: the first press opens the key field, the second asks about the command, and
  // confirming calls `add`.
  const nextStep = (): { label: string; run: () => void } => {
    if (entry.oauthFlow) {
      return { label: "Connect", run: () => void run(() => assistant.mcpOAuthConnect(key)) };
    }
    // Without a template there is nothing to send, so the page opens the custom form with the
    // entry's key and label filled in.
    if (!template) return { label: "Set up manually", run: props.onSetUp };
    if (template.auth?.kind === "oauth") {
      return { label: isBusy ? "Working…" : "Connect", run: () => void add() };
    }
    if (entry.needsApiKey && !isKeyOpen) return { label: "Add", run: () => onKeyOpen(true) };
    return {
      label: isBusy ? "Working…" : "Add",
      // Adding this connection runs a program on this computer, so the user is shown which one.
      run: () => (command ? setAsking(true) : void add()),
    };
  };
  const action = nextStep();

  return (
    <article className="card catalogue-card">
      <header>
        <AppLogo entry={entry} />
        <h3>{label}</h3>
      </header>
      <p>
        {elsewhere ? (
          <>
            Connected on your other devices as <b>{elsewhere.label}</b>. Each device signs in
            separately — until this one does, its events here are read-only.
          </>
        ) : (
          description
        )}
      </p>
      {homepage && (
        <a href={homepage} target="_blank" rel="noreferrer">
          {homepage.replace(/^https?:\/\//, "")}
        </a>
      )}
      {isKeyOpen && (
        <TextField
          type="password"
          label="API key"
          autoFocus
          autoComplete="off"
          value={secret}
          onChange={(event) => setSecret(event.target.value)}
        />
      )}
      <footer className="buttons">
        <Button disabled={isBusy || (isKeyOpen && !secret.trim())} onClick={action.run}>
          {action.label}
        </Button>
        {isKeyOpen && (
          <Button look="quiet" onClick={() => onKeyOpen(false)}>
            Cancel
          </Button>
        )}
      </footer>
      {isAsking && command && (
        <ConfirmDialog
          title={`Run a program for ${label}?`}
          text={`This connection starts a command on this computer, now and whenever the workspace opens: ${[command.command, ...(command.args ?? [])].join(" ")}`}
          action="Run it"
          onConfirm={() => void add()}
          onClose={() => setAsking(false)}
        />
      )}
    </article>
  );
}

/** The logo of the service, or its first letter. */
function AppLogo({ entry }: { entry: McpCatalogEntry }) {
  const domain = LOGO_DOMAINS[entry.key];
  // Without a domain the answer is null and nothing is fetched. The letter below stands in for
  // that case and for a picture that hasn't arrived yet.
  const { answer } = useHostAnswer(async () => {
    const query = new URLSearchParams({ domain: domain ?? "", sz: "64" });
    return domain ? assistant.notesWebPicture(`${LOGO_SERVICE}?${query.toString()}`) : null;
  }, []);
  if (!answer) {
    return (
      <span className="app-logo" aria-hidden="true">
        {entry.label.trim().charAt(0).toUpperCase() || "?"}
      </span>
    );
  }
  return <img className="app-logo" src={answer} alt="" />;
}
