// The application itself: its looks and its updates.

export const APPEARANCES = ["system", "light", "dark"] as const;
/**
 * Derived from the list, so an entry added there widens both this type and the guard below.
 */
export type Appearance = (typeof APPEARANCES)[number];

/**
 * The comparison is strict, so "Dark" or null fails and only the exact listed strings pass.
 */
export function isAppearance(value: unknown): value is Appearance {
  return APPEARANCES.some((known) => known === value);
}

export interface UpdateStatus {
  phase:
    | "idle"
    | "unsupported"
    | "checking"
    | "available"
    | "uptodate"
    | "downloading"
    | "downloaded"
    | "error";
  currentVersion: string;
  latestVersion: string | null;
  notes: string | null;
  percent: number | null;
  error: string | null;
  readyToInstall: boolean;
  checkedAt: string | null;
}
