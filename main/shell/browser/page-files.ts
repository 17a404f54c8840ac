// Answers the browser's requests for the built files of the interface.

import { readFileSync, statSync } from "node:fs";
import { extname, join, normalize, sep } from "node:path";

/** Everything must come from our own files. Pictures from the web come through the host. */
const POLICY = [
  "default-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "media-src 'self' data: blob:",
  "font-src 'self' data:",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join("; ");

/**
 * The keys are in lower case and `extname` keeps the case of the file, so "a.PNG" is sent as plain
 * bytes.
 */
const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".webp": "image/webp",
  ".ico": "image/x-icon",
  ".woff2": "font/woff2",
  ".woff": "font/woff",
  ".ttf": "font/ttf",
  ".wav": "audio/wav",
  ".mp4": "video/mp4",
};

export interface PageFile {
  status: number;
  headers: Record<string, string>;
  body: Buffer;
}

/**
 * Doesn't throw for a bad path or an unreadable file: both helpers return undefined then, and the
 * answer is a 404.
 */
export function readPageFile(folder: string, url: URL): PageFile {
  const path = pathInside(folder, url.pathname);
  const body = path && readFile(path);
  // An empty file still gets status 200, because a Buffer without bytes is truthy.
  if (!body) return { status: 404, headers: { "content-type": "text/plain" }, body: Buffer.of() };
  // The browser may keep files under /assets/ for a year without asking again, so changed content
  // needs a new name there.
  return {
    status: 200,
    headers: {
      "content-type": TYPES[extname(path)] ?? "application/octet-stream",
      "content-security-policy": POLICY,
      // The tips are in a sandboxed frame, whose origin isn't ours.
      "access-control-allow-origin": "*",
      "cache-control": url.pathname.startsWith("/assets/")
        ? "max-age=31536000, immutable"
        : "no-store",
    },
    body,
  };
}

function pathInside(folder: string, pathname: string): string | undefined {
  let name: string;
  try {
    // Decoding comes before the check below, so "/..%2Fkey" is judged as "/../key". A malformed
    // escape such as "%zz" throws.
    name = decodeURIComponent(pathname);
  } catch {
    return undefined;
  }
  const path = normalize(join(folder, name.endsWith("/") ? `${name}index.html` : name));
  // With the separator, a folder "/app/dist" doesn't let "/app/dist-old/a.js" through. `folder`
  // has to be normalized and without a separator at its end, or nothing matches.
  return path.startsWith(folder + sep) && !path.includes("\0") ? path : undefined;
}

/**
 * `statSync` throws if nothing is there. Folders, and pipes that could block the read, are turned
 * down by `isFile`.
 */
function readFile(path: string): Buffer | undefined {
  try {
    return statSync(path).isFile() ? readFileSync(path) : undefined;
  } catch {
    return undefined;
  }
}
