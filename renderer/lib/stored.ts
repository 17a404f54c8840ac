// Settings of this device. If the browser can't store them, they are valid until it closes.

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
    // The setting is still kept in memory.
  }
}

/** A yes or no, stored as "1" or "0". Any other text means the default. */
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
