import { expect, test } from "vitest";
import { RemoteWriteFeed } from "./remote-writes.ts";

test("whoever listened before there was an engine hears each one in its turn", () => {
  const feed = new RemoteWriteFeed();
  let rounds = 0;
  const stop = feed.onRoundEnd(() => rounds++);

  const engine = () => {
    const listeners = new Set<() => void>();
    return {
      dataOfDeleted: () => undefined,
      collectionsOf: () => [],
      isFromOthers: () => false,
      onRoundEnd: (listener: () => void) => {
        listeners.add(listener);
        return () => void listeners.delete(listener);
      },
      endRound: () => listeners.forEach((listener) => listener()),
    };
  };
  const [first, second] = [engine(), engine()];
  feed.follow(first);
  first.endRound();
  feed.follow(second);
  first.endRound();
  second.endRound();
  // Each engine counts once: following the second has removed the listener from the first, whose
  // later round adds nothing.
  expect(rounds).toBe(2);

  stop();
  second.endRound();
  expect(rounds).toBe(2);
});
