// Changes the settings of a workspace, for its screens and for the assistant. In the window, one letter
// or arrow key is enough to choose another model, and the assistant may take any for a better one.

import type { ActionRequest } from "../../shared/grants.ts";
import { isAnsweredBy } from "../../shared/settings-rules.ts";
import type { Settings } from "../../shared/settings.ts";
import type { SettingsStore } from "../workspaces/settings-store.ts";
import { ACCOUNT_SERVER_URL } from "./environment.ts";

const LET_SERVER_ANSWER: ActionRequest = {
  title: "Let the account server answer?",
  text: "The server of your account then reads this chat, and what the assistant reads for it in this workspace. Until now, it was kept out here.",
  action: "Let it answer",
};

/** Returns undefined if the user doesn't want the account server to answer. */
export async function changeSettings(
  store: SettingsStore,
  patch: Partial<Settings>,
  ask: (question: ActionRequest) => Promise<boolean>,
): Promise<Settings | undefined> {
  const isServers = (settings: Settings) => isAnsweredBy(ACCOUNT_SERVER_URL, settings);
  const before = store.get();
  const isNews = !isServers(before) && isServers({ ...before, ...patch });
  return isNews && !(await ask(LET_SERVER_ANSWER)) ? undefined : store.update(patch);
}
