// The thread that encrypts and decrypts long records. long-records.ts sends it the work.

import { parentPort } from "node:worker_threads";
import { withBytesShared } from "../../lib/idle-thread.ts";
import type { RecordAnswer, RecordTask } from "./long-records.ts";
import { recordWork } from "./record-work.ts";

parentPort!.on("message", (task: RecordTask) => {
  void answerTo(task).then((answer) => parentPort!.postMessage(withBytesShared(answer)));
});

async function answerTo({ name, args }: RecordTask): Promise<RecordAnswer> {
  try {
    return { value: await (recordWork[name] as (...args: unknown[]) => unknown)(...args) };
  } catch (error) {
    return { error: (error as Error).message };
  }
}
