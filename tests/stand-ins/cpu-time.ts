// For tests of how much work something is. Unlike the clock on the wall it stands still
// while a busy machine gives the processor to others.

/** What this thread has used of the processor so far. */
export function cpuTimeMs(): number {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1000;
}
