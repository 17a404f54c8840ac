import { useState } from "react";

/**
 * Prevents a late answer from replacing a newer one:
 * `const isLatest = guard.begin(); const answer = await read(); if (isLatest()) show(answer);`
 */
export function latestOnly() {
  let newest = 0;
  return {
    /** Call this before some work. The returned function says whether it is still the newest. */
    begin: () => {
      const mine = ++newest;
      return () => mine === newest;
    },
    /** Makes everything in progress outdated. */
    drop: () => {
      newest++;
    },
  };
}

export function useLatestOnly() {
  return useState(latestOnly)[0];
}
