/** The message of whatever was thrown. */
export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** How background work reports a failure: where it happened, and what. */
export type OnError = (context: string, error: unknown) => void;

/** Why a request got no answer. The message of `fetch` itself never tells. */
export function networkErrorText(error: unknown): string {
  const { cause } = error as { cause?: { code?: string; message?: string } };
  return cause?.message || cause?.code || errorText(error);
}
