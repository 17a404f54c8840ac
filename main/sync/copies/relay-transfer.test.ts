import { afterEach, beforeEach, expect, test } from "vitest";
import {
  startTestServer,
  type TestDevice,
  type TestServer,
} from "../../../tests/stand-ins/account-server.ts";
import { controlledClock } from "../../../tests/stand-ins/clock.ts";
import {
  fetchSnapshotTransfer,
  serveSnapshotTransfer,
  TRANSFER_CHUNK_BYTES,
  type TransferProgress,
} from "./relay-transfer.ts";

let server: TestServer;
let asking: TestDevice;
let serving: TestDevice;
let third: TestDevice;
beforeEach(async () => {
  server = await startTestServer();
  const devices = await Promise.all([1, 2, 3].map(() => server.signIn("ada@home.example")));
  [asking, serving, third] = devices as [TestDevice, TestDevice, TestDevice];
});
afterEach(() => server.close());

/**
 * The sizes lie around the chunk limit. An empty copy still takes one chunk, 524,288 bytes just
 * fill one, and one byte more needs a second.
 */
const sizes = [0, 1, TRANSFER_CHUNK_BYTES, TRANSFER_CHUNK_BYTES + 1];
test.each(sizes)("a copy of %i bytes arrives as it was sent", async (size) => {
  // 251 doesn't divide the chunk size, so the second chunk starts with 200 and not with 0.
  // Fetching the first chunk twice would therefore show.
  const snapshot = new Uint8Array(size).map((_, index) => index % 251);
  const { id } = await asking.transport.createTransfer("_all");
  const seen: TransferProgress[] = [];
  const sent = await serveSnapshotTransfer(serving.transport, id, snapshot, (progress) => {
    seen.push(progress);
  });
  const chunks = size > TRANSFER_CHUNK_BYTES ? 2 : 1;
  expect(sent).toEqual({ chunks, bytes: size });
  expect(seen.at(-1)).toEqual({ chunks, totalChunks: chunks, bytes: size, totalBytes: size });
  // A negative limit leaves no time to wait, so this passes only because the transfer is already
  // complete.
  const options = { workspaceId: "_all", timeoutMs: -1 };
  expect(await fetchSnapshotTransfer(asking.transport, id, options)).toEqual(snapshot);
});

test("of two devices that answer, the first to finish counts whole", async () => {
  const { id } = await asking.transport.createTransfer();
  // This chunk has the same index as the one served next, but its transfer isn't completed. The
  // result must be 2 alone, with nothing of the 3.
  await third.transport.uploadTransferChunk(id, 0, new Uint8Array([3]));
  await serveSnapshotTransfer(serving.transport, id, new Uint8Array([2]));
  await expect(third.transport.completeTransfer(id, 1)).rejects.toMatchObject({ status: 409 });
  expect(await fetchSnapshotTransfer(asking.transport, id)).toEqual(new Uint8Array([2]));
});

test("a request to one device is not there for others, nor can the asker answer itself", async () => {
  const target = serving.session.deviceId;
  const { id } = await asking.transport.createTransfer("default", target);
  expect(await third.transport.listTransfers()).toEqual([]);
  expect(await serving.transport.listTransfers()).toMatchObject([{ id, targetDeviceId: target }]);
  for (const { transport } of [third, asking]) {
    // Even an empty copy uploads one chunk, so the server gets a request that it can refuse.
    const attempt = serveSnapshotTransfer(transport, id, new Uint8Array());
    await expect(attempt).rejects.toMatchObject({ status: 404 });
  }
});

test("a copy that takes long is waited for while it comes, and no longer", async () => {
  const { id } = await asking.transport.createTransfer();
  const { now, timers, advance } = controlledClock();
  let expiresAt = "now";
  const transport = {
    listTransfers: () =>
      Promise.resolve([{ ...listed, expiresAt, status: "pending", chunkCount: null }]),
    // The status stays pending, so a download would be a mistake, and its error would differ from
    // the expected timeout.
    downloadTransferChunk: () => Promise.reject(new Error("too early")),
  };
  const [listed] = (await asking.transport.listTransfers()) as [
    Awaited<ReturnType<typeof asking.transport.listTransfers>>[number],
  ];
  let isOver = false;
  const waiting = fetchSnapshotTransfer(transport, id, { now, timers });
  // The expectation is attached before the clock moves, so that the rejection already has a
  // handler when it comes.
  const timedOut = expect(waiting.finally(() => (isOver = true))).rejects.toThrow(
    "Timed out waiting for another device to serve the transfer",
  );
  // The 27 minutes exceed the limit of 10, but each new `expiresAt` counts as a part that has
  // arrived. The rounds end at about 10, 20 and 30 minutes, and each has seen one change.
  for (const piece of ["first", "second", "third"]) {
    await advance(9 * 60_000);
    expiresAt = piece;
  }
  expect(isOver).toBe(false);
  // Nothing changes any more, so the round from about 30 to 40 minutes is the last. The clock
  // stops at 48.
  await advance(21 * 60_000);
  await timedOut;

  await asking.transport.deleteTransfer(id);
  await expect(fetchSnapshotTransfer(asking.transport, id)).rejects.toThrow(
    "Transfer expired or was cancelled",
  );
});
