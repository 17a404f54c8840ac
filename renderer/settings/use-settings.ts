import { useState } from "react";
import type { Settings } from "../../shared/settings.ts";
import { errorText } from "../lib/error-text.ts";
import { useLatestOnly } from "../lib/latest-only.ts";
import { useHostAnswer } from "../lib/use-host-answer.ts";

export type PatchSettings = (patch: Partial<Settings>) => void;

/** Shows the settings that a request returns. If it fails, the error is shown. */
export type FollowSettings = (request: Promise<Settings>) => Promise<boolean>;

/** A control changes at once, and then shows what the latest answer contains. */
export function useSettings() {
  const read = useHostAnswer(() => assistant.settingsGet(), ["settings-changed"]);
  const settings = read.answer;
  const [error, setError] = useState<string | null>(null);
  const [isSaved, setSaved] = useState(false);
  const requests = useLatestOnly();

  // The host answers in order, so the latest answer contains all changes.
  const follow: FollowSettings = async (request) => {
    const isLatest = requests.begin();
    try {
      const stored = await request;
      if (isLatest()) read.show(stored);
      return true;
    } catch (failure) {
      setError(errorText(failure));
      return false;
    }
  };

  const patch: PatchSettings = (changes) => {
    if (settings) read.show({ ...settings, ...changes });
    setSaved(false);
    void follow(assistant.settingsUpdate(changes));
  };

  return {
    settings,
    patch,
    follow: (request: Promise<Settings>) => {
      setError(null);
      return follow(request);
    },
    async save() {
      if (!settings) return;
      setError(null);
      setSaved(await follow(assistant.settingsUpdate(settings)));
    },
    isSaved,
    error: error ?? (settings ? null : read.error),
    dismissError: () => setError(null),
  };
}
