import { useCallback, useEffect, useEffectEvent, useState } from "react";
import type { BackendEventType } from "../../bridge/events.ts";
import { useBridgeEvent } from "./bridge.ts";
import { errorText } from "./error-text.ts";
import { useLatestOnly } from "./latest-only.ts";

export interface HostAnswer<Answer> {
  /** Null before the first answer. If a later request fails, the last answer stays. */
  answer: Answer | null;
  error: string | null;
  refresh: () => void;
  /** Shows an answer that came from another request. */
  show: (answer: Answer) => void;
}

/** Asks the host at once, and again after each of these events. */
export function useHostAnswer<Answer>(
  ask: () => Promise<Answer>,
  events: readonly BackendEventType[],
): HostAnswer<Answer> {
  const [answer, setAnswer] = useState<Answer | null>(null);
  const [error, setError] = useState<string | null>(null);
  const guard = useLatestOnly();
  const askNow = useEffectEvent(ask);

  const [questions, setQuestions] = useState(0);
  const refresh = useCallback(() => setQuestions((count) => count + 1), []);
  useEffect(() => {
    const isLatest = guard.begin();
    askNow().then(
      (next) => {
        if (!isLatest()) return;
        setAnswer(next);
        setError(null);
      },
      (failure: unknown) => isLatest() && setError(errorText(failure)),
    );
    return guard.drop;
  }, [questions, guard]);
  useBridgeEvent(events, refresh);

  const show = (next: Answer) => {
    guard.drop();
    setAnswer(next);
  };
  return { answer, error, refresh, show };
}
