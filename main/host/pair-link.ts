// Links that add this device to an account. They come from outside at any time, also
// before there is a page to take them, so the last one waits until it is taken.

export const PAIR_SCHEMES = ["velmora", "corvanth"];
const PAIR_URL = new RegExp(`^(${PAIR_SCHEMES.join("|")})://pair([?#/]|$)`, "i");

export function pairUrlIn(argv: string[]): string | undefined {
  return argv.map((argument) => argument.trim()).find((argument) => PAIR_URL.test(argument));
}
