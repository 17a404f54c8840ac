import { useState } from "react";

export interface LatestOnly {
  /** Begins a piece of work; the answer tells, later, whether it is still the newest. */
  begin: () => () => boolean;
  /** Makes whatever is under way outdated. */
  drop: () => void;
}

/**
 * Keeps a late answer from replacing a newer one:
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
