import { memo, useCallback, useEffect, useLayoutEffect, useRef } from "react";
import type { KeyboardEvent, MouseEvent, WheelEvent } from "react";
import type { TaskMessage } from "../../shared/agent.ts";
import { hasFailed } from "../../shared/transcript.ts";
import { useStore } from "../lib/store.ts";
import { useGrowingText } from "../lib/use-growing-text.ts";
import { openLink } from "../notes/render/links.ts";
import { Disclosure } from "../parts/Disclosure.tsx";
import { Empty } from "../parts/Empty.tsx";
import { later } from "../parts/later.tsx";
import { Loading } from "../parts/Loading.tsx";
import { Markdown } from "../parts/Markdown.tsx";
import { ErrorBanner } from "../parts/Notice.tsx";
import type { ChatSession, ChatState } from "./chat-session.ts";
import { Composer } from "./Composer.tsx";
import { ConversationBar } from "./ConversationBar.tsx";
import {
  AttachedPhotos,
  ContextFold,
  NoAnswer,
  RailLiveAssistant,
  RailTranscript,
  ThinkingPanel,
  Unfinished,
} from "./RunTrail.tsx";
import { useNewestFirst } from "./use-newest-first.ts";
import { endsWithoutAnswer } from "./work-steps.ts";
import "./chat.css";

// Loaded only when it is needed: the narrow chat, which is on the first screen, doesn't have it.
const ConversationList = later(
  async () => (await import("./ConversationList.tsx")).ConversationList,
);

interface ChatViewProps {
  session: ChatSession;
  compact?: boolean;
}

/** The chat with the assistant, as a whole screen or in the narrow column beside another one. */
export function ChatView({ session, compact = false }: ChatViewProps) {
  const state = useStore(session);
  const field = useRef<HTMLTextAreaElement>(null);
  // The narrow chat is always there, so it must not take the focus from the panel beside it.
  useEffect(() => {
    if (!compact) field.current?.focus();
  }, [compact]);
  const begin = ({ detail }: MouseEvent) => {
    void session.select(null);
    // A key may have been meant for a text, and the next ones would go to the assistant.
    if (detail > 0) field.current?.focus();
  };

  return (
    <div className={compact ? "chat compact" : "chat"}>
      {!compact && <ConversationList session={session} state={state} onNew={begin} />}
      <div className="chat-main">
        <ConversationBar session={session} state={state} compact={compact} onNew={begin} />
        <Conversation session={session} state={state} compact={compact} />
        <Composer session={session} state={state} field={field} />
      </div>
    </div>
  );
}

/** The reader still counts as being at the end if they are at most this far from it. */
const NEAR_END_PX = 48;
const AWAY_KEYS = ["ArrowUp", "PageUp", "Home"];

interface ConversationProps {
  session: ChatSession;
  state: ChatState;
  compact: boolean;
}

function Conversation({ session, state, compact }: ConversationProps) {
  const { activeId, messages, trails, loading, busy, error, reasoning, steps, activity } = state;
  const stream = useGrowingText(state.stream);

  const live = busy || state.following;
  // One button is enough: an error message has its own.
  const onRetry = live || error?.canRetry ? undefined : session.retry;

  const area = useRef<HTMLDivElement>(null);
  const sticking = useRef(true);
  const paintedHeight = useRef(0);
  useLayoutEffect(() => {
    if (busy) sticking.current = true;
  }, [busy]);
  const follow = useCallback(() => {
    const box = area.current;
    if (!box) return;
    paintedHeight.current = box.scrollHeight;
    if (sticking.current) box.scrollTo(0, box.scrollHeight);
  }, []);

  // Keeps the end in view when anything changes its size. Reading the height earlier than the
  // browser reports it would cost another layout for every piece of an answer.
  useEffect(() => {
    const box = area.current;
    if (!box) return;
    const observer = new ResizeObserver(follow);
    for (const element of [box, ...box.children]) observer.observe(element);
    return () => observer.disconnect();
  }, [follow]);

  const onScroll = () => {
    const box = area.current;
    if (!box) return;
    // The event comes a frame late, so this uses the height that the reader saw.
    const height = Math.min(box.scrollHeight, paintedHeight.current);
    sticking.current = height - box.scrollTop - box.clientHeight < NEAR_END_PX;
  };
  const onWheel = (event: WheelEvent) => {
    if (event.deltaY < 0) sticking.current = false;
  };
  const onClick = (event: MouseEvent) => {
    const target = event.target as Element;
    // When the reader unfolds something, the view must not jump to the end.
    if (target.closest("[aria-expanded]")) sticking.current = false;
    const address = target.closest<HTMLAnchorElement>("a[href]")?.href;
    if (!address) return;
    event.preventDefault();
    void assistant.chatMayFollow(activeId, address).then((may) => may && openLink(address));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (AWAY_KEYS.includes(event.key)) sticking.current = false;
  };

  return (
    <div
      ref={area}
      className="chat-scroll"
      role="log"
      aria-label="Conversation"
      aria-busy={live}
      tabIndex={0}
      onScroll={onScroll}
      onWheel={onWheel}
      onClickCapture={onClick}
      onAuxClickCapture={onClick}
      onKeyDown={onKeyDown}
    >
      <div className="chat-column">
        {loading && <Loading />}
        {!messages.length && !live && !loading && !error && (
          <Empty
            glyph="assistant"
            text="Ask anything — the assistant can manage your notes, to-dos, lists, events, and memory."
          />
        )}
        {!loading &&
          (compact ? (
            <RailTranscript messages={messages} trails={trails} onRetry={onRetry} />
          ) : (
            <MessageList messages={messages} onRetry={onRetry} />
          ))}
        {live &&
          (compact ? (
            <RailLiveAssistant
              steps={steps}
              stream={stream}
              waiting={!steps.length && !stream && !reasoning}
            />
          ) : (
            <LiveAssistant activity={activity} stream={stream} reasoning={reasoning} />
          ))}
        {error && (
          <ErrorBanner
            message={error.text}
            onRetry={error.canRetry ? () => void session.retry() : undefined}
            onDismiss={session.dismissError}
          />
        )}
      </div>
    </div>
  );
}

interface MessageListProps {
  messages: readonly TaskMessage[];
  /** Absent while the assistant works, and if an error message already has the button. */
  onRetry: (() => Promise<void>) | undefined;
}

const MessageList = memo(function MessageList({ messages, onRetry }: MessageListProps) {
  const from = useNewestFirst(messages.length);
  return messages.map((message, index) =>
    index < from ? null : (
      <MessageBubble
        key={index}
        message={message}
        unanswered={endsWithoutAnswer(messages, index)}
        onRetry={index === messages.length - 1 ? onRetry : undefined}
      />
    ),
  );
});

interface MessageBubbleProps {
  message: TaskMessage;
  /** The assistant's turn has ended with this message, and without an answer. */
  unanswered: boolean;
  onRetry: (() => Promise<void>) | undefined;
}

const MessageBubble = memo(function MessageBubble({
  message,
  unanswered,
  onRetry,
}: MessageBubbleProps) {
  const { role, content, attachments, context, tool_calls: calls } = message;
  if (role === "user") {
    return (
      <div className="turn user">
        <AttachedPhotos attachments={attachments} />
        {content && <div className="bubble">{content}</div>}
        {context && <ContextFold context={context} />}
      </div>
    );
  }
  if (role === "assistant") {
    return (
      <div className="turn assistant">
        {content && <Markdown text={content} />}
        {unanswered && <NoAnswer />}
        <Unfinished ending={message.ending} onRetry={onRetry} />
        {calls && (
          <div className="chips">
            {calls.map((call, index) => (
              <span key={index} className="chip">
                {call.function.name}
              </span>
            ))}
          </div>
        )}
      </div>
    );
  }
  if (role === "tool") {
    const failed = hasFailed(message);
    return (
      <Disclosure
        className={failed ? "turn fold failed" : "turn fold"}
        label={failed ? "tool failed" : "tool result"}
      >
        <pre className="step-body">{content}</pre>
      </Disclosure>
    );
  }
  return null;
});

type LiveAssistantProps = Pick<ChatState, "activity" | "stream" | "reasoning">;

function LiveAssistant({ activity, stream, reasoning }: LiveAssistantProps) {
  return (
    <div className="turn assistant">
      {activity.length > 0 && (
        <ul className="activity">
          {activity.map((line) => (
            <li key={line.key} className={line.tone}>
              {line.text}
            </li>
          ))}
        </ul>
      )}
      {reasoning && <ThinkingPanel text={reasoning} active={!stream} />}
      {stream ? <Markdown text={stream} /> : !reasoning && <p className="working">Thinking…</p>}
    </div>
  );
}
