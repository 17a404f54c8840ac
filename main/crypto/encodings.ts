// Converts bytes to text and back. Node's own decoders skip letters that they don't know. These
// refuse such a text, so that a damaged key is noticed when it is read.

export function toHex(bytes: Uint8Array): string {
  return view(bytes).toString("hex");
}

export function fromHex(text: string): Uint8Array {
  if (text.length % 2 !== 0 || /[^0-9a-fA-F]/.test(text)) throw new Error("invalid hex");
  return new Uint8Array(Buffer.from(text, "hex"));
}

export function toBase64(bytes: Uint8Array): string {
  if (!(bytes instanceof Uint8Array)) {
    throw new TypeError(`expected bytes, got ${bytes === null ? "null" : typeof bytes}`);
  }
  return view(bytes).toString("base64");
}

/** The padding may be missing. */
export function fromBase64(text: string): Uint8Array {
  let end = text.length;
  while (end > 0 && text[end - 1] === "=") end--;
  const digits = text.slice(0, end);
  if (/[^A-Za-z0-9+/]/.test(digits)) throw new Error("invalid base64");
  return new Uint8Array(Buffer.from(digits, "base64"));
}

export function toBase64Url(bytes: Uint8Array): string {
  return toBase64(bytes).replaceAll("+", "-").replaceAll("/", "_").replace(/=+$/, "");
}

export function fromBase64Url(text: string): Uint8Array {
  return fromBase64(text.replaceAll("-", "+").replaceAll("_", "/"));
}

export function utf8Encode(text: string): Uint8Array {
  return new TextEncoder().encode(text);
}

export function utf8Decode(bytes: Uint8Array): string {
  return new TextDecoder().decode(bytes);
}

function view(bytes: Uint8Array): Buffer {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}
