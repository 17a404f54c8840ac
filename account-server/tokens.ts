// Tokens that need no table. Each refresh of a session begins a new generation of its tokens. The
// refresh token before the current one still works and gets the current pair again, so that a lost
// answer never costs a device its session.

import { createHmac, timingSafeEqual } from "node:crypto";

export interface AccessClaim {
  device: string;
  expiresMs: number;
}

export interface RefreshClaim {
  device: string;
  generation: number;
}

export function accessToken(secret: string, { device, expiresMs }: AccessClaim): string {
  return sign(secret, `access.${device}.${expiresMs}`);
}

export function readAccessToken(secret: string, token: string): AccessClaim | undefined {
  const [device, expires] = open(secret, "access", token) ?? [];
  return device ? { device, expiresMs: Number(expires) } : undefined;
}

export function refreshToken(secret: string, { device, generation }: RefreshClaim): string {
  return sign(secret, `refresh.${device}.${generation}`);
}

export function readRefreshToken(secret: string, token: string): RefreshClaim | undefined {
  const [device, generation] = open(secret, "refresh", token) ?? [];
  return device ? { device, generation: Number(generation) } : undefined;
}

/** Letters, digits, "-", "_" and "." only: access tokens also travel as a socket's subprotocol. */
function sign(secret: string, content: string): string {
  return `${content}.${createHmac("sha256", secret).update(content).digest("base64url")}`;
}

function open(secret: string, kind: string, token: string): string[] | undefined {
  const content = token.slice(0, Math.max(0, token.lastIndexOf(".")));
  if (!sameText(sign(secret, content), token)) return undefined;
  const [found, ...parts] = content.split(".");
  return found === kind ? parts : undefined;
}

/** Compares two texts. The time that this takes doesn't tell how much of them is equal. */
export function sameText(one: string, other: string): boolean {
  const [a, b] = [Buffer.from(one), Buffer.from(other)];
  return a.length === b.length && timingSafeEqual(a, b);
}
