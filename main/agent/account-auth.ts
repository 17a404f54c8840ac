// Adds the account's token to requests to the account server. The user can enter any address as a
// model server, and only the account server may see the token.

export interface TokenSource {
  /** The current access token; null while signed out. */
  token(): Promise<string | null | undefined>;
  /** Gets new tokens. Returns false if that failed, and never throws. */
  refresh(): Promise<boolean>;
}

/** Whether both addresses are on the same server, so that a secret for one may go to the other. */
export function sameOrigin(one: string, other: string): boolean {
  const origin = originOf(one);
  return origin !== undefined && origin === originOf(other);
}

/** Undefined if it isn't a web address: such addresses all have the same origin, "null". */
function originOf(url: string): string | undefined {
  const address = URL.canParse(url) ? new URL(url) : undefined;
  return address && /^https?:$/.test(address.protocol) ? address.origin : undefined;
}

export async function sendAuthorized(
  auth: TokenSource | undefined,
  send: (headers: Record<string, string>) => Promise<Response>,
): Promise<Response> {
  const response = await send(bearer(await auth?.token()));
  if (response.status !== 401 || !auth || !(await auth.refresh())) return response;
  response.body?.cancel().catch(() => {});
  return send(bearer(await auth.token()));
}

export function bearer(token: string | null | undefined): Record<string, string> {
  return token ? { authorization: `Bearer ${token}` } : {};
}
