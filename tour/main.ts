// The tips page. It runs in a frame over the application and can't reach the host. The only message
// it ever sends is that the user has closed it.

import { TOUR_DONE } from "../shared/tour.ts";
import { tour } from "./carousel.ts";
import { ASSISTANT_TIPS } from "./clips/assistant.ts";
import { DEVICE_TIPS } from "./clips/devices.ts";
import { TAG_ORDER } from "./clips/todos.ts";
import { WORKSPACE_TIPS } from "./clips/workspaces.ts";
import "./tips.css";
import "./mockup.css";

const root = document.getElementById("tour");
if (root) {
  const query = new URLSearchParams(location.search);
  tour(root, [...WORKSPACE_TIPS, ...ASSISTANT_TIPS, TAG_ORDER, ...DEVICE_TIPS], {
    first: query.get("first") === "1",
    dark: query.get("dark") === "1",
    onDone: () => parent.postMessage({ type: TOUR_DONE }, "*"),
  });
}
