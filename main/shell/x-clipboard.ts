// Under X a copy stays with the program that it was made in, and the browser stands still while it
// fetches a large one. So we ask for it ourselves, in four requests of the core protocol. A helper
// program would do as well, but starting one holds the host up the longer the more memory it has.

import { readFile } from "node:fs/promises";
import { connect, type Socket } from "node:net";
import { homedir, hostname } from "node:os";
import { join } from "node:path";

/** The program that the copy was made in may never hand it over. */
const SILENCE_LIMIT_MS = 5_000;
/** The protocol counts in words of four bytes. */
const PART_WORDS = 32_768;

const REQUEST = { createWindow: 1, internAtom: 16, getProperty: 20, convertSelection: 24 };
const MESSAGE = { error: 0, reply: 1, propertyNotify: 28, selectionNotify: 31 };
const COOKIE = "MIT-MAGIC-COOKIE-1";

/** What the clipboard holds of this type, in parts; none where there is no such copy, or no X. */
export async function readXClipboard(type: string, environment = process.env): Promise<Buffer[]> {
  const display = /^:(\d+)/.exec(environment.DISPLAY ?? "")?.[1];
  // Under Wayland the clipboard of X may hold an older copy.
  if (!display || environment.WAYLAND_DISPLAY) return [];
  const cookie = await cookieFor(display, environment);
  using x = new Connection(`/tmp/.X11-unix/X${display}`);
  const window = await x.open(cookie);
  const wanted = await x.atom(type);
  const inSeveralGoes = await x.atom("INCR");

  // The copy is put into a property of our window, which goes by the name of its type.
  x.send(REQUEST.convertSelection, 0, words(window, await x.atom("CLIPBOARD"), wanted, wanted, 0));
  const isRefused = (await x.next(MESSAGE.selectionNotify)).readUInt32LE(20) === 0;
  if (isRefused) return [];
  const first = await x.take(window, wanted);
  if (first.type !== inSeveralGoes) return first.parts;

  // Taking one go asks for the next; the last is empty.
  for (const parts: Buffer[] = []; ;) {
    const isDeletion = (await x.next(MESSAGE.propertyNotify))[16] === 1;
    if (isDeletion) continue;
    const go = await x.take(window, wanted);
    if (!go.parts.length) return parts;
    parts.push(...go.parts);
  }
}

class Connection {
  readonly #socket: Socket;
  readonly #arriving: AsyncIterator<Buffer, undefined>;
  #unread = Buffer.of();

  constructor(path: string) {
    this.#socket = connect(path).setTimeout(SILENCE_LIMIT_MS);
    this.#socket.on("timeout", () => this.#socket.destroy(new Error("Nobody answers.")));
    this.#arriving = this.#socket[Symbol.asyncIterator]();
  }

  /** Answers a window that nobody sees, and whose properties we hear of. */
  async open(cookie: Buffer | undefined): Promise<number> {
    const [name, secret] = cookie ? [Buffer.from(COOKIE), cookie] : [Buffer.of(), Buffer.of()];
    // Low bytes first, version 11.
    const hello = words(pair(0x6c, 11), pair(0, name.length), secret.length);
    this.#socket.write(Buffer.concat([hello, padded(name), padded(secret)]));
    const head = await this.#read(8);
    if (head[0] !== 1) throw new Error("The display does not let us in.");
    const setup = await this.#read(head.readUInt16LE(6) * 4);
    const window = setup.readUInt32LE(4);
    const [vendorBytes, formats] = [setup.readUInt16LE(16), setup[21]!];
    const root = setup.readUInt32LE(32 + Math.ceil(vendorBytes / 4) * 4 + formats * 8);

    const [size, inputOnly, hasEvents, ofProperties] = [pair(1, 1), pair(0, 2), 1 << 11, 1 << 22];
    const shape = words(window, root, 0, size, inputOnly, 0, hasEvents, ofProperties);
    this.send(REQUEST.createWindow, 0, shape);
    return window;
  }

  async atom(name: string): Promise<number> {
    this.send(
      REQUEST.internAtom,
      0,
      Buffer.concat([words(name.length), padded(Buffer.from(name))]),
    );
    return (await this.next(MESSAGE.reply)).readUInt32LE(8);
  }

  /** Reads a property, which is deleted with its last part. */
  async take(window: number, property: number): Promise<{ type: number; parts: Buffer[] }> {
    for (const parts: Buffer[] = []; ;) {
      const from = parts.length * PART_WORDS;
      this.send(REQUEST.getProperty, 1, words(window, property, 0, from, PART_WORDS));
      const reply = await this.next(MESSAGE.reply);
      const bytes = (reply.readUInt32LE(16) * reply[1]!) / 8;
      if (bytes) parts.push(reply.subarray(32, 32 + bytes));
      if (reply.readUInt32LE(12) === 0) return { type: reply.readUInt32LE(8), parts };
    }
  }

  send(request: number, flag: number, body: Buffer): void {
    const head = words(pair(request | (flag << 8), 1 + body.length / 4));
    this.#socket.write(Buffer.concat([head, body]));
  }

  /** Passes over events of other kinds. */
  async next(wanted: number): Promise<Buffer> {
    for (;;) {
      const head = await this.#read(32);
      // The highest bit tells that another program sent it.
      const kind = head[0]! & 0x7f;
      if (kind === MESSAGE.error) throw new Error(`The display answers error ${head[1]}.`);
      if (kind !== wanted) continue;
      if (kind !== MESSAGE.reply) return head;
      return Buffer.concat([head, await this.#read(head.readUInt32LE(4) * 4)]);
    }
  }

  async #read(length: number): Promise<Buffer> {
    while (this.#unread.length < length) {
      const { value } = await this.#arriving.next();
      if (!value) throw new Error("The display has hung up.");
      this.#unread = Buffer.concat([this.#unread, value]);
    }
    const bytes = this.#unread.subarray(0, length);
    this.#unread = this.#unread.subarray(length);
    return bytes;
  }

  [Symbol.dispose](): void {
    this.#socket.destroy();
  }
}

/** The secret that lets the user's programs in. A display may ask for none. */
async function cookieFor(display: string, environment: NodeJS.ProcessEnv) {
  const path = environment.XAUTHORITY ?? join(homedir(), ".Xauthority");
  const file = await readFile(path).catch(() => Buffer.of());
  let at = 0;
  const number = () => file.readUInt16BE((at += 2) - 2);
  const field = (length = number()) => file.subarray(at, (at += length));
  while (at < file.length) {
    const isForAnyHost = number() === 0xffff;
    const [host, ofDisplay, kind] = [field(), field(), field()].map(String);
    const secret = field();
    const isOurs = (isForAnyHost || host === hostname()) && (!ofDisplay || ofDisplay === display);
    if (isOurs && kind === COOKIE) return secret;
  }
  return undefined;
}

function words(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 4);
  values.forEach((value, at) => bytes.writeUInt32LE(value, at * 4));
  return bytes;
}

/** Two numbers in one word. */
const pair = (first: number, second: number): number => first + second * 0x10000;

const padded = (bytes: Buffer): Buffer => Buffer.concat([bytes], Math.ceil(bytes.length / 4) * 4);
