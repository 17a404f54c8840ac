// Finds models in the list of a server, such as the cheapest one for summaries.

import type { ModelInfo } from "../../shared/agent.ts";
import { canChat } from "../../shared/settings-rules.ts";

export function isNamed(model: ModelInfo, name: string): boolean {
  return model.id === name || `${model.ownedBy}/${model.id}` === name;
}

/** Null if no model has a price. */
export function cheapestModelId(models: ModelInfo[]): string | null {
  const priced = models.flatMap((model) =>
    canChat(model) && model.pricing
      ? [{ id: model.id, price: model.pricing.inputPerMTok + model.pricing.outputPerMTok }]
      : [],
  );
  return priced.sort((a, b) => a.price - b.price)[0]?.id ?? null;
}
