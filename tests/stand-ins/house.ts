// An account server and several computers whose disks are in one folder. The tests look at what is
// left there if a computer is killed before any of its writes, before any request, or after a
// request whose answer was lost. EVERY_STEP=1 tries every step; otherwise a few are chosen at
// random, and SEED repeats the same choice.

import { cpSync, mkdirSync, readdirSync, rmSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { startTestServer, type TestServer } from "./account-server.ts";
import { HostProcess } from "./host-processes.ts";
import { randomFrom } from "./random.ts";

const MOST = process.env.EVERY_STEP ? Infinity : 2;
const SEED = Number(process.env.SEED ?? Date.now() % 1e6);
/**
 * A profile identifies its server by the address, so a process can have only one house open at a
 * time.
 */
const PORT = 20_000 + (process.pid % 10_000);

export class House {
  readonly folder: string;
  readonly server: TestServer;
  /** What the computers have reported, for a test that fails. */
  output = "";
  readonly #hosts: HostProcess[] = [];

  private constructor(folder: string, server: TestServer) {
    this.folder = folder;
    this.server = server;
  }

  /** Opens a house in this folder, empty or as a copy of another. */
  static async open(folder: string, like?: string): Promise<House> {
    if (like) cpSync(like, folder, { recursive: true });
    const dataDir = join(folder, "server");
    mkdirSync(dataDir, { recursive: true });
    return new House(folder, await startTestServer({ dataDir, port: PORT }));
  }

  profile(name: string): string {
    return join(this.folder, name);
  }

  /** The first word of the computer's name is the name of its user. */
  async start(name: string, onStep?: () => void): Promise<HostProcess> {
    const host = await HostProcess.start({
      profile: this.profile(name),
      email: `${name.split("-")[0]}@home.example`,
      environment: this.server.settings,
      onOutput: (text) => {
        if (!text.includes("embed batch")) this.output += `${name}: ${text}`;
      },
      onStep,
    });
    this.#hosts.push(host);
    return host;
  }

  /**
   * Starts the computer, does the work and turns everything off. Then it checks the house, both in
   * this state and as a kill would have left it at several steps.
   */
  async killAnywhere(
    name: string,
    work: (host: HostProcess) => Promise<unknown>,
    check: (house: House) => Promise<unknown>,
  ): Promise<void> {
    const random = randomFrom(SEED);
    const others = this.#hosts.filter(({ isAlive }) => isAlive);
    const images: string[] = [];
    let steps = 0;
    let last = "";
    const host = await this.start(name, () => {
      for (const other of others) other.pause();
      const state = stateOf(this.folder);
      if (state !== last) {
        const place = steps < MOST ? steps : Math.floor(random() * (steps + 1));
        steps++;
        if (place < MOST) {
          if (images[place]) rmSync(images[place], { recursive: true });
          images[place] = `${this.folder}-${steps}`;
          cpSync(this.folder, images[place], { recursive: true });
        }
      }
      last = state;
      for (const other of others) other.goOn();
    });
    await work(host);
    host.kill();
    await this.close();

    const failures: string[] = [];
    for (const image of [...images, this.folder]) {
      const house = await House.open(image);
      try {
        await check(house);
      } catch (error) {
        failures.push(`${basename(image)}: ${(error as Error).stack}\n${house.output}`);
      }
      await house.close();
      rmSync(image, { recursive: true });
    }
    if (failures.length === 0) return;
    throw new Error(`seed ${SEED}, ${steps} steps\n${failures.join("\n")}`);
  }

  /** Turns everything off. The disks stay as they are. */
  async close(): Promise<void> {
    for (const host of this.#hosts) await host.quit();
    await this.server.close();
  }
}

/** A text that changes with each write. */
function stateOf(folder: string): string {
  const names = readdirSync(folder, { recursive: true }) as string[];
  const files = names.map((name) => {
    const { ino, size, mtimeNs } = statSync(join(folder, name), { bigint: true });
    return `${name} ${ino} ${size} ${mtimeNs}`;
  });
  return files.join("\n");
}
