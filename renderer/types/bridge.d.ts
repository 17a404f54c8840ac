import type { AssistantBridge } from "../../bridge/api.ts";

declare global {
  // It is created before the page's first script runs.
  var assistant: AssistantBridge;
}
