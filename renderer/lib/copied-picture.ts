// Before the browser tells a page of a paste, it reads any picture on the clipboard and freezes the
// window: 160 ms for a screenshot of 5 MB. A page that knows of the picture can read it itself.

export const COPIED_PICTURE_TYPE = "image/png";

let isThere = false;

/** Only the clipboard's type is read. A browser without this event pastes in its usual way. */
export async function watchForCopiedPictures(): Promise<void> {
  const name = "clipboard-read" as PermissionName;
  const leave = await navigator.permissions.query({ name });
  navigator.clipboard.addEventListener("clipboardchange", (event) => {
    const { types } = event as Event & { types?: readonly string[] };
    // Without permission the browser would ask the user.
    isThere = leave.state === "granted" && types?.join() === COPIED_PICTURE_TYPE;
  });
  // While the page is busy, it may get the keys for pasting before it is told what was copied last.
  for (const copy of ["copy", "cut"]) addEventListener(copy, () => (isThere = false), true);
}

/** The picture on the clipboard; undefined unless it is known that there is nothing else. */
export function readCopiedPicture(): Promise<Blob> | undefined {
  return isThere ? fetchPicture() : undefined;
}

async function fetchPicture(): Promise<Blob> {
  const [copy] = await navigator.clipboard.read();
  return copy!.getType(COPIED_PICTURE_TYPE);
}
