const FULL_DISK = /\bENOSPC\b|\bEDQUOT\b|database or disk is full/;

/** The message of whatever was thrown. For a full disk it says what the user can do. */
export function failureText(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error);
  if (FULL_DISK.test(message)) return "The disk is full. Free some space on it, and try again.";
  // The database reports this when the disk is full, too.
  if (message === "disk I/O error") {
    return "The disk cannot be written. If it is full, free some space on it, and try again.";
  }
  return message;
}
