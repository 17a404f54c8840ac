import { useRef, useState } from "react";
import { errorText, isCancellation } from "./error-text.ts";

export interface Action {
  busy: boolean;
  error: string | null;
  setError: (message: string | null) => void;
  /** One at a time: what comes while another runs is dropped. Tells whether it succeeded. */
  run: (work: () => Promise<unknown>) => Promise<boolean>;
}

/** What a form or dialog asks of the host, with the reason when it fails. */
export function useAction(): Action {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const running = useRef(false);

  const run = async (work: () => Promise<unknown>) => {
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
