/*
 * Checks the encoder from outside: symbols are painted as pixels and read back by jsQR, so a
 * mistake in placement or error correction shows up as lost text. The other tests fix the version
 * limits and the margin of the SVG path.
 */
import jsQR from "jsqr";
import { expect, test } from "vitest";
import { encodeQr, qrSvgPath, type QrSymbol } from "./qr-code.ts";

/** Reads the code as a camera would, with four pixels for each module and the margin. */
function read({ size, modules }: QrSymbol): string | undefined {
  const scale = 4;
  const side = (size + 8) * scale;
  const pixels = new Uint8ClampedArray(side * side * 4).fill(255);
  for (let y = 0; y < side; y++) {
    for (let x = 0; x < side; x++) {
      // Subtracting 4 leaves a margin of four modules. Indexes outside the symbol give undefined
      // and stay white.
      const dark = modules[Math.floor(y / scale) - 4]?.[Math.floor(x / scale) - 4];
      // Blackens red, green and blue, and leaves alpha at 255.
      if (dark) pixels.fill(0, (y * side + x) * 4, (y * side + x) * 4 + 3);
    }
  }
  return jsQR(pixels, side, side)?.data;
}

test.each([0, 14, 15, 60, 106, 213, 300, 700, 1500, 2331])(
  "another program reads a text of %i letters back",
  (length) => {
    const text = "velmora://pair#Zm9v_YmFy-".repeat(100).slice(0, length);
    expect(read(encodeQr(text))).toBe(text);
  },
);

test("the smallest symbol that holds the text is taken, and none too small", () => {
  const version = (length: number) => encodeQr("x".repeat(length)).version;
  expect([14, 15, 213, 2331].map(version)).toEqual([1, 2, 10, 40]);
  // Size counts in UTF-8 bytes: seven of these letters take 14.
  expect(encodeQr("é".repeat(7)).version).toBe(1);
  expect(() => encodeQr("x".repeat(2332))).toThrow("Too much data for one QR symbol: 2332 bytes");
});

test("the picture has the margin that readers need", () => {
  const { d, side } = qrSvgPath(encodeQr(""));
  expect(side).toBe(29);
  expect(d.startsWith("M4 4h1v1h-1z")).toBe(true);
});
