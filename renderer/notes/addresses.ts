// In an open note, short names stand for the letters of pictures. Here the real addresses replace
// them on the screen and on the clipboard, from which they may be pasted anywhere.

import { createContext, useCallback, type RefCallback } from "react";
import { fromBase64, toBase64 } from "../lib/base64.ts";
import { joinParts, LongAddresses, partsOfText } from "../../shared/long-addresses.ts";

/** The names of the pictures in the note on the screen. */
export const NoteAddresses = createContext(new LongAddresses());

/** Where text was selected last. On Linux, a middle click pastes it with the pictures' names. */
let selectedIn: LongAddresses | undefined;

export const addressesOfNote = (): LongAddresses =>
  new LongAddresses((name) => selectedIn?.dataOf(name));

/** The addresses that the browser has given to pictures on the screen, with those in the note. */
const drawn = new Map<string, string>();

/** The picture whose menu was opened last. "Copy image" copies the browser's address. */
let ofMenu: { name: string; address: string } | undefined;

/** Pictures of a workspace must not get into the next one. */
export function clearSelectedPictures(): void {
  selectedIn = undefined;
  ofMenu = undefined;
}

/** The browser's address of a picture is only valid while the picture is on the screen. */
export function withAddressOfCopy(html: string): string {
  return ofMenu ? html.replaceAll(ofMenu.name, ofMenu.address) : html;
}

export interface PictureFile {
  type: string;
  bytes: Promise<Blob>;
}

/** Saving waits for a copied picture, which the other program may never deliver. */
const HANDING_OVER_LIMIT_MS = 30_000;

/** Returns an address at once, because the note may be closed before the file has been read. */
export function addressOfFile({ type, bytes }: PictureFile, addresses: LongAddresses): string {
  const tooLate = new Promise<never>((_, reject) => setTimeout(reject, HANDING_OVER_LIMIT_MS));
  const letters = Promise.race([bytes, tooLate]).then(lettersOf);
  return `data:${type};base64,${addresses.nameAhead(letters)}`;
}

/** Divisible by three, as base64 makes four letters of three bytes. So the parts can be joined. */
const PART_BYTES = 3 * 62_500;

/** The file as base64, in parts, because the browser's own function would block the page. */
async function lettersOf(file: Blob): Promise<string> {
  const parts: string[] = [];
  for (let at = 0; at < file.size; at += PART_BYTES) {
    parts.push(toBase64(new Uint8Array(await file.slice(at, at + PART_BYTES).arrayBuffer())));
  }
  return joinParts(parts);
}

/** Shows a picture without its long address. Returns the function that ends this. */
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
  // If the picture is damaged, the browser shows it in its own way.
  bytesOf(letters).then(show, () => (image.src = addresses.restore(src)));
  return () => {
    isOver = true;
    drawn.delete(name);
    URL.revokeObjectURL(name);
  };
}

/** The picture's bytes, made in parts so that other work gets a turn. */
async function bytesOf(letters: string): Promise<Blob[]> {
  const bytes: Blob[] = [];
  for (const part of partsOfText(letters)) {
    await new Promise((resolve) => setTimeout(resolve));
    bytes.push(new Blob([fromBase64(part)]));
  }
  return bytes;
}

/** For the element around a note's text. It corrects what the editors have put on the clipboard. */
export function useWholeCopies(addresses: LongAddresses): RefCallback<HTMLElement> {
  return useCallback(
    (body) => {
      const stop = new AbortController();
      const copy = (event: ClipboardEvent) => copyWhole(event, addresses);
      // React would miss the event if cutting removes the element where it began.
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
    // For a formula, the browser would copy only the visible signs, and those twice.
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
