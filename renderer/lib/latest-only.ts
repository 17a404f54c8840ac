import { useState } from "react";

export interface LatestOnly {
  /** Call this before some work. The returned function says whether it is still the newest. */
  begin: () => () => boolean;
  /** Makes everything in progress outdated. */
  drop: () => void;
}

/**
 * Prevents a late answer from replacing a newer one:
 * `const isLatest = guard.begin(); const answer = await read(); if (isLatest()) show(answer);`
 */
export function latestOnly(): LatestOnly {
  let newest = 0;
  return {
    begin() {
      const mine = ++newest;
      return () => mine === newest;
    },
    drop() {
      newest++;
    },
  };
}

export function useLatestOnly(): LatestOnly {
  return useState(latestOnly)[0];
}
