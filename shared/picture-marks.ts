// A picture in a note is loaded from the web only if its address ends with the right mark: a number
// made of its letters, which it gets when it is pasted. If words get into the address later, for
// example when two versions come together, the mark is wrong. So no address tells what was written.
// The page itself can't reach the web: it asks the host for `PICTURES` and the address.

import { hashOf } from "./text.ts";

export const PICTURES = "/.picture/";

const MARK = /#picture-\d+$/;

export const hasMark = (address: string): boolean => MARK.test(address);

export const withoutMark = (address: string): string => address.replace(MARK, "");

/** Nobody can make it in advance for words that they don't know. */
export const marked = (address: string): string => `${address}#picture-${hashOf(address)}`;

export const isMarked = (address: string): boolean => marked(withoutMark(address)) === address;
