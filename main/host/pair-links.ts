// Links that add this device to an account. One may be opened before there is a page, so the last
// one is kept until the page asks for it.

import type { DesktopShell } from "../shell/types.ts";

export const PAIR_SCHEMES = ["velmora", "corvanth"];
const PAIR_URL = new RegExp(`^(${PAIR_SCHEMES.join("|")})://pair([?#/]|$)`, "i");

export class PairLinks {
  #waiting: string | undefined;
  readonly #shell: Pick<DesktopShell, "on" | "windows">;

  constructor(shell: Pick<DesktopShell, "on" | "windows">, argv: string[]) {
    this.#shell = shell;
    this.#waiting = pairUrlIn(argv);
    shell.on("open-url", (url) => void this.#receive([url]));
    shell.on("second-launch", (argv) => {
      if (!this.#receive(argv)) shell.windows()[0]?.focus();
    });
  }

  get waiting(): string | undefined {
    return this.#waiting;
  }

  take(): string | null {
    const link = this.#waiting ?? null;
    this.#waiting = undefined;
    return link;
  }

  #receive(argv: string[]): boolean {
    const url = pairUrlIn(argv);
    if (!url) return false;
    this.#waiting = url;
    const window = this.#shell.windows()[0];
    window?.focus();
    window?.send({ type: "pair-link", url });
    return true;
  }
}

function pairUrlIn(argv: string[]): string | undefined {
  return argv.map((argument) => argument.trim()).find((argument) => PAIR_URL.test(argument));
}
