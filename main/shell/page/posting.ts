// Sends the page's messages to the host. The letters of a new picture are sent in parts, with other
// messages in between. Only messages that contain the picture wait for its last part.

import { encodeBridge } from "../../../bridge/codec.ts";
import { type LongData, partsOf } from "../../../bridge/long-data.ts";
import type { PageMessage } from "./config.ts";

export type Post = (message: PageMessage) => void;

export function createPost(send: (text: string) => void, longData: LongData): Post {
  /** Messages and parts that have to wait, in order. */
  const waiting: (() => void)[] = [];
  /** The names of pictures that haven't been fully sent yet. */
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

  // A page that is being closed has no time left, so everything is sent at once and in order.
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
    // The picture to forget may still be on its way.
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
