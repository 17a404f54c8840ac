// What a note's draft has shortened comes back here: for the page that is drawn, and for the
// clipboard, from which it may go anywhere.

import { createContext, useCallback, type RefCallback } from "react";
import { fromBase64, toBase64 } from "../../bridge/codec.ts";
import { joinParts, LongAddresses, partsOfText } from "../../shared/long-addresses.ts";

/** Those of the note on screen. */
export const NoteAddresses = createContext(new LongAddresses());

/**
 * Where something was selected last. On Linux a middle click puts it into any text as it stands
 * on the screen, with the names of pictures and without their letters.
 */
let selectedIn: LongAddresses | undefined;

export const addressesOfNote = (): LongAddresses =>
  new LongAddresses((name) => selectedIn?.dataOf(name));

/** The browser's own names for the pictures on screen, with their addresses in the note. */
const drawn = new Map<string, string>();

/** The picture whose menu was opened last: "Copy image" there copies the browser's name for it. */
let ofMenu: { name: string; address: string } | undefined;

/** Names last no longer than the picture is on screen. */
export function withAddressOfCopy(html: string): string {
  return ofMenu ? html.replaceAll(ofMenu.name, ofMenu.address) : html;
}

export interface PictureFile {
  type: string;
  bytes: Promise<Blob>;
}

/** The program that a picture was copied in may never hand it over, and saving waits for it. */
const HANDING_OVER_LIMIT_MS = 30_000;

/** At once, since the note may be left before the file has been read. */
export function addressOfFile({ type, bytes }: PictureFile, addresses: LongAddresses): string {
  const tooLate = new Promise<never>((_, reject) => setTimeout(reject, HANDING_OVER_LIMIT_MS));
  const letters = Promise.race([bytes, tooLate]).then(lettersOf);
  return `data:${type};base64,${addresses.nameAhead(letters)}`;
}

/** Three bytes make four letters, so the letters of the parts join up. */
const PART_BYTES = 3 * 62_500;

/** A part at a time: the browser's own reader makes all letters in one step, and everybody waits. */
async function lettersOf(file: Blob): Promise<string> {
  const parts: string[] = [];
  for (let at = 0; at < file.size; at += PART_BYTES) {
    parts.push(toBase64(new Uint8Array(await file.slice(at, at + PART_BYTES).arrayBuffer())));
  }
  return joinParts(parts);
}

/** Shows a picture without the browser reading its address letter by letter. Answers the end. */
export function showIn(image: HTMLImageElement, src: string, addresses: LongAddresses): () => void {
  const { awaited } = addresses;
  if (awaited) {
    let end: (() => void) | undefined = () => {};
    void awaited.then(() => (end &&= showIn(image, src, addresses)));
    return () => {
      end?.();
      end = undefined;
    };
  }
  const [start, letters] = addresses.restorePieces(src);
  if (!letters) {
    if (src) image.src = src;
    return () => {};
  }
  let name = "";
  let isOver = false;
  const show = (bytes: Blob[]) => {
    if (isOver) return;
    const type = /^data:([^;]*)/.exec(start!)?.[1] ?? "";
    name = URL.createObjectURL(new Blob(bytes, { type }));
    drawn.set(name, src);
    image.src = name;
  };
  // The browser shows what it makes of a broken one.
  bytesOf(letters).then(show, () => (image.src = addresses.restore(src)));
  return () => {
    isOver = true;
    drawn.delete(name);
    URL.revokeObjectURL(name);
  };
}

/** A part at a time, for others to get their turn. */
async function bytesOf(letters: string): Promise<Blob[]> {
  const bytes: Blob[] = [];
  for (const part of partsOfText(letters)) {
    await new Promise((resolve) => setTimeout(resolve));
    bytes.push(new Blob([fromBase64(part)]));
  }
  return bytes;
}

/** For the element around a note's text, after the editors have copied in their own way. */
export function useWholeCopies(addresses: LongAddresses): RefCallback<HTMLElement> {
  return useCallback(
    (body) => {
      const stop = new AbortController();
      const copy = (event: ClipboardEvent) => copyWhole(event, addresses);
      // Heard here and not through React, which misses a cut that took the words it began at.
      body?.addEventListener("copy", copy, stop);
      body?.addEventListener("cut", copy, stop);
      body?.addEventListener(
        "dragstart",
        (event) => restoreIn(event.dataTransfer!, addresses),
        stop,
      );
      const openMenu = ({ target }: Event) => {
        const name = target instanceof HTMLImageElement ? target.src : "";
        const src = drawn.get(name);
        if (src) ofMenu = { name, address: addresses.restore(src) };
      };
      body?.addEventListener("contextmenu", openMenu, stop);
      const select = () => {
        const selection = getSelection();
        if (!selection?.isCollapsed && body?.contains(selection!.anchorNode)) {
          selectedIn = addresses;
        }
      };
      document.addEventListener("selectionchange", select, stop);
      return () => stop.abort();
    },
    [addresses],
  );
}

function copyWhole(event: ClipboardEvent, addresses: LongAddresses): void {
  const data = event.clipboardData!;
  const selection = getSelection();
  if (!event.defaultPrevented && selection?.rangeCount) {
    const page = document.createElement("div");
    page.append(selection.getRangeAt(0).cloneContents());
    const hasNames = addresses.restorePieces(page.textContent).length > 1;
    // Of a formula the browser copies only what is to be seen, twice.
    if (!hasNames && !page.querySelector("img[src^='blob:'], .katex, .code-h")) return;
    for (const head of page.querySelectorAll(".code-h")) head.remove();
    event.preventDefault();
    data.setData("text/html", page.innerHTML);
    data.setData("text/plain", String(selection));
  }
  restoreIn(data, addresses);
}

function restoreIn(data: DataTransfer, addresses: LongAddresses): void {
  for (const type of [...data.types]) {
    const copied = data.getData(type);
    let whole = copied;
    for (const [name, src] of drawn) whole = whole.replaceAll(name, src);
    whole = addresses.restore(whole);
    if (whole !== copied) data.setData(type, whole);
  }
}
