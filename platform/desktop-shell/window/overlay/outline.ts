export type Strip = readonly [x: number, y: number, width: number, height: number];

/** The browser paints on white: a fainter pixel would be seen as part of a bright rim. */
const MINIMUM_ALPHA = 128;

/** What a picture covers, row by row. It has four bytes a pixel, of which the last is the alpha. */
export function outlineOf(pixels: Uint8Array, width: number, height: number): Strip[] {
  const strips: Strip[] = [];
  for (let y = 0; y < height; y++) {
    let start: number | undefined;
    for (let x = 0; x <= width; x++) {
      const isCovered = x < width && (pixels[(y * width + x) * 4 + 3] ?? 0) >= MINIMUM_ALPHA;
      if (isCovered) start ??= x;
      else if (start !== undefined) {
        strips.push([start, y, x - start, 1]);
        start = undefined;
      }
    }
  }
  return strips;
}
