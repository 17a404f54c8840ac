// What a user starts. Loading takes a third of the time when the code was compiled by an
// earlier run, so that is settled before anything large is loaded.

import { readFileSync } from "node:fs";
import { enableCompileCache } from "node:module";
import { join } from "node:path";
import { profileFolder } from "./host/profile-folder.ts";

const folder = join(import.meta.dirname, "..");
const manifest = JSON.parse(readFileSync(join(folder, "package.json"), "utf8")) as {
  version: string;
  packaged?: boolean;
  updateKey?: string;
};
const profile = profileFolder(manifest.packaged === true);
enableCompileCache(join(profile, "compiled"));

const { runApplication } = await import("./application.ts");
await runApplication({ folder, profile, ...manifest });
process.exit();
