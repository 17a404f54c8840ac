import type { AccountStatus } from "../../shared/account.ts";
import type { BackendEventType } from "../../bridge/events.ts";
import { useHostAnswer, type HostAnswer } from "../lib/use-host-answer.ts";

const ACCOUNT_CHANGED = ["account-changed"] as const;

export interface FollowedStatus extends Omit<HostAnswer<AccountStatus>, "answer"> {
  status: AccountStatus | null;
}

/** The account's status. It is read again after each of these events. */
export function useAccountStatus(
  events: readonly BackendEventType[] = ACCOUNT_CHANGED,
): FollowedStatus {
  const { answer: status, ...rest } = useHostAnswer(() => assistant.accountStatus(), events);
  return { status, ...rest };
}

/** Whether this device can't catch up by syncing alone and no copy is being loaded. */
export function isStranded(status: AccountStatus | null): boolean {
  return status?.sync?.bootstrapRequired === true && !status.sync.bootstrapPending;
}
