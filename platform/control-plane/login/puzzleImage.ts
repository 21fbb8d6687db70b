import { randomInt } from "node:crypto";

/**
 * Draws letters as strokes, bent a little differently each time and cut into pieces that come in any
 * order: eyes put them together at once, and nothing in the image's text says what they are.
 */

/** Strokes from point to point, each point an x from 0 to 4 and a y from 0 to 6. */
const letters: Readonly<Record<string, string>> = {
  A: "062046 1434",
  C: "4130100105163645",
  E: "40000646 0333",
  F: "400006 0333",
  H: "0006 4046 0343",
  K: "0006 4003 1346",
  L: "000646",
  M: "0600234046",
  N: "06004640",
  P: "06003041423303",
  R: "06003041423303 2346",
  T: "0040 2026",
  U: "000516364540",
  X: "0046 4006",
  Y: "0023 4023 2326",
  3: "01103041423313 334445361605",
  4: "300444 3036",
  7: "004016",
  9: "42331302011030414436",
};

export const PUZZLE_LETTERS = Object.keys(letters);

type Point = readonly [x: number, y: number];

const WIDTH = 200;
const HEIGHT = 64;
const PIECES = 4;

/** From -1 to 1. */
const any = () => randomInt(-1000, 1001) / 1000;

const pointsOf = (stroke: string): Point[] =>
  (stroke.match(/\d\d/g) ?? []).map(([x, y]) => [Number(x), Number(y)]);

/** Every line in several pieces. */
function split(points: readonly Point[]): [Point, Point][] {
  return points.slice(1).flatMap(([toX, toY], index) => {
    const [x, y] = points[index] ?? [toX, toY];
    const at = (part: number): Point => [x + ((toX - x) * part) / PIECES, y + ((toY - y) * part) / PIECES];
    return Array.from({ length: PIECES }, (_, part): [Point, Point] => [at(part), at(part + 1)]);
  });
}

/** Turns, sizes and places a letter. */
function placement(index: number, count: number): (point: Point) => Point {
  const angle = any() * 0.28;
  const size = 6.4 + any() * 0.9;
  const [sin, cos] = [Math.sin(angle), Math.cos(angle)];
  const centerX = ((index + 0.5) * WIDTH) / count + any() * 3;
  const centerY = HEIGHT / 2 + any() * 5;
  return ([x, y]) => {
    const [right, down] = [(x - 2) * size * 0.95, (y - 3) * size];
    return [centerX + right * cos - down * sin, centerY + right * sin + down * cos];
  };
}

/** Bends the whole image, so that no two letters of a kind are alike. */
function wave(): (point: Point) => Point {
  const [phase, length, height] = [any() * 3, 24 + any() * 6, 2.4 + any() * 0.6];
  return ([x, y]) => [x + Math.sin(y / 11 + phase) * 1.8, y + Math.sin(x / length + phase) * height];
}

function shuffled<Value>(list: readonly Value[]): Value[] {
  return list
    .map((value) => ({ value, place: randomInt(2 ** 32) }))
    .toSorted((one, other) => one.place - other.place)
    .map(({ value }) => value);
}

export function drawPuzzle(text: string): string {
  const bend = wave();
  const lines = text.split("").flatMap((letter, index) => {
    const place = placement(index, text.length);
    return (letters[letter] ?? "")
      .split(" ")
      .flatMap((stroke) => split(pointsOf(stroke)).map((line) => line.map((point) => bend(place(point)))));
  });
  // Dots only: a longer stroke would make another letter of an L.
  const noise = Array.from({ length: 16 }, (): Point[] => {
    const [x, y] = [((any() + 1) * WIDTH) / 2, ((any() + 1) * HEIGHT) / 2];
    return [
      [x, y],
      [x + any(), y + any()],
    ];
  });
  const path = shuffled([...lines, ...noise])
    .map((line) => `M${line.map(([x, y]) => `${x.toFixed(1)} ${y.toFixed(1)}`).join("L")}`)
    .join("");
  const svg = [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${WIDTH} ${HEIGHT}" width="${WIDTH}" height="${HEIGHT}">`,
    `<rect width="100%" height="100%" fill="#ffffff"/>`,
    `<path d="${path}" fill="none" stroke="#3f3f46" stroke-width="3" stroke-linecap="round"/></svg>`,
  ].join("");
  return `data:image/svg+xml;base64,${Buffer.from(svg).toString("base64")}`;
}
