import { useEffect, useRef, useState } from "react";

const SHORTEST_PAUSE_MS = 40;
const LONGEST_PAUSE_MS = 1000;

/**
 * For a text that grows faster than it can be drawn. Drawing it takes at most a fifth of the page's
 * time. If the text changes in any other way, it is shown at once.
 */
export function useGrowingText(text: string): string {
  const [shown, setShown] = useState(text);
  const latest = useRef(text);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const drawing = useRef({ startedAt: 0, pauseMs: SHORTEST_PAUSE_MS });

  // Measured after the browser has drawn, so that all the work for the text is included.
  useEffect(() => {
    const { startedAt } = drawing.current;
    const pauseMs = startedAt === 0 ? 0 : 4 * (performance.now() - startedAt);
    drawing.current.pauseMs = Math.min(Math.max(pauseMs, SHORTEST_PAUSE_MS), LONGEST_PAUSE_MS);
  }, [shown]);

  useEffect(() => {
    latest.current = text;
    if (text === shown || timer.current !== undefined) return;
    timer.current = setTimeout(() => {
      timer.current = undefined;
      drawing.current.startedAt = performance.now();
      setShown(latest.current);
    }, drawing.current.pauseMs);
  }, [text, shown]);
  useEffect(() => () => clearTimeout(timer.current), []);

  return text.startsWith(shown) ? shown : text;
}
