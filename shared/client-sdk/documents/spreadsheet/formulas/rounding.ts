import { CellError, fifteenDigits, plus } from "./values.ts";

/**
 * Functions that cut something off. In binary fractions, 4.35 * 100 is a little less than 435 and 0.6 / 0.2 less than
 * 3, so what they cut is rounded first to the digits that a spreadsheet counts.
 */

type Cut = (value: number) => number;

function ratio(value: number, divisor: number): number {
  if (divisor === 0) throw new CellError("#DIV/0!");
  return fifteenDigits(value / divisor);
}

/** Towards zero, away from it, or to the nearest, on both sides of it. */
const toPlaces =
  (cut: Cut) =>
  (value: number, places = 0): number => {
    const factor = 10 ** Math.abs(Math.trunc(places));
    const size = Math.abs(value);
    const rounded =
      places < 0 ? cut(fifteenDigits(size / factor)) * factor : cut(fifteenDigits(size * factor)) / factor;
    return value < 0 ? 0 - rounded : rounded;
  };

const toMultiple =
  (cut: Cut) =>
  (value: number, step = 0): number => {
    if (value > 0 && step < 0) throw new CellError("#NUM!");
    return fifteenDigits(cut(ratio(value, step)) * step);
  };

const ceiling = toMultiple(Math.ceil);

export const ROUNDING: ReadonlyMap<string, (...values: number[]) => number> = new Map(
  Object.entries({
    CEILING: (value: number, step = 0) => (step === 0 ? 0 : ceiling(value, step)),
    FLOOR: toMultiple(Math.floor),
    INT: Math.floor,
    MOD: (value: number, divisor = 0) => plus(value, -divisor * Math.floor(ratio(value, divisor))),
    QUOTIENT: (value: number, divisor = 0) => Math.trunc(ratio(value, divisor)),
    ROUND: toPlaces(Math.round),
    ROUNDDOWN: toPlaces(Math.floor),
    ROUNDUP: toPlaces(Math.ceil),
    TRUNC: toPlaces(Math.floor),
  }),
);
