import type { AccountStatus } from "../../shared/account.ts";
import type { BackendEventType } from "../../bridge/events.ts";
import { useHostAnswer, type HostAnswer } from "../lib/use-host-answer.ts";

const ACCOUNT_CHANGED = ["account-changed"] as const;

export interface FollowedStatus extends Omit<HostAnswer<AccountStatus>, "answer"> {
  status: AccountStatus | null;
}

/** The account as the host has it, read again on these events. */
export function useAccountStatus(
  events: readonly BackendEventType[] = ACCOUNT_CHANGED,
): FollowedStatus {
  const { answer: status, ...rest } = useHostAnswer(() => assistant.accountStatus(), events);
  return { status, ...rest };
}

/** Syncing alone cannot catch this device up, and no copy is on its way. */
export function isStranded(status: AccountStatus | null): boolean {
  return status?.sync?.bootstrapRequired === true && !status.sync.bootstrapPending;
}
