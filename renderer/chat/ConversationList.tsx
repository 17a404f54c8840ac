/*
 * Draws the conversations as a column beside the full chat, where one can be started, opened or
 * deleted, with UndoMessage next to it. The rows come from the session's state and clicks go back
 * to the session, so no state is kept here. While the session is busy, all these buttons are
 * disabled.
 */
import { memo, useRef, type MouseEventHandler } from "react";
import type { ConversationSummary } from "../../shared/agent.ts";
import { Button, CrossButton } from "../parts/Button.tsx";
import { ScreenTitle } from "../parts/Glyph.tsx";
import { RowsInSight } from "../parts/RowsInSight.tsx";
import { UndoMessage } from "../parts/UndoMessage.tsx";
import type { ChatSession, ChatState } from "./chat-session.ts";

/**
 * RowsInSight gets this one height for all rows, so a change to the styling of a row has to be
 * matched here.
 */
const ROW_HEIGHT = 33;

export interface ConversationsProps {
  session: ChatSession;
  state: ChatState;
  /**
   * The click event must be passed along: ChatView reads its detail, which is 0 for a key press,
   * to decide about the focus.
   */
  onNew: MouseEventHandler;
}

export function ConversationList({ session, state, onNew }: ConversationsProps) {
  const { conversations, activeId, busy } = state;
  const scroller = useRef<HTMLDivElement>(null);
  return (
    <>
      <nav className="column chat-list" aria-label="Conversations">
        <header className="chat-head">
          <ScreenTitle id="chat">Chat</ScreenTitle>
          <Button small disabled={busy} onClick={onNew}>
            + New chat
          </Button>
        </header>
        <div ref={scroller} className="chat-rows" role="list">
          <RowsInSight
            rows={conversations}
            keyOf={(chat) => chat.id}
            scroller={scroller}
            rowHeight={ROW_HEIGHT}
          >
            {(chat) => (
              <ConversationRow
                chat={chat}
                active={chat.id === activeId}
                busy={busy}
                session={session}
              />
            )}
          </RowsInSight>
        </div>
      </nav>
      <UndoMessage of={["chat"]} />
    </>
  );
}

interface ConversationRowProps {
  chat: ConversationSummary;
  active: boolean;
  busy: boolean;
  session: ChatSession;
}

/**
 * The list renders again whenever the chat's state changes, for example as an answer grows, and
 * memo spares the rows whose props stayed the same. That is why a row gets a boolean instead of
 * activeId: moving from one chat to another changes it for just two rows.
 */
const ConversationRow = memo(function ConversationRow(props: ConversationRowProps) {
  const { chat, active, busy, session } = props;
  return (
    <div className="row dim chat-row" role="listitem">
      <button
        type="button"
        className="row-open chat-row-open"
        aria-current={active || undefined}
        title={chat.title}
        disabled={busy}
        onClick={() => void session.select(chat.id)}
      >
        <span className={`status-dot ${chat.status}`} title={chat.status} />
        <span className="ellipsis">{chat.title}</span>
      </button>
      <CrossButton
        className="on-hover chat-row-delete"
        title="Delete chat"
        label="Delete chat"
        disabled={busy}
        onClick={() => void session.remove(chat.id)}
      />
    </div>
  );
});
