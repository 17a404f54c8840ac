// Adds what the engine lacks but most scripts use: web addresses, timers, and numbers and dates in
// the user's language. The host is asked for these, but a script gets access to nothing by it.

const URL_PARTS = [
  "href",
  "protocol",
  "username",
  "password",
  "host",
  "hostname",
  "port",
  "pathname",
  "search",
  "hash",
] as const;

/** The methods that a script may use, for each class. */
const INTL = {
  Collator: ["compare", "resolvedOptions"],
  DateTimeFormat: ["format", "formatRange", "formatToParts", "resolvedOptions"],
  ListFormat: ["format"],
  NumberFormat: ["format", "formatToParts", "resolvedOptions"],
  PluralRules: ["select"],
  RelativeTimeFormat: ["format"],
} as const;

const LOCALE_METHODS = ["toLocaleString", "toLocaleDateString", "toLocaleTimeString"] as const;

/**
 * EVERYDAY_SOURCE wraps each of these. The engine's own result stands unless the zone's offset
 * differs between one day before and two days after. Around 14 March 2027 in New York these are
 * 300 and 240 minutes, so the host is asked.
 */
const DATE_SETTERS = [
  "setFullYear",
  "setMonth",
  "setDate",
  "setHours",
  "setMinutes",
  "setSeconds",
  "setMilliseconds",
] as const;

type Answers = Record<string, (...args: never[]) => unknown>;

const answers: Answers = {
  url(href: string, base: string | null, changes: Record<string, string>) {
    const url = new URL(href, base ?? undefined);
    // Goes through the known parts, not the keys that were sent, so other keys are ignored. For
    // many bad values, such as the port "x", the URL setters leave the address as it is, but a bad
    // href throws.
    for (const part of URL_PARTS) if (Object.hasOwn(changes, part)) url[part] = changes[part]!;
    return {
      ...Object.fromEntries(URL_PARTS.map((part) => [part, url[part]])),
      origin: url.origin,
    };
  },
  // Gives pairs instead of an object, so that repeated names and their order survive: "x=1&x=2"
  // becomes [["x", "1"], ["x", "2"]].
  query: (init: string | [string, string][] | Record<string, string>) => [
    ...new URLSearchParams(init),
  ],
  queryText: (pairs: [string, string][]) => new URLSearchParams(pairs).toString(),
  // Makes a new formatter for each call, because none is kept on the host between questions. So
  // the script's side sends the language and options along with the arguments every time.
  intl(name: keyof typeof INTL, method: string, setup: unknown[], args: unknown[]) {
    // Both names are checked before anything is looked up on the real Intl. hasOwn keeps out
    // inherited names such as "toString", and the list keeps out methods such as "constructor".
    if (!Object.hasOwn(INTL, name) || !(INTL[name] as readonly string[]).includes(method)) {
      throw new Error(`Intl.${name} has no ${method}`);
    }
    const made = Reflect.construct(Intl[name], asGiven(setup)) as Record<
      string,
      (...args: unknown[]) => unknown
    >;
    // NaN and the infinities arrive as texts, since JSON would make them null. NumberFormat reads
    // "NaN" as a number again and shows "NaN", while DateTimeFormat throws an error about an
    // invalid time.
    return made[method]!(...args);
  },
  // Asked only for pairs that the script's side can't decide. It settles "apple" and "banana" by
  // their first different letters, but "Äpfel" or the numeric option leads here.
  compare: (a: string, b: string, setup: unknown[]) => a.localeCompare(b, ...asGiven(setup)),
  // Takes one text, or separate numbers from the year on, and reads them in the host's time zone.
  // An invalid date gives NaN, which becomes null in JSON, and the script's side then keeps its
  // own result.
  date: (args: [string]) => new Date(...args).getTime(),
  // Applies the setter to the time before the change, because the engine's result may be an hour
  // off. From 06:00 on 13 March 2027 in New York (11:00 UTC), setDate(14) gives 06:00 again, which
  // is now 10:00 UTC.
  setDate(method: (typeof DATE_SETTERS)[number], timeMs: number | null, args: [number]) {
    if (!DATE_SETTERS.includes(method)) return undefined;
    // Null stands for an invalid date. As new Date(null) would be in 1970, it is made NaN again;
    // setFullYear can still turn that into a valid date.
    return new Date(timeMs ?? Number.NaN)[method](...args);
  },
  locale(method: (typeof LOCALE_METHODS)[number], timeMs: number, setup: unknown[]) {
    if (!LOCALE_METHODS.includes(method)) return undefined;
    return new Date(timeMs)[method](...asGiven(setup));
  },
};

/** Language and options. Undefined means the user's own language, but arrives as null. */
const asGiven = (setup: unknown[]) => setup.map((part) => part ?? undefined) as [];

/**
 * Turns a question, a JSON list with the name first, into JSON text with either a value or an
 * error. Only text crosses, so no object or function of the host gets to the script.
 */
export function answerEveryday(question: string): string {
  const [name, ...args] = JSON.parse(question) as [string, ...never[]];
  try {
    // A name that isn't in the table gives null, and inherited names such as "toString" count as
    // missing too.
    return JSON.stringify({ value: Object.hasOwn(answers, name) ? answers[name]!(...args) : null });
  } catch (error) {
    return JSON.stringify({ error: error instanceof Error ? error.message : String(error) });
  }
}

/**
 * The text of a function for the engine, which works with the four functions it is given. As this
 * is a template literal, the lists above are filled in here, and a backslash or backtick in the
 * script would need escaping. Each URL holds the parts from the host's last answer; its
 * searchParams write back through onChange, and setting a part drops them so that they are read
 * anew. clearTimeout only removes the number from timers: the wait still ends, but delete then
 * returns false and run isn't called.
 */
export const EVERYDAY_SOURCE = `(askHost, wait, show, unawaited) => {
  const { parse, stringify } = JSON;
  const ask = (...question) => {
    const { value, error } = parse(askHost(stringify(question)));
    if (error !== undefined) throw new TypeError(error);
    return value;
  };

  class URLSearchParams {
    #pairs;
    #onChange;
    constructor(init = "", onChange = () => {}) {
      const isList = typeof init === "object" && init !== null && Symbol.iterator in init;
      this.#pairs = ask("query", isList ? [...init] : typeof init === "object" ? init : String(init));
      this.#onChange = onChange;
    }
    #change(pairs) { this.#pairs = pairs; this.#onChange(this.toString()); }
    get size() { return this.#pairs.length; }
    append(name, value) { this.#change([...this.#pairs, [String(name), String(value)]]); }
    delete(name) { this.#change(this.#pairs.filter(([known]) => known !== String(name))); }
    get(name) { return this.getAll(name)[0] ?? null; }
    getAll(name) { return this.#pairs.filter(([known]) => known === String(name)).map(([, value]) => value); }
    has(name) { return this.getAll(name).length > 0; }
    set(name, value) {
      const at = this.#pairs.findIndex(([known]) => known === String(name));
      const others = this.#pairs.filter(([known]) => known !== String(name));
      others.splice(at < 0 ? others.length : at, 0, [String(name), String(value)]);
      this.#change(others);
    }
    sort() { this.#change(this.#pairs.toSorted(([a], [b]) => (a < b ? -1 : a > b ? 1 : 0))); }
    forEach(each) { for (const [name, value] of this.#pairs) each(value, name, this); }
    keys() { return this.#pairs.map(([name]) => name).values(); }
    values() { return this.#pairs.map(([, value]) => value).values(); }
    entries() { return this.#pairs.map((pair) => [...pair]).values(); }
    [Symbol.iterator]() { return this.entries(); }
    toString() { return ask("queryText", this.#pairs); }
  }

  class URL {
    #parts;
    #params;
    constructor(href, base) { this.#parts = ask("url", String(href), base === undefined ? null : String(base), {}); }
    static canParse(href, base) { return URL.parse(href, base) !== null; }
    static parse(href, base) { try { return new URL(href, base); } catch { return null; } }
    get origin() { return this.#parts.origin; }
    get searchParams() {
      this.#params ??= new URLSearchParams(this.search, (search) => this.#set("search", search));
      return this.#params;
    }
    #set(part, value) { this.#parts = ask("url", this.href, null, { [part]: String(value) }); }
    toString() { return this.href; }
    toJSON() { return this.href; }
    static {
      for (const part of ${JSON.stringify(URL_PARTS)}) {
        Object.defineProperty(URL.prototype, part, {
          get() { return this.#parts[part]; },
          set(value) { this.#set(part, value); this.#params = undefined; },
        });
      }
    }
  }

  // In JSON these would become null, which is formatted as 0 or as the year 1970.
  const plain = (given) => {
    const value = given instanceof Date ? given.getTime() : given;
    return [undefined, NaN, Infinity, -Infinity].includes(value) ? String(value) : value;
  };
  const Intl = {};
  for (const [name, methods] of Object.entries(${JSON.stringify(INTL)})) {
    Intl[name] = function (...setup) {
      const made = new.target ? this : Object.create(Intl[name].prototype);
      for (const method of methods) {
        made[method] = (...args) => {
          // Without an argument, the present time is formatted.
          const given = name === "DateTimeFormat" && method.startsWith("format") && args[0] === undefined ? [Date.now()] : args;
          return ask("intl", name, method, setup, given.map(plain));
        };
      }
      return made;
    };
  }
  for (const method of ${JSON.stringify(LOCALE_METHODS)}) {
    Date.prototype[method] = function (...setup) {
      return Number.isNaN(this.getTime()) ? "Invalid Date" : ask("locale", method, this.getTime(), setup);
    };
  }
  // Near a clock change, the engine's local times may be an hour off. Asking the host is slow, so
  // it is only asked for those days.
  const EngineDate = Date;
  const offsetOn = (day) => new EngineDate(day * 864e5).getTimezoneOffset();
  const nearChange = new Map();
  const isNearChange = (timeMs) => {
    if (Number.isNaN(timeMs)) return false;
    const day = Math.floor(timeMs / 864e5);
    if (!nearChange.has(day)) nearChange.set(day, offsetOn(day - 1) !== offsetOn(day + 2));
    return nearChange.get(day);
  };
  const isLocal = (args) => args.length > 1 || (typeof args[0] === "string" && !args[0].endsWith("Z"));
  const checked = (timeMs, args) =>
    isLocal(args) && isNearChange(timeMs) ? ask("date", args.length > 1 ? args.map(Number) : args) ?? timeMs : timeMs;
  const parseDate = Date.parse;
  Date.parse = (text) => checked(parseDate(text), [text]);
  for (const method of ${JSON.stringify(DATE_SETTERS)}) {
    const set = Date.prototype[method];
    Date.prototype[method] = function (...args) {
      const beforeMs = this.getTime();
      const timeMs = set.apply(this, args);
      return isNearChange(timeMs) ? this.setTime(ask("setDate", method, beforeMs, args.map(Number)) ?? timeMs) : timeMs;
    };
  }
  Date.prototype.constructor = new Proxy(Date, {
    construct(_, args, target) {
      const date = Reflect.construct(EngineDate, args, target);
      if (isLocal(args)) date.setTime(checked(date.getTime(), args));
      return date;
    },
  });
  show("Date", Date.prototype.constructor);

  Number.prototype.toLocaleString = function (...setup) {
    return ask("intl", "NumberFormat", "format", setup, [plain(Number(this))]);
  };
  // The engine would sort "Zoo" before "apple". Asking the host about each pair is slow, and most
  // texts differ first in a plain letter or digit.
  const isPlain = (sign) => (sign >= "a" && sign <= "z") || (sign >= "0" && sign <= "9");
  String.prototype.localeCompare = function (other, ...setup) {
    const one = String(this), two = String(other);
    if (one === two) return 0;
    const a = one.toLowerCase(), b = two.toLowerCase();
    let at = 0;
    while (at < a.length && a[at] === b[at]) at++;
    if (isPlain(a[at]) && isPlain(b[at]) && !setup[1]?.numeric) return a[at] < b[at] ? -1 : 1;
    return ask("compare", one, two, setup);
  };

  const timers = new Set();
  let lastTimer = 0;
  const setTimeout = (run, delayMs = 0, ...args) => {
    const timer = ++lastTimer;
    timers.add(timer);
    unawaited(wait(Number(delayMs) || 0).then(() => timers.delete(timer) && run(...args)));
    return timer;
  };
  const clearTimeout = (timer) => void timers.delete(timer);
  for (const [name, value] of Object.entries({ URL, URLSearchParams, Intl, setTimeout, clearTimeout })) show(name, value);
}`;

/**
 * These types are written by hand and have to follow EVERYDAY_SOURCE. Values are often any because
 * the classes apply String to them, and origin is readonly because it has no setter there.
 */
export const EVERYDAY_DECLARATIONS = `declare class URL {
  constructor(url: any, base?: any);
  static canParse(url: any, base?: any): boolean;
  static parse(url: any, base?: any): URL | null;
  href: string; protocol: string; username: string; password: string; host: string; hostname: string;
  port: string; pathname: string; search: string; hash: string;
  readonly origin: string; readonly searchParams: URLSearchParams;
  toString(): string; toJSON(): string;
}
declare class URLSearchParams {
  constructor(init?: any);
  readonly size: number;
  append(name: string, value: any): void; delete(name: string): void; get(name: string): string | null;
  getAll(name: string): string[]; has(name: string): boolean; set(name: string, value: any): void;
  sort(): void; forEach(each: (value: string, name: string) => void): void;
  keys(): IterableIterator<string>; values(): IterableIterator<string>;
  entries(): IterableIterator<[string, string]>; [Symbol.iterator](): IterableIterator<[string, string]>;
  toString(): string;
}
declare function setTimeout(run: (...args: any[]) => void, delayMs?: number, ...args: any[]): number;
declare function clearTimeout(timer?: number): void;
`;
