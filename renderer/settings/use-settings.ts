import { useEffect, useState } from "react";
import type { Settings } from "../../shared/settings.ts";
import { useBridgeEvent } from "../lib/bridge.ts";
import { errorText } from "../lib/error-text.ts";
import { useLatestOnly } from "../lib/latest-only.ts";

export type PatchSettings = (patch: Partial<Settings>) => void;

/** Shows the settings that a request returns. If it fails, the error is shown. */
export type FollowSettings = (request: Promise<Settings>) => Promise<boolean>;

/**
 * The settings of the open workspace. A control changes at once, and then shows what the latest
 * answer contains.
 */
export function useSettings() {
  const [settings, setSettings] = useState<Settings | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [isSaved, setSaved] = useState(false);
  const guard = useLatestOnly();

  // The host answers in order, so the latest answer contains all changes.
  const follow = async (request: Promise<Settings>): Promise<boolean> => {
    const isLatest = guard.begin();
    try {
      const stored = await request;
      if (isLatest()) setSettings(stored);
      return true;
    } catch (failure) {
      setError(errorText(failure));
      return false;
    }
  };
  useEffect(() => {
    const isLatest = guard.begin();
    assistant.settingsGet().then(
      (stored) => isLatest() && setSettings(stored),
      (failure) => setError(errorText(failure)),
    );
  }, [guard]);
  useBridgeEvent(["settings-changed"], () => {
    const isLatest = guard.begin();
    assistant.settingsGet().then(
      (stored) => isLatest() && setSettings(stored),
      () => {},
    );
  });

  const patch: PatchSettings = (changes) => {
    setSettings((known) => known && { ...known, ...changes });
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
    error,
    dismissError: () => setError(null),
  };
}
