import type { AssistantBridge } from "../../bridge/api.ts";

declare global {
  // The shell puts it there before the page's first script runs.
  var assistant: AssistantBridge;
}
