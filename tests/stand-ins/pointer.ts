// The mouse of a virtual screen. Its events go through the display like those of a real mouse.
// Drags made with the browser's own tools would skip what the display does.

import { once } from "node:events";
import { createConnection } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";

const [PRESS, RELEASE, MOTION] = [4, 5, 6] as const;
const STEP_MS = 15;

export interface Pointer extends Disposable {
  /** Moves in small steps, like a hand. */
  move(x: number, y: number, steps?: number): Promise<void>;
  down(): void;
  up(): void;
  /** Scrolls down by this many notches, or up if it is negative. */
  wheel(notches: number): Promise<void>;
}

/** `display` is a name such as ":1". */
export async function openPointer(display: string): Promise<Pointer> {
  const socket = createConnection(`/tmp/.X11-unix/X${display.replace(/^:|\..*$/g, "")}`);
  // A busy display sends one answer in several pieces.
  const read = async (length: number): Promise<Buffer> => {
    for (;;) {
      const bytes: Buffer | null = socket.read(length);
      if (bytes) return bytes;
      await once(socket, "readable");
    }
  };
  // Little-endian, version 11.0, no name and no password.
  socket.write(Buffer.from([0x6c, 0, 11, 0, 0, 0, 0, 0, 0, 0, 0, 0]));
  const greeting = await read(8);
  if (greeting[0] !== 1) throw new Error("The display refuses a connection.");
  await read(greeting.readUInt16LE(6) * 4);
  socket.write(Buffer.from([98, 0, 4, 0, 5, 0, 0, 0, ...Buffer.from("XTEST\0\0\0")]));
  const extension = (await read(32))[9]!;
  socket.resume();

  const send = (type: number, detail: number, x = 0, y = 0) => {
    const request = Buffer.alloc(36);
    request.set([extension, 2, 9, 0, type, detail]);
    request.writeInt16LE(Math.round(x), 24);
    request.writeInt16LE(Math.round(y), 26);
    socket.write(request);
  };
  let at = { x: 0, y: 0 };
  return {
    async move(x, y, steps = 1) {
      const from = at;
      for (let step = 1; step <= steps; step++) {
        const part = step / steps;
        at = { x: from.x + (x - from.x) * part, y: from.y + (y - from.y) * part };
        send(MOTION, 0, at.x, at.y);
        await sleep(STEP_MS);
      }
    },
    down: () => send(PRESS, 1),
    up: () => send(RELEASE, 1),
    async wheel(notches) {
      const button = notches > 0 ? 5 : 4;
      for (let notch = 0; notch < Math.abs(notches); notch++) {
        send(PRESS, button);
        send(RELEASE, button);
        await sleep(STEP_MS * 3);
      }
    },
    [Symbol.dispose]: () => socket.destroy(),
  };
}
