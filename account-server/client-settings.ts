// The environment variables that point the application at this server.

export function clientSettings(url: string): Record<string, string> {
  return { ASSISTANT_SERVER_URL: url, ASSISTANT_ASKS_ADDRESS: "1" };
}

/** The same for an address that the user has typed. Undefined if it leads to another computer. */
export function localClientSettings(address: string): Record<string, string> | undefined {
  const url = URL.parse(address.includes("://") ? address : `http://${address}`);
  return url && ["127.0.0.1", "localhost"].includes(url.hostname)
    ? clientSettings(url.origin)
    : undefined;
}
