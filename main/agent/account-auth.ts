// The account's bearer token on requests to the account server. Model servers can be
// any address the user types in; only the account server may see the token.

export interface TokenSource {
  /** The current access token; nothing while signed out. */
  token(): Promise<string | null | undefined>;
  /** Renews the token pair. False when that failed; never fails itself. */
  refresh(): Promise<boolean>;
}

/** Whether a secret for one of the addresses may go to the other. */
export function sameOrigin(one: string, other: string): boolean {
  const origin = originOf(one);
  return origin !== undefined && origin === originOf(other);
}

/** Undefined for what is no web address: those all share the origin "null". */
function originOf(url: string): string | undefined {
  const address = URL.canParse(url) ? new URL(url) : undefined;
  return address && /^https?:$/.test(address.protocol) ? address.origin : undefined;
}

/** Sends with the current token, and once more after a 401 that a renewal can cure. */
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
