// What the user changes of a model server. A draft holds only that, and is laid over the
// server as it is when it is saved: a refresh meanwhile keeps what it brought.

import type { ModelServer, ServerModel } from "../../shared/settings.ts";

export interface ServerDraft {
  id: string;
  name: string;
  url: string;
  /** A new one; empty keeps what there is. It is never read back. */
  key: string;
  /** Context windows filled in for models that the server lists without one. */
  windows: Record<string, number | null>;
  /** The models added by hand, blank ones included. */
  manual: ServerModel[];
}

export function catalogRoutes(server: ModelServer): ServerModel[] {
  return server.models.filter((model) => model.ownedBy === "route");
}

export function draftOf({ id, name, url, models }: ModelServer): ServerDraft {
  return { id, name, url, key: "", windows: {}, manual: models.filter((model) => model.manual) };
}

export function blankModel(): ServerModel {
  return {
    id: "",
    manual: true,
    contextWindow: null,
    maxOutputTokens: null,
    pricing: null,
    cacheTtlSeconds: null,
  };
}

export function withDraft(server: ModelServer, draft: ServerDraft): ModelServer {
  const listed = server.models
    .filter((model) => !model.manual)
    .map((model) => {
      const contextWindow = draft.windows[model.id];
      return contextWindow === undefined ? model : { ...model, contextWindow };
    });
  const manual = draft.manual
    .map((model) => ({ ...model, id: model.id.trim() }))
    .filter((model) => model.id);
  return {
    ...server,
    name: draft.name.trim() || server.name,
    url: draft.url.trim(),
    models: [...listed, ...manual],
  };
}

export function newServerId(): string {
  const letters = Array.from({ length: 7 }, () => Math.floor(Math.random() * 36).toString(36));
  return `srv-${letters.join("")}`;
}
