// Measures the time from writing a note on one device until the other device's screen is told to
// show it. This is compared with the intended pauses, which collect several edits, notices or
// changes into one.

import { startTestServer } from "../tests/stand-ins/account-server.ts";
import { eventually, household, type Device } from "../tests/stand-ins/device.ts";
import { median, timed, type Measured } from "./measure.ts";

const PAUSES_MS = 3 * 150;
const ALLOWED_MS = 100;
const ROUNDS = 11;

export default async function measureTwoDevices(): Promise<Measured[]> {
  const server = await startTestServer();
  // The host reads its server's address while it loads.
  process.env.ASSISTANT_SERVER_URL = server.url;
  const { startHost } = await import("../main/host/start.ts");
  const home = household(server, startHost);
  try {
    const [laptop, desktop] = [await home.device("laptop"), await home.device("desktop")];
    await eventually(async () => {
      if (!(await desktop.page.syncSocketConnected())) throw new Error("not connected");
    });
    const times: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const title = `Note ${round}`;
      // Otherwise another round of syncing might still be in progress and take the note along too
      // early.
      await new Promise((resolve) => setTimeout(resolve, 600));
      times.push(
        await timed(async () => {
          const shown = isShown(desktop, title);
          await laptop.page.docsCreate({ type: "note", title });
          await shown;
        }),
      );
    }
    return [
      {
        name: "an edit here until the other device shows it",
        floorMs: PAUSES_MS,
        ms: median(times),
        aim: (PAUSES_MS + ALLOWED_MS) / PAUSES_MS,
      },
    ];
  } finally {
    await home.close();
    await server.close();
  }
}

/** Reads the documents again whenever the host reports a change, as a screen does. */
function isShown(device: Device, title: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const stop = device.page.onEvent(({ type }) => {
      if (type !== "docs-changed") return;
      device.titles().then((shown) => {
        if (!shown.includes(title)) return;
        stop();
        resolve();
      }, reject);
    });
  });
}
