// The tips page. It runs in a frame over the application and can't reach the host. The only message
// it ever sends is that the user has closed it.

import { TOUR_DONE } from "../shared/tour.ts";
import { tour } from "./carousel.ts";
import "./clips/workspaces.ts";
import "./clips/todos.ts";
import "./clips/assistant.ts";
import "./clips/devices.ts";
import "./tips.css";
import "./mockup.css";

const TOUR = [
  "ws-what.desktop",
  "ws-create.desktop",
  "ws-invite.both",
  "ws-private.how",
  "ai-recipe.desktop",
  "ai-shopping.desktop",
  "ai-week.desktop",
  "todo-tag-order.both",
  "cal-connect.how",
  "dev-approve.both",
];

const root = document.getElementById("tour");
if (root) {
  const query = new URLSearchParams(location.search);
  const dark = query.get("dark");
  tour(root, {
    ids: TOUR,
    first: query.get("first") === "1",
    ...(dark !== null && { dark: dark === "1" }),
    onDone: () => parent.postMessage({ type: TOUR_DONE }, "*"),
  });
}
