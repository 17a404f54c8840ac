/*
 * Turns host events into the short lines of the timeline and sums up what a task's model calls
 * used. `describe` unwraps harness events and `lineOf` picks text and tone by type, while the
 * format functions serve both these lines and the header of the detail. Everything here is
 * computed from the arguments alone.
 */
import type { HarnessEvent } from "../../shared/agent.ts";
import type { BackendEvent } from "../../bridge/events.ts";

export interface FeedLine {
  text: string;
  /**
   * Used as the class name of the line in the feed.
   */
  tone: "info" | "ok" | "bad";
}

/**
 * Null means that the event gets no line, and the caller has to skip it.
 */
export function describe(event: BackendEvent): FeedLine | null {
  return event.type === "harness" ? lineOf(event.event) : null;
}

const info = (text: string): FeedLine => ({ text, tone: "info" });
const ok = (text: string): FeedLine => ({ text, tone: "ok" });
const bad = (text: string): FeedLine => ({ text, tone: "bad" });

function lineOf(event: HarnessEvent): FeedLine | null {
  switch (event.type) {
    case "task-start":
      return info(`task started on ${event.model}`);
    case "task-resume":
      return info(`resumed on ${event.model} (${event.messages} messages)`);
    case "step":
      return info(`step ${event.step}`);
    case "assistant": {
      // Tool calls win over text: a reply that has both is shown by its calls alone.
      if (event.toolCalls.length) return info(`assistant called: ${event.toolCalls.join(", ")}`);
      // Missing and empty content both end up falsy, and then the line has no dash. Longer text is
      // cut at 80 characters without an ellipsis.
      const reply = event.content?.slice(0, 80);
      return info(reply ? `assistant replied — ${reply}` : "assistant replied");
    }
    case "tool-start":
      return info(`tool ${event.tool} started`);
    case "tool-end":
      return event.ok ? ok(`tool ${event.tool} succeeded`) : bad(`tool ${event.tool} failed`);
    case "retry": {
      const { scope, attempt, delayMs, error } = event;
      // `attempt` counts from 0, so the first failure reads "attempt 1".
      return bad(
        `${scope} failed (attempt ${attempt + 1}) — retrying in ${Math.round(delayMs)}ms: ${error}`,
      );
    }
    case "context": {
      const { promptTokens, windowTokens, fraction, cachedTokens, costUsd } = event;
      const used = `${formatTokens(promptTokens)}/${formatTokens(windowTokens)}`;
      const cached = cachedTokens > 0 ? ` · ${formatTokens(cachedTokens)} cached` : "";
      return info(`context ${used} (${percent(fraction)})${cached} · ${formatCost(costUsd)}`);
    }
    case "model-retry":
      return bad(`model retry: ${event.reason}`);
    case "context-retrieved": {
      const { hits, topSimilarity } = event.context;
      const documents = hits.length === 1 ? "document" : "documents";
      return info(
        `matched ${hits.length} of your own ${documents} (top ${topSimilarity.toFixed(2)})`,
      );
    }
    case "compaction": {
      const { reason, gen, beforeTokens, afterTokens, promotedFacts, elidedOutputs } = event;
      const tokens = `${formatTokens(beforeTokens)}→${formatTokens(afterTokens)} tokens`;
      const facts = promotedFacts > 0 ? `, +${promotedFacts} facts promoted` : "";
      const outputs = elidedOutputs > 0 ? `, ${elidedOutputs} outputs elided` : "";
      return ok(`compacted (${reason}) → gen ${gen}: ${tokens}${facts}${outputs}`);
    }
    case "task-complete":
      return ok("task completed");
    case "task-failed":
      return bad(`task failed: ${event.error}`);
    default:
      return null;
  }
}

/** The cost of all requests in this list, and how full the context was at the last one. */
export function usageSummary(feed: readonly BackendEvent[]) {
  // Returning an empty array drops an event, and the check narrows the rest to `context` events,
  // whose cost can then be read.
  const calls = feed.flatMap((event) =>
    event.type === "harness" && event.event.type === "context" ? event.event : [],
  );
  const last = calls.at(-1);
  // Without a call there is no last context to report, so the result is null rather than zeros.
  if (!last) return null;
  return {
    costUsd: calls.reduce((sum, call) => sum + call.costUsd, 0),
    lastPromptTokens: last.promptTokens,
    lastFraction: last.fraction,
  };
}

/**
 * 999 stays "999", 1234 becomes "1.2k" and 100,000 becomes "100k". There is no larger unit: two
 * million is "2000k".
 */
export function formatTokens(n: number): string {
  if (n < 1000) return String(n);
  return `${(n / 1000).toFixed(n < 100_000 ? 1 : 0)}k`;
}

/**
 * Amounts below a cent get four decimals, as 0.0042 would otherwise read "$0.00". Exactly zero is
 * "$0".
 */
export function formatCost(usd: number): string {
  if (usd === 0) return "$0";
  return `$${usd.toFixed(usd < 0.01 ? 4 : 2)}`;
}

/**
 * Takes a fraction, not a percentage: 0.0123 gives "1%". Values above 1 aren't capped.
 */
export function percent(fraction: number): string {
  return `${Math.round(fraction * 100)}%`;
}
