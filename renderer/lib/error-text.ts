/** What a screen says of a failure: of a host's error only the message reaches the page. */
export function errorText(failure: unknown): string {
  return failure instanceof Error ? failure.message : String(failure);
}

/**
 * A model server's refusal carries the whole answer, perhaps cut short. Whoever chats
 * needs the sentence in it, not its wrapping.
 */
export function withoutWrapping(error: string): string {
  const message = /^model server returned \d+: \{.*?"message"\s*:\s*"((?:[^"\\]|\\.)+)/s.exec(
    error,
  );
  if (!message) return error;
  try {
    return JSON.parse(`"${message[1]}"`) as string;
  } catch {
    return error;
  }
}
