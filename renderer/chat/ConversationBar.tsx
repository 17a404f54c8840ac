import { useState } from "react";
import { Button } from "../parts/Button.tsx";
import { Options } from "../parts/Field.tsx";
import { ScreenTitle } from "../parts/Glyph.tsx";
import type { ConversationsProps } from "./ConversationList.tsx";

const USUAL_CHOICES = 30;

/** A menu that replaces the list of conversations where there is no room for it. */
export function ConversationBar(props: ConversationsProps & { compact: boolean }) {
  const { session, state, compact, onNew } = props;
  const { conversations, activeId, busy } = state;
  // The bar is rarely opened, so the long list is only drawn when the pointer comes near.
  const [near, setNear] = useState(false);
  const offered = near ? conversations : conversations.slice(0, USUAL_CHOICES);
  return (
    <div className="chat-bar">
      {!compact && <ScreenTitle id="chat">Chat</ScreenTitle>}
      <Button small disabled={busy} onClick={onNew}>
        + New
      </Button>
      <select
        className="input"
        aria-label="Conversation"
        value={activeId ?? ""}
        disabled={busy}
        onPointerEnter={() => setNear(true)}
        onFocus={() => setNear(true)}
        onBlur={() => setNear(false)}
        onChange={(event) => void session.select(event.target.value || null)}
      >
        <option value="">New chat</option>
        <Options of={offered.map(({ id, title }) => ({ id, label: title }))} />
        {activeId && !offered.some((chat) => chat.id === activeId) && (
          <option value={activeId}>
            {conversations.find((chat) => chat.id === activeId)?.title ?? "This chat"}
          </option>
        )}
      </select>
    </div>
  );
}
