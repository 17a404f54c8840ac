/*
 * Lays out the page: the saved connections, the catalogue, and the form for a custom server.
 * `useConnections` supplies the lists, the error and `run`, and the same state goes to all three
 * parts, so they share one busy flag and one error banner. The page itself holds what has to pass
 * between them: the form's text, which catalogue entry has its key field open, and which
 * connection was just added. A catalogue entry without a template hands over to the form through
 * `setUpManually`, and a form that succeeds reports its id back so that the new row scrolls into
 * view.
 */
import { useEffect, useRef, useState } from "react";
import type { ConnectionInfo } from "../../../shared/connections.ts";
import { useWorkspaceShared } from "../../lib/workspace-shared.ts";
import { Button } from "../../parts/Button.tsx";
import { Disclosure } from "../../parts/Disclosure.tsx";
import { ScreenTitle } from "../../parts/Glyph.tsx";
import { Loading } from "../../parts/Loading.tsx";
import { ErrorBanner } from "../../parts/Notice.tsx";
import { CatalogueCard } from "./CatalogueCard.tsx";
import { EMPTY_FORM, type ConnectionForm } from "./connection-form.ts";
import { CustomServer } from "./CustomServer.tsx";
import { useConnections, type ConnectionsState } from "./use-connections.ts";
import "./connections.css";

/** The outside servers whose tools the assistant may use, with calendars first. */
export function ConnectionsView() {
  const state = useConnections();
  const isShared = useWorkspaceShared();
  // `connections` is empty-valued until the first list arrives, which is not the same as an empty
  // list: the first shows the loading sign, the second says that there are no connections. The
  // other two fall back to empty lists.
  const { connections, catalogue, pending } = state;
  // Kept here and not in the form, so that the text survives when the section is closed or mounted
  // again.
  const [form, setForm] = useState(EMPTY_FORM);
  const [isCustomOpen, setCustomOpen] = useState(false);
  // Serves as the React key of the custom form. Counting up mounts the form again, so it scrolls
  // into view and takes the focus even if it was open already.
  const [timesFilled, setTimesFilled] = useState(0);
  // The key of the one entry whose API key field is open. Opening another card's field closes this
  // one.
  const [keyEntry, setKeyEntry] = useState<string | null>(null);
  // Set by the custom form after a success. Additions from the catalogue leave it as it is.
  const [addedId, setAddedId] = useState<string | null>(null);

  // Starts from the empty form so that nothing typed earlier mixes with the entry. For an entry
  // with key "other" and label "Other", those two fields are filled and the rest go back to their
  // defaults.
  const setUpManually = (fields: Partial<ConnectionForm>) => {
    setForm({ ...EMPTY_FORM, ...fields });
    setCustomOpen(true);
    setTimesFilled(timesFilled + 1);
  };
  return (
    <div className="panel connections">
      <header className="panel-head">
        <ScreenTitle id="connections">Connections</ScreenTitle>
      </header>
      {/* Outside the list, so that it is visible even if the button is far down. */}
      {state.error && <ErrorBanner message={state.error} onDismiss={state.dismissError} />}
      <div className="panel-body">
        <p className="panel-lead">
          Connect your calendars to give the assistant new tools.{" "}
          {state.hasKeychain ? IN_KEYCHAIN : IN_FILE} Any other MCP server can be added by hand
          below.
          {isShared && " Everybody in this workspace sees the events of calendars connected here."}
        </p>
        {!connections && !state.error && <Loading />}
        {connections?.length === 0 && <p className="panel-lead">No connections yet.</p>}
        {connections && connections.length > 0 && (
          <ul className="stack loose" aria-label="Saved connections">
            {connections.map((connection) => (
              <SavedConnection
                key={connection.id}
                connection={connection}
                isNew={connection.id === addedId}
                state={state}
              />
            ))}
          </ul>
        )}
        <section aria-labelledby="add-connection">
          <h2 id="add-connection">Add a connection</h2>
          <div className="connections-catalogue">
            {catalogue.map((entry) => (
              <CatalogueCard
                key={entry.key}
                entry={entry}
                elsewhere={pending.find(({ serverId }) => serverId === entry.template?.id)}
                state={state}
                isKeyOpen={keyEntry === entry.key}
                onKeyOpen={(open) => setKeyEntry(open ? entry.key : null)}
                onSetUp={() => setUpManually({ id: entry.key, label: entry.label })}
              />
            ))}
          </div>
        </section>
        <CustomServer
          key={timesFilled}
          form={form}
          onForm={setForm}
          isOpen={isCustomOpen}
          onOpen={setCustomOpen}
          state={state}
          onAdded={setAddedId}
        />
      </div>
    </div>
  );
}

/**
 * These texts stand below the component that uses them. That works because they are read when it
 * renders, after the whole module has loaded.
 */
const IN_KEYCHAIN = "Credentials are stored in your OS keychain and never passed to the agent.";
const IN_FILE =
  "This computer has no keychain, so credentials are stored in a file that only you can read; they are never passed to the agent.";

/**
 * The type demands an entry for each status, so a new status doesn't compile until it has a label
 * here. `tone` is added as a class to both the text and its dot; an empty one adds nothing.
 */
const STATES: Record<ConnectionInfo["status"], { label: string; tone: string }> = {
  connected: { label: "Connected", tone: "ok" },
  connecting: { label: "Connecting…", tone: "warn" },
  disconnected: { label: "Disconnected", tone: "" },
  error: { label: "Error", tone: "bad" },
};

interface SavedConnectionProps {
  connection: ConnectionInfo;
  isNew: boolean;
  state: ConnectionsState;
}

/**
 * A row sends its changes through `run`, and the list that comes back replaces the page's list, so
 * the row needs no state of its own for the outcome.
 */
function SavedConnection({ connection, isNew, state }: SavedConnectionProps) {
  // A running request disables the buttons, except Connect and Remove in a row that is still
  // connecting. Otherwise a sign-in that the user has abandoned could be neither reopened nor
  // removed while its request waits.
  const { isBusy, run } = state;
  const card = useRef<HTMLLIElement>(null);
  // The connection was added far down on the page. Scrolling here shows whether it works.
  useEffect(() => {
    // The row may be on the page before its id is reported as added, so this depends on `isNew`
    // and not just on mounting. Later changes of status leave `isNew` alone and don't scroll
    // again. With "nearest", a row that is already in view stays where it is.
    if (isNew) card.current?.scrollIntoView({ block: "nearest", behavior: "smooth" });
  }, [isNew]);
  const { id, label, status, transport, auth, error, tools, hasSecret } = connection;
  const { label: statusLabel, tone } = STATES[status];
  return (
    <li ref={card} className="card connection">
      <div className="connection-head">
        <h2>{label}</h2>
        <span className={`connection-state ${tone}`}>
          <span className={`status-dot ${tone}`} aria-hidden="true" />
          {statusLabel}
        </span>
      </div>
      <div className="chips">
        <span className="chip">{transport}</span>
        {auth !== "none" && <span className="chip">auth: {auth}</span>}
        {hasSecret && <span className="chip">🔑 key stored</span>}
      </div>
      {error && <p className="connection-error">{error}</p>}
      {tools.length > 0 && (
        <Disclosure label={`Grants ${tools.length} ${tools.length === 1 ? "tool" : "tools"}`}>
          <ul className="connection-tools">
            {tools.map(({ wireName, originalName, description }, index) => (
              <li key={`${wireName} ${index}`}>
                <code>{originalName}</code>
                {description && ` — ${description}`}
              </li>
            ))}
          </ul>
        </Disclosure>
      )}
      <div className="connection-actions">
        {status === "connected" ? (
          <Button
            small
            disabled={isBusy}
            onClick={() => void run(() => assistant.mcpDisconnect(id))}
          >
            Disconnect
          </Button>
        ) : (
          <Button
            small
            // Connecting again opens the sign-in page again, if the user has closed it.
            disabled={isBusy && status !== "connecting"}
            onClick={() => void run(() => assistant.mcpConnect(id))}
          >
            Connect
          </Button>
        )}
        <Button
          small
          look="danger"
          disabled={isBusy && status !== "connecting"}
          onClick={() => void run(() => assistant.mcpRemove(id))}
        >
          Remove
        </Button>
      </div>
    </li>
  );
}
