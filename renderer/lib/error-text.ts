/** What a screen says of a failure: of a host's error only the message reaches the page. */
export function errorText(failure: unknown): string {
  return failure instanceof Error ? failure.message : String(failure);
}
