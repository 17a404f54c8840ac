// Screens whose code the window does not wait for: it comes when they are first opened, or
// before that, once the first screen stands.

import { lazy, useState, type ComponentType } from "react";

const waiting: (() => Promise<unknown>)[] = [];

/** The component that `load` will give. It is to stand inside a Suspense. */
export function later<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
): ComponentType<Props> {
  let loaded: ComponentType<Props> | undefined;
  const fetched = async () => ({ default: (loaded = await load()) });
  const Fetched = lazy(fetched);
  waiting.push(fetched);

  return function Later(props: Props) {
    // What is there already stands at once; a lazy component shows its fallback first.
    const [Screen] = useState<ComponentType<Props>>(() => loaded ?? Fetched);
    return <Screen {...props} />;
  };
}

/** Fetches the code that nobody has asked for yet, one piece at a time while the page has nothing to do. */
export async function loadTheRest(): Promise<void> {
  for (const load of waiting.splice(0)) {
    await new Promise((resolve) => requestIdleCallback(resolve));
    // Opening the screen tries again, and says what is wrong.
    await load().catch(() => {});
  }
}
