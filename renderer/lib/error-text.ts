/** What a screen says of a failure. Only the message of a host's error reaches the page. */
export function errorText(error: unknown): string {
  if (error instanceof Error) return error.message || "Something went wrong.";
  return typeof error === "string" && error ? error : "Something went wrong.";
}
