/** The message of whatever was thrown. */
export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** How background work reports a failure: where it happened, and what. */
export type OnError = (context: string, error: unknown) => void;
