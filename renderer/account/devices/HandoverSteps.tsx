import type { ReactNode } from "react";
import type { PairingPhase } from "./pairing-texts.ts";

export interface HandoverStep {
  phase: PairingPhase;
  label: string;
  detail?: ReactNode;
}

interface HandoverStepsProps {
  /** In the order in which they are passed; a phase that is none of them has passed none. */
  steps: readonly HandoverStep[];
  phase: PairingPhase | undefined;
}

/** How far the hand-over to a new device has come. */
export function HandoverSteps({ steps, phase }: HandoverStepsProps) {
  const current = steps.findIndex((step) => step.phase === phase);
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
