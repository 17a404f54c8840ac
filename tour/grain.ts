const SIDE = 160;

/** The paper texture of the page: a tile of faint specks, the same at every start. */
export function grainTile(dark: boolean): string {
  const canvas = document.createElement("canvas");
  canvas.width = canvas.height = SIDE;
  const context = canvas.getContext("2d");
  if (!context) return "none";

  const tile = context.createImageData(SIDE, SIDE);
  const [grey, strength] = dark ? [255, 120] : [60, 190];
  let seed = dark ? 7 : 3;
  for (let at = 0; at < tile.data.length; at += 4) {
    seed = (seed * 16807) % 2147483647;
    const speck = seed / 2147483647 - 0.82;
    tile.data.set([grey, grey, grey, speck > 0 ? Math.round(speck * strength) : 0], at);
  }
  context.putImageData(tile, 0, 0);
  return `url(${canvas.toDataURL("image/png")})`;
}
