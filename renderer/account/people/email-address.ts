export const EXAMPLE_EMAIL = "name@example.com";

/** Checks only the form. Whether the address exists is for the server to find out. */
export function looksLikeEmail(text: string): boolean {
  return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text.trim());
}
