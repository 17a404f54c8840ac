// Chooses the model for a new conversation, and the cheapest one for tasks such as summaries.

import type { ModelInfo, ModelPolicy } from "../../shared/agent.ts";
import { canChat } from "../../shared/settings-rules.ts";

export function isNamed(model: ModelInfo, name: string): boolean {
  return model.id === name || `${model.ownedBy}/${model.id}` === name;
}

export function selectModel(models: ModelInfo[], policy: ModelPolicy = {}): string {
  const { model: name, minContextWindow, prefer = "cheapest" } = policy;
  if (name) {
    const named = models.find((model) => isNamed(model, name));
    if (!named) throw new Error(`model not available on server: ${name}`);
    return named.id;
  }

  const candidates = models.filter(
    (model) =>
      canChat(model) &&
      (minContextWindow === undefined || (model.contextWindow ?? 0) >= minContextWindow),
  );
  const score = (model: ModelInfo) =>
    prefer === "cheapest" ? -(priceOf(model) ?? Infinity) : (model.contextWindow ?? 0);
  const best = firstHighest(candidates, score);
  if (!best) throw new Error("no model satisfies the task's model policy");
  return best.id;
}

export function cheapestModelId(models: ModelInfo[]): string | null {
  const priced = models.filter((model) => canChat(model) && model.pricing);
  return firstHighest(priced, (model) => -(priceOf(model) ?? Infinity))?.id ?? null;
}

function priceOf({ pricing }: ModelInfo): number | undefined {
  return pricing ? pricing.inputPerMTok + pricing.outputPerMTok : undefined;
}

function firstHighest<T>(items: T[], score: (item: T) => number): T | undefined {
  const [first, ...rest] = items;
  if (first === undefined) return undefined;
  return rest.reduce((best, item) => (score(item) > score(best) ? item : best), first);
}
