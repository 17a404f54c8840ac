/*
 * Builds the options for choosing a model, with labels that explain themselves. `modelOptions`
 * takes what the server offers and, if the selection isn't among it, puts the selection in front
 * with a reason.
 */
import type { LocalModelRow, ModelServer, ServerModel } from "../../shared/settings.ts";
import { hasRoutes, offeredModels } from "../../shared/settings-rules.ts";

export function selectedModelId(modelId: string): string {
  // An empty id means that nothing was chosen, which counts as "auto".
  return modelId || "auto";
}

export function routeDisplayLabels(model: ServerModel): string[] {
  // A list of one or none, so that it can be spread into the parts of a label.
  return model.displayContext?.trim() ? [model.displayContext] : [];
}

/** Whether the server's list is known and no longer contains the selected model. */
function isDanglingSelection(server: ModelServer | undefined, modelId: string): boolean {
  // An empty list proves nothing about the model, so it doesn't count as gone.
  if (!server?.models.length) return false;
  return !offeredModels(server).some((model) => model.id === selectedModelId(modelId));
}

/**
 * The selected route is always among the options. While the server's routes aren't known, `unloaded` is
 * added to its name.
 */
export function modelOptions(
  server: ModelServer | undefined,
  modelId: string,
  unloaded = "refresh to load routes",
): { id: string; label: string }[] {
  const selected = selectedModelId(modelId);
  const offered = offeredModels(server);
  const options = offered.map((model) => ({
    id: model.id,
    label: [model.id, ...routeDisplayLabels(model)].join(" · "),
  }));
  if (options.some((option) => option.id === selected)) return options;
  const [first] = offered;
  // Without routes, "auto" names the first model offered, as in "auto · raw".
  if (selected === "auto" && first && !hasRoutes(server)) {
    return [{ id: selected, label: `${selected} · ${first.id}` }, ...options];
  }

  // An empty `unloaded` leaves just the name.
  const reason = isDanglingSelection(server, modelId) ? "not on this server" : unloaded;
  const label = reason ? `${selected} · ${reason}` : selected;
  return [{ id: selected, label }, ...options];
}

export function localModelOption({ id, label, sizeBytes, ready }: LocalModelRow) {
  return { id, label: `${label} · ${fmtSize(sizeBytes)}${ready ? "" : " · not downloaded"}` };
}

export function fmtSize(bytes: number): string {
  return bytes >= 1e9 ? `${(bytes / 1e9).toFixed(1)} GB` : `${Math.round(bytes / 1e6)} MB`;
}
