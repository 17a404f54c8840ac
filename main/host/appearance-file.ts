// The user's choice of colours. It is in the profile, as it counts before any workspace is open.

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { isAppearance, type Appearance } from "../../shared/app.ts";
import { recordOf } from "../../shared/json.ts";

export function readAppearance(profile: string): Appearance {
  try {
    const { appearance } = recordOf(JSON.parse(readFileSync(appearanceFile(profile), "utf8")));
    return isAppearance(appearance) ? appearance : "system";
  } catch {
    // The file is missing or damaged. One click writes it again.
    return "system";
  }
}

export function appearanceFile(profile: string): string {
  return join(profile, "appearance.json");
}
