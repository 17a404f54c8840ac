/*
 * Shows how far an app update has come and offers the one step that fits. The status comes from
 * the first read, from pushed events and from replies to the buttons, and each of them replaces
 * the same `status` state. The button and the text beneath the version are then derived from its
 * phase, so nothing else has to be kept in step.
 */
import { useEffect, useState } from "react";
import type { UpdateStatus } from "../../shared/app.ts";
import { legalUrl } from "../../shared/product.ts";
import { useBridgeEvent } from "../lib/bridge.ts";
import { momentLabel } from "../lib/time-labels.ts";
import { useAction } from "../lib/use-action.ts";
import { Button } from "../parts/Button.tsx";
import { ErrorBanner } from "../parts/Notice.tsx";

export function UpdatePanel() {
  const [status, setStatus] = useState<UpdateStatus | null>(null);
  const { busy, error, setError, run } = useAction();
  // Holds the text of the dismissed status error and not just a flag, so that a different error is
  // shown again.
  const [dismissed, setDismissed] = useState<string | null>(null);
  useBridgeEvent(["update-status"], (event) => setStatus(event.status));

  // Reads the present status once on mount and starts a check only from `idle`. Opening the panel
  // during a download therefore doesn't ask for another check.
  useEffect(() => {
    const begin = async () => {
      const now = await assistant.updateStatus();
      setStatus(now);
      if (now.phase === "idle") setStatus(await assistant.updateCheck());
    };
    // A failure here shows no error. If the first read fails, `status` stays null, the version
    // reads "…" and the button still offers a check.
    begin().catch(() => {});
  }, []);

  const request = (ask: () => Promise<UpdateStatus | void>) =>
    void run(async () => {
      // Some requests return no status. The present one is then kept, and a later event can still
      // replace it.
      const next = await ask();
      if (next) setStatus(next);
    });

  // These defaults apply until the first status arrives, and the panel then looks like `idle`.
  const {
    phase = "idle",
    currentVersion = "",
    latestVersion,
    notes,
    percent,
    checkedAt,
  } = status ?? {};
  const latest = latestVersion ?? "";
  const step = nextStep(phase, latest);
  // An error from a button comes before one in the status. After "offline" is dismissed, a status
  // with "offline" stays hidden, but one with "disk full" appears. The banner's dismiss clears
  // whichever of the two is on the screen.
  const shownError = error ?? (status?.error !== dismissed ? status?.error : null);
  // Notes can be part of a status in any phase, so they are shown only in the phases that have a
  // newer version to offer.
  const hasNews = phase === "available" || phase === "downloading" || phase === "downloaded";
  return (
    <section className="field update">
      <h2 className="field-label">Updates</h2>
      <p className="field-hint">
        Velmora keeps itself up to date: it checks for new versions in the background, downloads
        them automatically, and installs them when you quit.
      </p>
      {shownError && (
        <ErrorBanner
          message={shownError}
          onDismiss={() => (error ? setError(null) : setDismissed(shownError))}
        />
      )}
      <p>
        Version {currentVersion || "…"}
        {latest && latest !== currentVersion && (
          <span className="chip">
            {phase === "downloaded" ? "ready to install →" : "update available →"} {latest}
          </span>
        )}
      </p>
      {notes && hasNews && (
        <>
          <h3 className="field-label">What's new in {latest}</h3>
          <p className="update-notes">{notes}</p>
        </>
      )}
      {phase === "downloading" ? (
        <>
          <progress max={100} value={percent ?? 0} />
          <p className="field-hint">
            Downloading {latest}… {percent ?? 0}%
          </p>
        </>
      ) : (
        <PhaseNote phase={phase} latest={latest} current={currentVersion} />
      )}
      {checkedAt && phase !== "unsupported" && (
        <p className="field-hint">Last checked {momentLabel(checkedAt)}</p>
      )}
      <div className="form-buttons">
        {legalUrl("download") && (
          <Button onClick={() => request(() => assistant.updateOpenDownloadPage())}>
            Open download page
          </Button>
        )}
        <Button
          look="primary"
          disabled={busy || !step.run}
          onClick={() => step.run && request(step.run)}
        >
          {step.label}
        </Button>
      </div>
    </section>
  );
}

type Phase = UpdateStatus["phase"];

function PhaseNote({ phase, latest, current }: { phase: Phase; latest: string; current: string }) {
  // A phase without a text, such as `idle`, renders nothing. `downloading` has none because the
  // panel shows a progress bar in its place.
  const notes: Partial<Record<Phase, string>> = {
    unsupported: "Automatic updates apply to the installed app — this one is running from source.",
    checking: "Checking for updates…",
    available: `Version ${latest} is available and will download in the background.`,
    uptodate: `You're running the latest version (${current}).`,
    downloaded: `Version ${latest} is ready. It installs the next time you quit Velmora — or restart now.`,
  };
  const note = notes[phase];
  return note ? <p className="field-hint">{note}</p> : null;
}

/**
 * A result without `run` leaves the button visible but disabled, which is how the phases with
 * nothing to start are marked.
 */
function nextStep(
  phase: Phase,
  latest: string,
): { label: string; run?: () => Promise<UpdateStatus | void> } {
  switch (phase) {
    case "checking":
      return { label: "Checking…" };
    case "unsupported":
    case "downloading":
      return { label: "Check for updates" };
    case "available":
      return { label: `Download ${latest} now`, run: () => assistant.updateDownload() };
    case "downloaded":
      return { label: `Restart & install ${latest}`, run: () => assistant.updateInstallNow() };
    // Covers `idle` and `uptodate`, where a new check is the only useful step.
    default:
      return { label: "Check for updates", run: () => assistant.updateCheck() };
  }
}
