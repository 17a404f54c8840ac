// Requests of the application that only a large server has a use for: phones, reports, web search.
// Each gets an answer here, because the application would take an unknown address for a fault.

import { randomUUID } from "node:crypto";
import {
  isoTime,
  optionalText,
  Refusal,
  route,
  textOf,
  type Route,
  type ServerContext,
} from "./routes.ts";
import { requirePartition } from "./sharing-access.ts";

export function routesNotOffered(server: ServerContext): Route[] {
  const { store, now } = server;
  const accepted = () => {};
  const noWeb = () => {
    throw new Refusal(501, "Web search is not configured on this account server.", "not_offered");
  };

  return [
    route("POST", "/v1/auth/push-token", accepted),
    route("DELETE", "/v1/auth/push-token", accepted),
    route("POST", "/v1/live-activities/tokens", accepted),
    route("POST", "/v1/live-activities/forget", accepted),
    // A timer's label comes as readable text, so it is neither stored nor logged.
    route("POST", "/v1/live-activities/timer", ({ account, body }) => {
      const workspace = optionalText(body, "workspace") ?? "default";
      requirePartition(server, account, optionalText(body, "owner") ?? account, workspace);
    }),

    route("POST", "/v1/reports/ai-response", ({ account, body }) => {
      textOf(body, "reason");
      textOf(body, "content");
      store.run`INSERT INTO reports VALUES (${randomUUID()}, ${account}, 'ai-response',
        ${JSON.stringify(body)}, ${isoTime(now())})`;
    }),

    route("POST", "/v1/web/search", noWeb),
    route("POST", "/v1/web/fetch", noWeb),
  ];
}
