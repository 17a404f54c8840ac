// A picture in a text is an address of millions of letters. What reads or compares texts letter
// by letter would take seconds for it, so it gets a copy in which one sign stands for each.

const START = /data:[\w/+.;=-]{0,99};base64,/g;
const END = /[^A-Za-z\d+/=]|$/g;
const LONG = 1000;
/** For private use, and a whole letter to whoever cuts a text in pieces. */
const SIGNS = /[\u{100000}-\u{10fffd}]/gu;
const FIRST_SIGN = 0x100000;

/** For who looks for words. */
export function withoutData(text: string): string {
  const short = new LongAddresses().shorten(text);
  return short === text ? text : short.replace(SIGNS, "");
}

export class LongAddresses {
  readonly #signs = new Map<string, string>();
  readonly #data = new Map<string, string>();

  shorten(text: string): string {
    if (!text.includes(";base64,") || text.search(SIGNS) >= 0) return text;
    let short = "";
    let done = 0;
    for (const { 0: start, index } of text.matchAll(START)) {
      const from = index + start.length;
      // Looking for its end, as one pattern could not take in so many letters.
      END.lastIndex = from;
      const to = END.exec(text)!.index;
      if (to - from < LONG) continue;
      short += text.slice(done, from) + this.#signFor(text.slice(from, to));
      done = to;
    }
    return short + text.slice(done);
  }

  restore(text: string): string {
    return this.#data.size ? text.replace(SIGNS, (sign) => this.#data.get(sign) ?? sign) : text;
  }

  #signFor(data: string): string {
    const known = this.#signs.get(data);
    if (known) return known;
    const sign = String.fromCodePoint(FIRST_SIGN + this.#signs.size);
    this.#signs.set(data, sign);
    this.#data.set(sign, data);
    return sign;
  }
}
