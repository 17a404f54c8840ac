// The user's changes to a model server. They are applied to the server as it is when they are
// saved, so that the result of a refresh isn't lost.

import type { ModelServer, ServerModel } from "../../shared/settings.ts";

export interface ServerDraft {
  id: string;
  name: string;
  url: string;
  /** A new key. If empty, the old one stays. It is never shown again. */
  key: string;
  /** The sizes of the context windows that the user has entered for models without one. */
  windows: Record<string, number | null>;
  /** The models that the user has added by hand, including empty rows. */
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
