import { buildIfChanged } from "../../scripts/build.ts";
import { startLender } from "./lender.ts";

/** Builds the interface if necessary, because the tests open the built version. */
export default async function setup(): Promise<() => Promise<void>> {
  await buildIfChanged();
  return startLender();
}
