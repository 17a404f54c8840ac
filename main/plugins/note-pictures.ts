// No model can read or write a picture's address of millions of letters, so it gets a short name.
// This is made from the letters, so it means the same picture in a later run or another note.

import { createHash } from "node:crypto";
import { piecesOf } from "../../shared/long-addresses.ts";

const NAMES = /(?<=;base64,)\.\.\.[\da-f]{8}/g;

export function withPictureNames(text: string): string {
  return piecesOf(text)
    .map((piece, at) => (at % 2 ? nameOf(piece) : piece))
    .join("");
}

/** Puts back named pictures. `bodies` are only read until all of them are found. */
export function withNamedPictures(text: string, bodies: Iterable<string>): string {
  const wanted = new Set(text.match(NAMES));
  if (wanted.size === 0) return text;
  const found = new Map<string, string>();
  for (const body of bodies) {
    for (const { letters } of picturesIn(body)) {
      const name = nameOf(letters);
      if (wanted.has(name)) found.set(name, letters);
    }
    if (found.size === wanted.size) break;
  }
  return text.replace(NAMES, (name) => found.get(name) ?? name);
}

export function picturesLeftOut(before: string, after: string): string[] {
  const kept = picturesIn(after).map(({ letters }) => letters);
  return picturesIn(before)
    .filter(({ letters }) => !kept.includes(letters))
    .map(({ start, letters }) => `![](${start}${letters})`);
}

function picturesIn(text: string): { start: string; letters: string }[] {
  const pieces = piecesOf(text);
  return pieces.flatMap((letters, at) => {
    if (at % 2 === 0) return [];
    const words = pieces[at - 1]!;
    return [{ start: words.slice(words.lastIndexOf("data:")), letters }];
  });
}

function nameOf(letters: string): string {
  return `...${createHash("sha256").update(letters).digest("hex").slice(0, 8)}`;
}
