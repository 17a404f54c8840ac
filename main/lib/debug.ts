// ASSISTANT_DEBUG=agent,sync prints messages from these areas, with ids and numbers, but never the
// user's text or a key.

const areas = new Set((process.env.ASSISTANT_DEBUG ?? "").split(",").map((area) => area.trim()));

export function debug(area: string, line: () => string): void {
  if (areas.has(area) || areas.has("all")) {
    console.error(`[${area}] ${new Date().toISOString()} ${line()}`);
  }
}
