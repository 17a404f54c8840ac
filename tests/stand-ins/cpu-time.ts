// For tests that measure work. Unlike a normal clock, it doesn't count the time in which a busy
// machine runs other programs.

/** The processor time that this thread has used so far. */
export function cpuTimeMs(): number {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1000;
}
