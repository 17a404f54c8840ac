// Components whose code is loaded when they are first shown, or after the first screen is complete.

import { lazy, useState, type ComponentType } from "react";

const waiting: (() => Promise<unknown>)[] = [];

/** The component that `load` returns. It must be inside a Suspense. */
export function later<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
): ComponentType<Props> {
  let loaded: ComponentType<Props> | undefined;
  const fetched = async () => ({ default: (loaded = await load()) });
  const Fetched = lazy(fetched);
  waiting.push(fetched);

  return function Later(props: Props) {
    // A lazy component would show its fallback for a moment, even if its code is there.
    const [Screen] = useState<ComponentType<Props>>(() => loaded ?? Fetched);
    return <Screen {...props} />;
  };
}

/** Loads the remaining code, one piece after another, while the page has nothing else to do. */
export async function loadTheRest(): Promise<void> {
  for (const load of waiting.splice(0)) {
    await new Promise((resolve) => requestIdleCallback(resolve));
    // If this fails, opening the screen tries again and shows the error.
    await load().catch(() => {});
  }
}
