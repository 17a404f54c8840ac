// The page's way to the host. `assistant` is there before any script of the page runs;
// screens call its methods by that name and listen to the host's events through here.

import { useEffect, useEffectEvent } from "react";
import type { AssistantBridge } from "../../bridge/api.ts";
import type { BackendEvent, BackendEventOf, BackendEventType } from "../../bridge/events.ts";

declare global {
  var assistant: AssistantBridge;
}

/** Calls the listener for these kinds of event; gives the way to stop. */
export function onBridgeEvent<Type extends BackendEventType>(
  types: readonly Type[],
  listener: (event: BackendEventOf<Type>) => void,
): () => void {
  const wanted: readonly string[] = types;
  return assistant.onEvent((event: BackendEvent) => {
    if (wanted.includes(event.type)) listener(event as BackendEventOf<Type>);
  });
}

/** The same for the life of a component; the listener may be a new function on every draw. */
export function useBridgeEvent<Type extends BackendEventType>(
  types: readonly Type[],
  listener: (event: BackendEventOf<Type>) => void,
): void {
  const onEvent = useEffectEvent(listener);
  const key = types.join(" ");
  useEffect(() => onBridgeEvent(key.split(" ") as Type[], (event) => onEvent(event)), [key]);
}
