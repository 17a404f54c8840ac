// Makes a QR code in byte mode with error correction level M.

/** The modules (squares) by row; true means dark. */
export interface QrSymbol {
  version: number;
  size: number;
  mask: number;
  modules: boolean[][];
}

/** For each version from 1: the error correction codewords in a block, and the number of blocks. */
const EC_LENGTHS = [
  10, 16, 26, 18, 24, 16, 18, 22, 22, 26, 30, 22, 22, 24, 24, 28, 28, 26, 26, 26, 26, 28, 28, 28,
  28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28,
];
/**
 * Indexed like the table above, by version - 1. Both tables hold for level M only, and layout
 * derives the number of data codewords from them.
 */
const BLOCKS = [
  1, 1, 1, 2, 2, 4, 4, 4, 5, 5, 5, 8, 9, 9, 10, 10, 11, 13, 14, 16, 17, 17, 18, 20, 21, 23, 25, 26,
  28, 29, 31, 33, 35, 37, 38, 40, 43, 45, 47, 49,
];
const MAX_VERSION = 40;
/**
 * These two alternate to fill the codewords that the text leaves over.
 */
const PADDING = [0xec, 0x11];

/**
 * Picks the smallest version that fits, then draws the symbol once with each of the eight masks
 * and keeps the one with the lowest penalty. On a tie the lower mask number stays. A text that
 * fits no version throws in chooseVersion, before anything is drawn.
 */
export function encodeQr(text: string): QrSymbol {
  const bytes = new TextEncoder().encode(text);
  const version = chooseVersion(bytes.length);
  const codewords = interleave(dataCodewords(bytes, version), version);
  let best: (QrSymbol & { penalty: number }) | undefined;
  for (let mask = 0; mask < 8; mask++) {
    // Each mask needs a fresh canvas, because drawCodewords writes the masked bits straight into
    // the modules.
    const canvas = drawFunctionPatterns(version);
    drawCodewords(canvas, codewords, mask);
    // Replaces the format bits for mask 0 that drawFunctionPatterns left there. They must name the
    // mask really used, and must be in place before the penalty is counted.
    drawFormat(canvas, mask);
    const score = penalty(canvas.modules);
    if (!best || score < best.penalty) {
      best = { version, size: canvas.size, mask, modules: canvas.modules, penalty: score };
    }
  }
  return best as QrSymbol;
}

/** The dark modules as an SVG path, with the margin that cameras need. */
export function qrSvgPath({ size, modules }: QrSymbol, quietZone = 4): { d: string; side: number } {
  // Each dark module becomes a closed square of one unit, so the path needs a view box of `side`
  // units.
  const squares = modules.flatMap((row, y) =>
    row.flatMap((dark, x) => (dark ? `M${x + quietZone} ${y + quietZone}h1v1h-1z` : [])),
  );
  return { d: squares.join(""), side: size + 2 * quietZone };
}

interface Layout {
  ecLength: number;
  /** The number of data codewords in each block, the shorter blocks first. */
  blocks: number[];
  total: number;
}

/**
 * Splits the data codewords as evenly as possible. Version 8 has 242 codewords, of which 4 blocks
 * of 22 are for correction; the other 154 give blocks of 38, 38, 39 and 39.
 */
function layout(version: number): Layout {
  const ecLength = EC_LENGTHS[version - 1] as number;
  const count = BLOCKS[version - 1] as number;
  const free = freeModules(version);
  // Bits that don't fill a codeword are dropped: version 2 has 359 free modules, which is 44
  // codewords and 7 bits over.
  const total = Math.floor(free / 8) - ecLength * count;
  const short = Math.floor(total / count);
  const longer = total % count;
  const blocks = Array.from({ length: count }, (_, i) => short + (i >= count - longer ? 1 : 0));
  return { ecLength, blocks, total };
}

/** How many modules are free for data, counted on a symbol that only has its function patterns. */
function freeModules(version: number): number {
  const { reserved } = drawFunctionPatterns(version);
  return reserved.flat().filter((taken) => !taken).length;
}

/**
 * The width of the length field grows at version 10, so the header depends on the version being
 * tried.
 */
const countBits = (version: number) => (version < 10 ? 8 : 16);

function chooseVersion(length: number): number {
  for (let version = 1; version <= MAX_VERSION; version++) {
    // The 4 is the mode marker. 14 bytes need 4 + 8 + 112 = 124 of the 128 bits in version 1; 15
    // bytes need 132 and move to version 2.
    if (4 + countBits(version) + 8 * length <= layout(version).total * 8) return version;
  }
  throw new Error(`Too much data for one QR symbol: ${length} bytes`);
}

function dataCodewords(bytes: Uint8Array, version: number): number[] {
  const capacity = layout(version).total;
  const binary = (value: number, length: number) => value.toString(2).padStart(length, "0");
  // 0100 marks byte mode.
  let bits = `0100${binary(bytes.length, countBits(version))}`;
  for (const byte of bytes) bits += binary(byte, 8);
  // The four zeros end the data and also complete the last byte, since the mode marker left the
  // bits four past a byte boundary.
  bits += "0".repeat(Math.min(4, capacity * 8 - bits.length));
  bits = bits.padEnd(Math.ceil(bits.length / 8) * 8, "0");

  const codewords = (bits.match(/.{8}/g) ?? []).map((byte) => parseInt(byte, 2));
  for (let i = 0; codewords.length < capacity; i++) codewords.push(PADDING[i % 2] as number);
  return codewords;
}

/**
 * Corrections are computed for each block, then the blocks are read column by column, so that
 * damage in one place is spread over several blocks. Blocks [1, 2] and [3, 4, 5] give 1, 3, 2, 4,
 * 5: a shorter block adds nothing to the last column.
 */
function interleave(data: number[], version: number): number[] {
  const { ecLength, blocks } = layout(version);
  const generator = rsGenerator(ecLength);
  let at = 0;
  // The start is read before the assignment moves `at`, so the slices follow each other without a
  // gap.
  const parts = blocks.map((length) => data.slice(at, (at += length)));
  const corrections = parts.map((part) => rsEncode(part, generator));
  const byColumns = (lists: number[][]) =>
    Array.from({ length: Math.max(...lists.map((list) => list.length)) }, (_, i) =>
      lists.flatMap((list) => list[i] ?? []),
    ).flat();
  return [...byColumns(parts), ...byColumns(corrections)];
}

/** Multiplication in the field with 256 elements, which error correction uses. */
function multiply(a: number, b: number): number {
  let product = 0;
  for (let bit = 7; bit >= 0; bit--) {
    // Doubles the product and, if it passes 8 bits, reduces it with 0x11d: 0x80 times 2 is 0x100,
    // which becomes 0x1d.
    product = (product << 1) ^ ((product >>> 7) * 0x11d);
    product ^= ((b >>> bit) & 1) * a;
  }
  return product;
}

/** The coefficients of the generator polynomial without the leading 1, the highest degree first. */
function rsGenerator(degree: number): number[] {
  const result = [...Array<number>(degree - 1).fill(0), 1];
  let root = 1;
  for (let i = 0; i < degree; i++) {
    // Must run upwards, because each step needs the old value of the next coefficient.
    for (let j = 0; j < degree; j++) {
      result[j] = multiply(result[j] as number, root) ^ (result[j + 1] ?? 0);
    }
    root = multiply(root, 2);
  }
  return result;
}

/**
 * Polynomial long division: what remains after the last data codeword is the correction. The shift
 * and the push keep `rest` as long as the generator.
 */
function rsEncode(data: number[], generator: number[]): number[] {
  const rest = generator.map(() => 0);
  for (const value of data) {
    const factor = value ^ (rest.shift() as number);
    rest.push(0);
    generator.forEach((coefficient, i) => {
      rest[i] = (rest[i] as number) ^ multiply(coefficient, factor);
    });
  }
  return rest;
}

interface Canvas {
  size: number;
  modules: boolean[][];
  /** The function patterns, such as the three large squares. They contain no data. */
  reserved: boolean[][];
}

function set({ modules, reserved }: Canvas, row: number, column: number, dark: boolean): void {
  // Positions outside the symbol are ignored. The corner squares rely on this, as their light
  // border reaches row or column -1.
  if (modules[row]?.[column] === undefined) return;
  modules[row][column] = dark;
  (reserved[row] as boolean[])[column] = true;
}

function drawFunctionPatterns(version: number): Canvas {
  const size = 4 * version + 17;
  const empty = () => Array.from({ length: size }, () => Array<boolean>(size).fill(false));
  const canvas: Canvas = { size, modules: empty(), reserved: empty() };

  // The timing lines come first, so that the squares drawn later overwrite them where they
  // overlap.
  for (let i = 0; i < size; i++) {
    set(canvas, 6, i, i % 2 === 0);
    set(canvas, i, 6, i % 2 === 0);
  }
  const square = (row: number, column: number, radius: number, light: number[]) => {
    for (let y = -radius; y <= radius; y++) {
      for (let x = -radius; x <= radius; x++) {
        // The distance from the centre in square rings. For the corner squares rings 2 and 4 are
        // light, and ring 4 is the border that separates them from the data.
        const ring = Math.max(Math.abs(x), Math.abs(y));
        set(canvas, row + y, column + x, !light.includes(ring));
      }
    }
  };
  const far = size - 4;
  for (const [row, column] of [
    [3, 3],
    [3, far],
    [far, 3],
  ] as const)
    square(row, column, 4, [2, 4]);

  const centers = alignmentCenters(version, size);
  const last = centers.length - 1;
  centers.forEach((row, i) =>
    centers.forEach((column, j) => {
      // These three centres would fall on the corner squares.
      const isFinder = (i === 0 && (j === 0 || j === last)) || (i === last && j === 0);
      if (!isFinder) square(row, column, 2, [1]);
    }),
  );
  // The mask doesn't matter here. This reserves the format modules, so that freeModules doesn't
  // count them and drawCodewords passes over them.
  drawFormat(canvas, 0);
  if (version >= 7) drawVersion(canvas, version);
  return canvas;
}

function alignmentCenters(version: number, size: number): number[] {
  if (version === 1) return [];
  const count = Math.floor(version / 7) + 2;
  // Version 7 has size 45 and 3 centres, so the step is 16 and the result 6, 22, 38. For version
  // 32 the formula would give 28, but the standard has 26.
  const step = version === 32 ? 26 : Math.ceil((size - 13) / (2 * count - 2)) * 2;
  const fromEnd = Array.from({ length: count - 1 }, (_, i) => size - 7 - i * step);
  return [6, ...fromEnd.reverse()];
}

/** The value, followed by its check bits. */
function withCheck(value: number, checkBits: number, generator: number): number {
  let rest = value;
  // Divides bit by bit, with XOR as subtraction; the remainder is the check bits.
  for (let i = 0; i < checkBits; i++) rest = (rest << 1) ^ ((rest >>> (checkBits - 1)) * generator);
  return (value << checkBits) | rest;
}

function drawFormat(canvas: Canvas, mask: number): void {
  const { size } = canvas;
  // Level M is written as 00, so the mask alone is the value. The XOR keeps mask 0 from giving
  // only light modules.
  const bits = withCheck(mask, 10, 0x537) ^ 0x5412;
  const bit = (i: number) => ((bits >>> i) & 1) === 1;
  for (let i = 0; i <= 5; i++) set(canvas, i, 8, bit(i));
  // Row 6 is left out here, and column 6 below, because the timing lines run there.
  set(canvas, 7, 8, bit(6));
  set(canvas, 8, 8, bit(7));
  set(canvas, 8, 7, bit(8));
  for (let i = 9; i < 15; i++) set(canvas, 8, 14 - i, bit(i));
  // The second copy of the same 15 bits, split between the top right and bottom left corners.
  for (let i = 0; i < 8; i++) set(canvas, 8, size - 1 - i, bit(i));
  for (let i = 8; i < 15; i++) set(canvas, size - 15 + i, 8, bit(i));
  set(canvas, size - 8, 8, true);
}

function drawVersion(canvas: Canvas, version: number): void {
  const bits = withCheck(version, 12, 0x1f25);
  // Writes the 18 bits twice, mirrored across the diagonal, beside the top right and bottom left
  // squares.
  for (let i = 0; i < 18; i++) {
    const dark = ((bits >>> i) & 1) === 1;
    const [along, across] = [Math.floor(i / 3), canvas.size - 11 + (i % 3)];
    set(canvas, along, across, dark);
    set(canvas, across, along, dark);
  }
}

/** Places the codewords in pairs of columns, up and down from the right. */
function drawCodewords(canvas: Canvas, codewords: number[], mask: number): void {
  const { size, modules, reserved } = canvas;
  let at = 0;
  let isUpward = true;
  for (let right = size - 1; right > 0; right -= 2) {
    // The column with the timing pattern is skipped.
    if (right === 6) right--;
    for (let step = 0; step < size; step++) {
      const row = isUpward ? size - 1 - step : step;
      for (const column of [right, right - 1]) {
        // A reserved module uses up no bit, since `at` only moves after this check.
        if (reserved[row]?.[column]) continue;
        // Takes the highest bit of each codeword first. Modules left over after the last codeword
        // read as 0, and are masked like the others.
        const bit = ((codewords[at >>> 3] ?? 0) >>> (7 - (at & 7))) & 1;
        at++;
        (modules[row] as boolean[])[column] = (bit === 1) !== maskAt(mask, row, column);
      }
    }
    isUpward = !isUpward;
  }
}

function maskAt(mask: number, i: number, j: number): boolean {
  const product = i * j;
  const rules = [
    (i + j) % 2,
    i % 2,
    j % 3,
    (i + j) % 3,
    (Math.floor(i / 2) + Math.floor(j / 3)) % 2,
    (product % 2) + (product % 3),
    ((product % 2) + (product % 3)) % 2,
    (((i + j) % 2) + (product % 3)) % 2,
  ];
  // A module is flipped where the rule gives 0. Rule 5 isn't reduced by a modulus, so both of its
  // remainders must be 0.
  return rules[mask] === 0;
}

/** How hard the symbol is to read: long runs, blocks and patterns like the corner squares count. */
function penalty(modules: boolean[][]): number {
  const text = (line: boolean[]) => line.map((dark) => (dark ? "1" : "0")).join("");
  const rows = modules.map(text);
  const columns = modules.map((_, i) => text(modules.map((row) => row[i] as boolean)));
  let score = 0;
  for (const line of [...rows, ...columns]) {
    // A run of 5 costs 3, and each further module adds 1.
    for (const [run] of line.matchAll(/0{5,}|1{5,}/g)) score += run.length - 2;
    // The lookahead consumes nothing, so overlapping patterns are each counted.
    for (const _ of line.matchAll(/(?=10111010000|00001011101)/g)) score += 40;
  }
  for (let y = 1; y < rows.length; y++) {
    // Blocks of 2 by 2 overlap too: a plain 3 by 3 area holds four and costs 12.
    for (let x = 1; x < rows.length; x++) {
      const [above, line] = [rows[y - 1] as string, rows[y] as string];
      const block = above.slice(x - 1, x + 1) + line.slice(x - 1, x + 1);
      if (block === "0000" || block === "1111") score += 3;
    }
  }
  // Half dark costs nothing, and each full 5 % away from that costs 10: 58 % dark gives 10.
  const dark = rows.join("").replaceAll("0", "").length;
  const total = rows.length ** 2;
  // Multiplied first, so that exactly 5 % counts as a full step.
  return score + Math.floor(Math.abs(dark * 20 - total * 10) / total) * 10;
}
