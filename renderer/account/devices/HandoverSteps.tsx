/*
 * Draws a handover as an ordered list in which each step is done, current or pending, judged by
 * its position relative to the current phase.
 */
import type { ReactNode } from "react";
import type { PairingPhase } from "./pairing-texts.ts";

export interface HandoverStep {
  /**
   * Also the React key, so a phase may occur only once in a list.
   */
  phase: PairingPhase;
  label: string;
  detail?: ReactNode;
}

interface HandoverStepsProps {
  /** The steps in their order. If `phase` isn't one of them, none is done yet. */
  steps: readonly HandoverStep[];
  phase: PairingPhase | undefined;
}

export function HandoverSteps({ steps, phase }: HandoverStepsProps) {
  const current = steps.findIndex((step) => step.phase === phase);
  // With three steps, the second phase gives 1: done, current, pending. A final “done” that isn't
  // a step gives 3, so all are done; another unlisted phase gives -1, so all are pending.
  const reached = phase === "done" && current < 0 ? steps.length : current;
  return (
    <ol className="handover">
      {steps.map(({ phase: step, label, detail }, index) => (
        <li
          key={step}
          data-state={index < reached ? "done" : index === reached ? "current" : "pending"}
          aria-current={index === reached ? "step" : undefined}
        >
          <div>{label}</div>
          {detail}
        </li>
      ))}
    </ol>
  );
}
