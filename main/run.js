// What a user starts. It is plain JavaScript because taking the types out of this first
// file would load a compiler; everything after it comes as an earlier run compiled it.

import { enableCompileCache } from "node:module";
import { join } from "node:path";

const folder = join(import.meta.dirname, "..");
enableCompileCache(join(folder, "node_modules/.cache/compiled"));

const { runApplication } = await import("./application.ts");
await runApplication(folder);
process.exit();
