import { buildIfChanged } from "../../scripts/build.ts";

/** The tests open what is built, so that must be what the sources say. */
export default async function setup(): Promise<void> {
  await buildIfChanged();
}
