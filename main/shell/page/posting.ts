// The page's end of the road to the host. The letters of a new picture go a part at a time, so
// that everything else gets through in between; only what needs them waits for the last one.

import { encodeBridge } from "../../../bridge/codec.ts";
import { type LongData, partsOf } from "../../../bridge/long-data.ts";
import type { PageMessage } from "./config.ts";

export type Post = (message: PageMessage) => void;

export function createPost(send: (text: string) => void, longData: LongData): Post {
  /** In their order, and the names of the letters that are not all on the other side yet. */
  const waiting: (() => void)[] = [];
  const underWay = new Set<string>();
  let isLeaving = false;

  const sendNext = () => {
    waiting.shift()?.();
    if (waiting.length) setTimeout(sendNext);
  };
  const wait = (work: () => void) => {
    if (waiting.push(work) === 1) setTimeout(sendNext);
  };
  const sendLetters = (name: string, data: string) => {
    underWay.add(name);
    for (const part of partsOf(name, data)) wait(() => send(encodeBridge(part)));
    wait(() => underWay.delete(name));
  };

  // There is no later for a page that goes. What it sends now is sent at once, and in order.
  for (const event of ["beforeunload", "pagehide"]) {
    addEventListener(event, () => {
      isLeaving = true;
      sendAll();
      setTimeout(() => (isLeaving = false));
    });
  }
  const sendAll = () => {
    while (waiting.length) waiting.shift()!();
  };

  return (message) => {
    // What is forgotten may still be under way.
    let mustWait = "forget" in message && waiting.length > 0;
    const text = encodeBridge(message, (data) => {
      const { name, isNew } = longData.nameOf(data);
      if (isNew) sendLetters(name, data);
      mustWait ||= underWay.has(name);
      return name;
    });
    if (mustWait) wait(() => send(text));
    else send(text);
    if (isLeaving) sendAll();
  };
}
