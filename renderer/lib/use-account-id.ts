import { useHostAnswer } from "./use-host-answer.ts";

/** The signed-in account, null while unknown or signed out. */
export function useAccountId(): string | null {
  const { answer } = useHostAnswer(() => assistant.accountStatus(), ["account-changed"]);
  return answer?.accountId ?? null;
}
