// Light, dark or the system's own: kept beside the profile's other files, since it
// holds before any workspace is open.

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { isAppearance, type Appearance } from "../../shared/app.ts";

export function readAppearance(profile: string): Appearance {
  try {
    const stored = JSON.parse(readFileSync(appearanceFile(profile), "utf8")) as {
      appearance?: unknown;
    } | null;
    return isAppearance(stored?.appearance) ? stored.appearance : "system";
  } catch {
    // Missing or damaged: it holds nothing that one click would not bring back.
    return "system";
  }
}

export function appearanceFile(profile: string): string {
  return join(profile, "appearance.json");
}
