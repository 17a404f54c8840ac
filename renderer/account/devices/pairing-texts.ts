// Texts that both devices show while one adds the other.

import type { PairingProgress } from "../../../shared/account.ts";

/** If the code was wrong, only the new device knows. */
export const KEY_SENT = "The key was sent. Look at the new computer.";

export type PairingPhase = PairingProgress["phase"];

const PHASE_LABELS: Readonly<Record<PairingPhase, string>> = {
  "awaiting-redeem": "Waiting for the new device to scan or open the link…",
  "awaiting-approval": "Type this code on your other computer:",
  approving: "Sending the encryption key…",
  serving: "Sending your data to the new device…",
  enrolling: "Setting up this device…",
  bootstrapping: "Downloading your data…",
  done: "Done.",
};

export function phaseLabel(phase: PairingPhase): string {
  return PHASE_LABELS[phase];
}

/** The code as "123 456". If it doesn't have six digits, it stays as it is. */
export function formatConfirmationCode(code: string): string {
  const digits = code.replace(/\D/g, "");
  return digits.length === 6 ? `${digits.slice(0, 3)} ${digits.slice(3)}` : code;
}

/** The remaining time, such as "9:07". */
export function countdownLabel(expiresAt: string, nowMs: number): string {
  const leftMs = Date.parse(expiresAt) - nowMs;
  const seconds = Math.max(0, Math.floor(leftMs / 1000)) || 0;
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}

/** If the time can't be read, the answer is no: the host decides anyway. */
export function isExpired(expiresAt: string, nowMs: number): boolean {
  return Date.parse(expiresAt) <= nowMs;
}

/** Only on a Mac does the application go on running without a window. */
export function keepOpenHint(): string {
  return navigator.userAgent.includes("Mac OS X")
    ? "You can minimise this window — the handover finishes in the background."
    : "Keep this window open until the new device finishes.";
}

const MIB = 1024 * 1024;

export function formatBytes(bytes: number): string {
  return bytes < MIB ? `${kilobytes(bytes)} KB` : `${(bytes / MIB).toFixed(1)} MB`;
}

export function sentText({ chunks, bytes }: { chunks: number; bytes: number }): string {
  return `Sent ${kilobytes(bytes)} KB in ${chunks} chunk${chunks === 1 ? "" : "s"}.`;
}

/** At least 1, since something was sent. */
function kilobytes(bytes: number): number {
  return Math.max(1, Math.round(bytes / 1024));
}

export function documentCount(count: number): string {
  return `${count} document${count === 1 ? "" : "s"}`;
}

const LINK = /(?:velmora|corvanth):\/\/pair[?#/][\w-]/i;
const BARE_INVITE = /^[\w-]+={0,2}$/;

/** Whether a pasted text may be an invite. The host checks it properly. */
export function looksLikePairInvite(text: string): boolean {
  const invite = text.trim();
  return LINK.test(invite) || (invite.length >= 16 && BARE_INVITE.test(invite));
}
