import { buildIfChanged } from "../../scripts/build.ts";

/** Builds the interface if necessary, because the tests open the built version. */
export default async function setup(): Promise<void> {
  await buildIfChanged();
}
