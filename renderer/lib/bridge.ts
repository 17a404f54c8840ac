// The object `assistant` exists before any script of the page runs, so screens call it directly.

import { useEffect, useEffectEvent } from "react";
import type { AssistantBridge } from "../../bridge/api.ts";
import type { BackendEvent, BackendEventOf, BackendEventType } from "../../bridge/events.ts";

declare global {
  var assistant: AssistantBridge;
}

export function onBridgeEvent<Type extends BackendEventType>(
  types: readonly Type[],
  listener: (event: BackendEventOf<Type>) => void,
): () => void {
  const wanted: readonly string[] = types;
  return assistant.onEvent((event: BackendEvent) => {
    if (wanted.includes(event.type)) listener(event as BackendEventOf<Type>);
  });
}

/** Listens as long as the component exists. The listener may be a new function each time. */
export function useBridgeEvent<Type extends BackendEventType>(
  types: readonly Type[],
  listener: (event: BackendEventOf<Type>) => void,
): void {
  const onEvent = useEffectEvent(listener);
  const key = types.join(" ");
  useEffect(() => onBridgeEvent(key.split(" ") as Type[], (event) => onEvent(event)), [key]);
}
