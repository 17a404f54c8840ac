/** What the test under way must end, such as screens with timers. The set-up of each file does it. */
export const leftovers: (() => unknown)[] = [];
