import { useHostAnswer } from "./use-host-answer.ts";

/** The id of the signed-in account; null if it isn't known yet or nobody is signed in. */
export function useAccountId(): string | null {
  const { answer } = useHostAnswer(() => assistant.accountStatus(), ["account-changed"]);
  return answer?.accountId ?? null;
}
