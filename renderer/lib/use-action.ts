import { useRef, useState } from "react";
import { errorText, isCancellation } from "./error-text.ts";

/** With `onError`, another component shows the error. */
export function useAction(onError?: (error: string | null) => void) {
  const [busy, setBusy] = useState(false);
  const [error, setOwnError] = useState<string | null>(null);
  const setError = onError ?? setOwnError;
  const running = useRef(false);

  /** Returns whether the work succeeded. While some is in progress, further calls are ignored. */
  const run = async (work: () => Promise<unknown>): Promise<boolean> => {
    if (running.current) return false;
    running.current = true;
    setBusy(true);
    setError(null);
    try {
      await work();
      return true;
    } catch (failure) {
      if (!isCancellation(failure)) setError(errorText(failure));
      return false;
    } finally {
      running.current = false;
      setBusy(false);
    }
  };
  return { busy, error, setError, run };
}
