const FULL_DISK = /\bENOSPC\b|\bEDQUOT\b|database or disk is full/;

/** The message of whatever was thrown; of a full disk, what its user can do. */
export function failureText(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error);
  return FULL_DISK.test(message)
    ? "The disk is full. Free some space on it, and try again."
    : message;
}
