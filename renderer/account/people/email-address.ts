export const EXAMPLE_EMAIL = "name@example.com";

/** A plain look at the form: whether anybody reads mail there is the server's to find out. */
export function looksLikeEmail(text: string): boolean {
  return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text.trim());
}
