// Before a page hears of a paste, the browser reads any picture on the clipboard, and the window
// stands still meanwhile: 160 ms for a screenshot of 5 MB. Whoever knows beforehand that one lies
// there can fetch it in the background instead.

export const COPIED_PICTURE_TYPE = "image/png";

let isThere = false;

/** Hears only of what kind a copy is. A browser that doesn't tell pastes in its own way. */
export async function watchForCopiedPictures(): Promise<void> {
  const name = "clipboard-read" as PermissionName;
  const leave = await navigator.permissions.query({ name });
  navigator.clipboard.addEventListener("clipboardchange", (event) => {
    const { types } = event as Event & { types?: readonly string[] };
    // Without leave the browser would ask the user about reading it.
    isThere = leave.state === "granted" && types?.join() === COPIED_PICTURE_TYPE;
  });
  // A busy page gets the keys that paste before it hears what the keys before them have copied.
  for (const copy of ["copy", "cut"]) addEventListener(copy, () => (isThere = false), true);
}

/** Nothing unless the clipboard is known to hold a picture and nothing else. */
export function readCopiedPicture(): Promise<Blob> | undefined {
  return isThere ? fetchPicture() : undefined;
}

async function fetchPicture(): Promise<Blob> {
  const [copy] = await navigator.clipboard.read();
  return copy!.getType(COPIED_PICTURE_TYPE);
}
