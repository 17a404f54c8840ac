import { memo, useEffect, useMemo, useRef, useState } from "react";
import type { Attachment, RetrievedContext, TaskMessage } from "../../shared/agent.ts";
import { useGrowingText } from "../lib/use-growing-text.ts";
import { Button } from "../parts/Button.tsx";
import { Disclosure } from "../parts/Disclosure.tsx";
import { Markdown } from "../parts/Markdown.tsx";
import type { NamedAttachment } from "./attachments.ts";
import type { FinishedTrail } from "./chat-session.ts";
import { useNewestFirst } from "./use-newest-first.ts";
import {
  groupRailBlocks,
  mergeTrail,
  thinkLabel,
  type AssistantBlock,
  type WorkStep,
} from "./work-steps.ts";

interface RailTranscriptProps {
  messages: readonly TaskMessage[];
  trails: readonly FinishedTrail[];
  /** Absent while the assistant works, and if an error message already has the button. */
  onRetry: (() => Promise<void>) | undefined;
}

/** A stored conversation in the narrow column. */
export const RailTranscript = memo(function RailTranscript(props: RailTranscriptProps) {
  const { messages, trails, onRetry } = props;
  const blocks = useMemo(() => groupRailBlocks(messages), [messages]);
  const from = useNewestFirst(blocks.length);
  // Blocks are only added at the end or all replaced, so their position can be the key.
  return blocks.map((block, index) =>
    index < from ? null : block.kind === "user" ? (
      <div key={index} className="turn user">
        <AttachedPhotos attachments={block.attachments} />
        {block.content && <blockquote className="user-quote">{block.content}</blockquote>}
        {block.context && <ContextFold context={block.context} />}
      </div>
    ) : (
      <AssistantTurn
        key={index}
        block={block}
        trail={trails.find((known) => known.block === index)?.steps}
        onRetry={index === blocks.length - 1 ? onRetry : undefined}
      />
    ),
  );
});

interface AssistantTurnProps {
  block: AssistantBlock;
  trail: readonly WorkStep[] | undefined;
  onRetry: (() => Promise<void>) | undefined;
}

function AssistantTurn({ block, trail = [], onRetry }: AssistantTurnProps) {
  const steps = mergeTrail(block.steps, trail);
  return (
    <div className="turn assistant">
      {steps.length > 0 && <ThinkingFold steps={steps} active={false} />}
      {block.answer === "" ? <NoAnswer /> : block.answer && <Markdown text={block.answer} />}
      <Unfinished ending={block.ending} onRetry={onRetry} />
    </div>
  );
}

interface RailLiveAssistantProps {
  steps: readonly WorkStep[];
  stream: string;
  /** Nothing has come from the assistant yet. */
  waiting: boolean;
}

const PENDING: readonly WorkStep[] = [{ id: "pending", kind: "think", text: "", active: true }];

/** The answer in progress, in the narrow column. It is mounted anew for each run. */
export function RailLiveAssistant({ steps, stream, waiting }: RailLiveAssistantProps) {
  const [answering, setAnswering] = useState(false);
  if (stream && !answering) setAnswering(true);

  return (
    <div className="turn assistant">
      {(steps.length > 0 || waiting) && (
        <ThinkingFold steps={steps.length ? steps : PENDING} active={!answering} />
      )}
      {stream && <Markdown text={stream} />}
    </div>
  );
}

function ThinkingFold({ steps, active }: { steps: readonly WorkStep[]; active: boolean }) {
  const last = steps.findLast((step) => step.kind === "tool");
  // Earlier failures don't matter: the assistant has corrected them, or its answer mentions them.
  const failed = !active && last?.status === "failed";
  return (
    <Disclosure
      className={failed ? "fold failed" : "fold"}
      defaultOpen={active}
      label={
        <span className={active ? "working" : undefined}>
          {active ? "Thinking…" : failed ? "Thinking: the last step failed" : "Thinking"}
        </span>
      }
    >
      <div className="fold-steps">
        {steps.map((step, index) => (
          // Ids of stored calls may occur several times in a turn.
          <WorkStepRow key={`${index} ${step.id}`} step={step} />
        ))}
      </div>
    </Disclosure>
  );
}

function WorkStepRow({ step }: { step: WorkStep }) {
  if (step.kind === "think") {
    const { text, active } = step;
    return (
      <StepDisclosure
        word="Think"
        label={!text && active ? "Thinking…" : thinkLabel(text)}
        live={active}
        body={text || (active ? "…" : "")}
      />
    );
  }
  const { name, status, result } = step;
  return (
    <StepDisclosure
      word="Tool"
      label={name}
      live={status === "running"}
      failed={status === "failed"}
      body={result || (status === "running" ? "…" : status)}
    />
  );
}

interface StepDisclosureProps {
  word: "Think" | "Tool";
  label: string;
  /** The step is in progress, so its details are open and show the newest line. */
  live: boolean;
  failed?: boolean;
  body: string;
}

function StepDisclosure({ word, label, live, failed, body }: StepDisclosureProps) {
  return (
    <Disclosure
      className={failed ? "step failed" : "step"}
      defaultOpen={live}
      label={
        <>
          <span className="step-word">{word}</span>
          <span className="ellipsis">{label}</span>
          {failed && <span className="sr-only">failed</span>}
        </>
      }
    >
      <StepBody text={body} follow={live} />
    </Disclosure>
  );
}

/** Says that there is no answer. Some models end without one, and the message would seem lost. */
export function NoAnswer() {
  return <p className="dim">The assistant ended without an answer.</p>;
}

interface UnfinishedProps {
  ending: TaskMessage["ending"];
  /** Only for the newest answer, which can still be continued. */
  onRetry: (() => Promise<void>) | undefined;
}

const ENDINGS: Record<NonNullable<TaskMessage["ending"]>, string> = {
  stopped: "You stopped this answer.",
  "cut-off": "This answer was cut off: it reached the model’s length limit.",
  closed: "This answer was cut off.",
};

/** Says that an answer is incomplete, and why. */
export function Unfinished({ ending, onRetry }: UnfinishedProps) {
  if (!ending) return null;
  return (
    <p className="dim">
      {ENDINGS[ending]}{" "}
      {onRetry && (
        <Button small look="quiet" onClick={() => void onRetry()}>
          Retry
        </Button>
      )}
    </p>
  );
}

/** What was found in the user's own data for a message. */
export function ContextFold({ context }: { context: RetrievedContext }) {
  const count = context.hits.length;
  return (
    <Disclosure
      className="fold"
      label={
        <>
          <span className="step-word">Search</span>
          {count} {count === 1 ? "match" : "matches"} in your data
        </>
      }
    >
      <ul className="context-hits">
        {context.hits.map((hit) => (
          <li key={hit.citation}>
            <div className="context-hit-head">
              <span className="chip">{hit.kind || hit.source}</span>
              <strong className="ellipsis">{hit.title}</strong>
              <span title="Similarity">{hit.similarity.toFixed(2)}</span>
            </div>
            <p>{hit.text}</p>
          </li>
        ))}
      </ul>
    </Disclosure>
  );
}

/** The model's thoughts while it answers, in the full chat. */
export function ThinkingPanel({ text, active }: { text: string; active: boolean }) {
  return (
    <Disclosure
      className="fold"
      defaultOpen={active}
      label={
        <span className={active ? "working" : undefined}>{active ? "Thinking…" : "Thought"}</span>
      }
    >
      <StepBody text={text} follow={active} />
    </Disclosure>
  );
}

export function AttachedPhotos({ attachments }: { attachments: Attachment[] | undefined }) {
  if (!attachments?.length) return null;
  return (
    <div className="photos">
      {attachments.map((image: NamedAttachment, index) => (
        <img key={index} src={imageAddress(image)} alt={image.name || "Attached image"} />
      ))}
    </div>
  );
}

export function imageAddress({ mediaType, data }: Attachment): string {
  return `data:${mediaType};base64,${data}`;
}

function StepBody({ text, follow }: { text: string; follow: boolean }) {
  const shown = useGrowingText(text);
  const body = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Scrolls to the end, where the new text appears.
    if (follow) body.current?.scrollTo(0, body.current.scrollHeight);
  }, [follow, shown]);
  return (
    <div ref={body} className="step-body" tabIndex={0}>
      {shown}
    </div>
  );
}
