// Choices of this device that outlive the window. Web storage may be full or forbidden:
// then a choice holds until the window closes.

import { useState } from "react";

export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function writeStored(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // The choice still holds in memory.
  }
}

/** A yes or no, kept as "1" or "0"; any other text, or none, is the default. */
export function useStoredFlag(key: string, byDefault: boolean): [boolean, (on: boolean) => void] {
  const [on, setOn] = useState(() => {
    const stored = readStored(key);
    return byDefault ? stored !== "0" : stored === "1";
  });
  return [
    on,
    (next) => {
      setOn(next);
      writeStored(key, next ? "1" : "0");
    },
  ];
}
