import { join } from "node:path";
import { rolldown } from "rolldown";

const ROOT = join(import.meta.dirname, "../..");
/** The host starts these from its own folder, so nothing imports them. */
const THREADS = [
  "main/sandbox/engine-thread.ts",
  "main/sandbox/type-check-thread.ts",
  "main/sync/engine/document-thread.ts",
  "main/sync/records/record-thread.ts",
];

/**
 * The tests start hundreds of hosts. To load one from a few built files takes half as long as from
 * its 400 sources.
 */
export default async function setup(): Promise<void> {
  const bundle = await rolldown({
    cwd: ROOT,
    input: ["tests/stand-ins/host-process.ts", ...THREADS],
    platform: "node",
    // Packages and Node's own modules are loaded from where they are.
    external: /^[a-z@]/,
  });
  // This folder is as deep as that of host-process.ts, whose paths begin with its own.
  await bundle.write({ dir: join(ROOT, ".cache/host"), chunkFileNames: "[name].js" });
  await bundle.close();
  process.env.BUILT_HOST = join(ROOT, ".cache/host/host-process.js");
}
