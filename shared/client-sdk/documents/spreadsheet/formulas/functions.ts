/*
 * Holds the functions that formulas may call, in a map from upper-case names to implementations
 * that take operands and return a cell. Many come from the library: a string of letters tells how
 * to convert their arguments, and `callLibrary` brings the outcome back to a number, text or
 * boolean. Those that select, look up or branch are written here, as they need whole ranges,
 * formats or errors as values. They throw CellError for an error that a cell shows, and
 * UnsupportedFormula to give up the formula. Operands arrive already calculated, so IF only
 * chooses between finished results.
 */
import * as library from "@formulajs/formulajs";
import { format as formatNumber } from "numfmt";
import { conditionOf, matcherOf } from "./criteria.ts";
import { dateDifference } from "./dates.ts";
import { isDateFormat } from "./formats.ts";
import { cellsOf, isRange, rangeOf, single, type Operand, type Range } from "./range.ts";
import { ROUNDING } from "./rounding.ts";
import {
  CellError,
  commonFormat,
  compare,
  dayNumber,
  fifteenDigits,
  numberIn,
  sum,
  toBoolean,
  toNumber,
  toText,
  UnsupportedFormula,
  type Cell,
  type Scalar,
} from "./values.ts";

type Apply = (args: readonly Operand[]) => Cell;
type LibraryFunction = (...args: unknown[]) => unknown;

/** Names that the library has under others. */
const ALIASES = new Map([
  ["STDEV", "STDEVS"],
  ["VAR", "VARS"],
  ["MODE", "MODESNGL"],
  ["RANK", "RANKEQ"],
  ["PERCENTILE", "PERCENTILEINC"],
  ["QUARTILE", "QUARTILEINC"],
]);

/**
 * Exceptions come first: DATEDIF, texts that `numberIn` can read for VALUE, and what ROUNDING has.
 * For the rest, dots are dropped before the aliases apply, so STDEV.S and STDEV both end at
 * STDEVS.
 */
function callLibrary(name: string, args: readonly unknown[]): Scalar {
  if (name === "DATEDIF") return dateDifference(...(args as [number, number, string]));
  // The library knows no dates there.
  const read = name === "VALUE" ? numberIn(String(args[0])) : undefined;
  if (read !== undefined) return read;
  const round = ROUNDING.get(name);
  if (round) return round(...(args as number[]));
  const plain = name.replaceAll(".", "");
  const apply = (library as unknown as Record<string, LibraryFunction>)[ALIASES.get(plain) ?? plain];
  // A name that the library lacks gives undefined, which passes all checks down to the last throw.
  const result = apply?.(...args);
  if (result instanceof Error) throw new CellError(result.message);
  // Its own numbers of days are wrong in some time zones.
  if (result instanceof Date) return dayNumber(result.getFullYear(), result.getMonth() + 1, result.getDate());
  if (typeof result === "number" && !Number.isFinite(result)) throw new CellError("#NUM!");
  if (typeof result === "number" || typeof result === "string" || typeof result === "boolean") return result;
  throw new UnsupportedFormula();
}

const isError = (value: Scalar) => value instanceof CellError;

/** Of ranges only what is a number counts, of single values also what can be read as one. */
const numbersOf = (args: readonly Operand[], cells = args.map(cellsOf)): number[] =>
  args.flatMap((arg, at) => (isRange(arg) ? numbersIn(cells[at] ?? []) : [toNumber(arg.value)]));

/**
 * Texts, booleans and empty cells are passed over, while the first error ends the calculation and
 * becomes its result.
 */
function numbersIn(cells: readonly Cell[]): number[] {
  const numbers: number[] = [];
  for (const { value } of cells) {
    if (value instanceof CellError) throw value;
    if (typeof value === "number") numbers.push(value);
  }
  return numbers;
}

function average(values: readonly number[]): number {
  if (values.length === 0) throw new CellError("#DIV/0!");
  return sum(values) / values.length;
}

/**
 * Starts from the first number, as from 0 the largest of -3 and -5 would be 0. Without numbers the
 * result is 0. Spreading a long column into one Math.max call could exceed the limit for
 * arguments.
 */
const largest = (values: readonly number[]) =>
  values.reduce((one, other) => Math.max(one, other), values[0] ?? 0);
const smallest = (values: readonly number[]) =>
  values.reduce((one, other) => Math.min(one, other), values[0] ?? 0);

/** Their results are of the same kind as the numbers. */
const AGGREGATES = new Map<string, (values: readonly number[]) => number>([
  ["AVERAGE", average],
  ["MAX", largest],
  ["MIN", smallest],
  ["SUM", sum],
  ...["GEOMEAN", "HARMEAN", "MEDIAN", "MODE", "MODE.SNGL", "STDEV", "STDEV.P", "STDEV.S", "STDEVP"].map(
    (name) => [name, (values: readonly number[]) => toNumber(callLibrary(name, [values]))] as const,
  ),
]);

function aggregate(apply: (values: readonly number[]) => number): Apply {
  /** Many rows ask for the same total. */
  const totals = new WeakMap<Operand, Cell>();
  return (args) => {
    const [first] = args;
    // Totals are kept by operand object, which helps because the calculator hands out the same
    // Range again for the same reference. Several arguments have no one object to stand for them,
    // so they are calculated anew.
    const known = args.length === 1 && first ? totals.get(first) : undefined;
    if (known) return known;
    const cells = args.map(cellsOf);
    const total = { value: apply(numbersOf(args, cells)), format: commonFormat(cells.flat()) };
    if (args.length === 1 && first) totals.set(first, total);
    return total;
  };
}

/** By their parameters: numbers, texts, or the numbers of a range. A result with "=" is of the first one's kind. */
const LIBRARY_FUNCTIONS: Readonly<Record<string, string>> = {
  "": "PI TODAY",
  n: "CHAR DAY EVEN EXP HOUR ISOWEEKNUM LN LOG10 MINUTE MONTH ODD SIGN SQRT YEAR",
  "n=": "ABS INT",
  nn: "DAYS EDATE EOMONTH LOG POWER QUOTIENT WEEKDAY WEEKNUM",
  "nn=": "CEILING FLOOR MOD MROUND ROUND ROUNDDOWN ROUNDUP TRUNC",
  nnn: "DATE YEARFRAC",
  nnnnn: "FV NPER PMT PV",
  nnnnnn: "IPMT PPMT RATE",
  nnr: "NETWORKDAYS WORKDAY",
  nnt: "DATEDIF",
  nr: "NPV",
  nrn: "RANK RANK.EQ",
  r: "VAR VAR.P VAR.S VARP",
  rn: "IRR",
  "rn=": "LARGE PERCENTILE PERCENTILE.INC QUARTILE QUARTILE.INC SMALL",
  t: "CODE LEN LOWER PROPER TRIM UPPER VALUE",
  tn: "LEFT REPT RIGHT",
  tnn: "MID",
  tnnt: "REPLACE",
  tt: "EXACT",
  ttn: "FIND SEARCH",
  tttn: "SUBSTITUTE",
};
const DATE_FUNCTIONS = new Set(["DATE", "EDATE", "EOMONTH", "TODAY", "WORKDAY"]);

/**
 * ROUND has the parameters "nn=": up to two arguments read as numbers, and the first one's format
 * for the result. Fewer arguments are passed on as they are, more give up the formula.
 */
function libraryFunction(name: string, parameters: string): Apply {
  return (args) => {
    if (args.length > parameters.replace("=", "").length) throw new UnsupportedFormula();
    const values = args.map((arg, at) => {
      if (parameters[at] === "r") return numbersOf([arg]).map(fifteenDigits);
      const { value } = single(arg);
      return parameters[at] === "t" ? toText(value) : fifteenDigits(toNumber(value));
    });
    const [first] = args;
    const own = first && commonFormat(cellsOf(first));
    const value = callLibrary(name, values);
    // A day number needs a date format to be shown as a date. EDATE of a cell in "d.m.yyyy" keeps
    // that format; DATE(2024,5,1) has none to keep and gets the default.
    if (DATE_FUNCTIONS.has(name)) return { value, format: isDateFormat(own) ? own : "yyyy-mm-dd" };
    return { value, format: parameters.endsWith("=") ? own : undefined };
  };
}

/** Where all pairs of a range and a condition hold. */
function positionsWhere(size: number, pairs: readonly Operand[]): readonly number[] {
  const conditions = Array.from({ length: pairs.length / 2 }, (_, at) => {
    const tested = rangeOf(pairs[2 * at]);
    // Positions are plain indexes that all pairs share, so each tested range needs as many cells
    // as the one counted or summed.
    if (tested.size !== size) throw new UnsupportedFormula();
    return { tested, ...conditionOf(single(pairs[2 * at + 1]).value) };
  });
  // Where a condition names one value, `positionsOf` may list candidates for it. The shortest list
  // is enough to start from, since a hit must fulfil every condition: with lists of 3 and 400
  // positions, only 3 are tested.
  const [fewest] = conditions
    .flatMap(({ tested, wanted }) => (wanted === undefined ? [] : [tested.positionsOf(wanted)]))
    .filter((positions) => positions !== undefined)
    .sort((one, other) => one.length - other.length);
  if (fewest)
    return fewest.filter((at) => conditions.every(({ tested, holds }) => holds(tested.at(at).value)));
  const columns = conditions.map(({ tested, holds }) => ({ cells: tested.cells, holds }));
  const positions: number[] = [];
  for (let at = 0; at < size; at += 1)
    if (columns.every(({ cells, holds }) => holds((cells[at] as Cell).value))) positions.push(at);
  return positions;
}

/**
 * The range of numbers comes first and the pairs after it, as in SUMIFS. Only the chosen cells
 * decide the format and can pass on an error.
 */
const ofSelected =
  (apply: (values: readonly number[]) => number): Apply =>
  ([operand, ...pairs]) => {
    const range = rangeOf(operand);
    const cells = positionsWhere(range.size, pairs).map(range.at);
    return { value: apply(numbersIn(cells)), format: commonFormat(cells) };
  };

/** A range and its condition, then perhaps another range to take the numbers from. */
const ofOneCondition =
  (apply: (values: readonly number[]) => number): Apply =>
  ([tested, condition, range = tested]) =>
    ofSelected(apply)([rangeOf(range), rangeOf(tested), rangeOf(condition)]);

const countWhere: Apply = (pairs) => ({ value: positionsWhere(rangeOf(pairs[0]).size, pairs).length });

const count =
  (isCounted: (value: Scalar) => boolean): Apply =>
  (args) => ({ value: args.flatMap(cellsOf).filter(({ value }) => isCounted(value)).length });

/** From 0. Without `isExact`, of the last value that isn't above the wanted one. */
function positionOf(wanted: Scalar, range: Range, isExact: boolean): number {
  if (wanted instanceof CellError) throw wanted;
  // Among 10, 20 and 30, a wanted 25 gives index 1. Values of another type are skipped, so a
  // heading above numbers isn't compared.
  const found = isExact
    ? exactPositionOf(wanted, range)
    : range.cells.findLastIndex(
        ({ value }) => typeof value === typeof wanted && !isError(value) && compare(value, wanted) <= 0,
      );
  if (found < 0) throw new CellError("#N/A");
  return found;
}

/** -1 for none. */
function exactPositionOf(wanted: Scalar, range: Range): number {
  const fits = matcherOf(wanted);
  const positions = range.positionsOf(wanted);
  // Candidates are tested again with `fits`. Without a list, the cells are searched from the
  // start.
  if (positions) return positions.find((at) => fits(range.at(at).value)) ?? -1;
  return range.cells.findIndex(({ value }) => fits(value));
}

function cellAt(range: Range, row: number, column: number): Cell {
  // Row and column count from 1, and decimals are cut off. In a range 3 wide, row 2 and column 3
  // give index 1 * 3 + 2 = 5.
  const [y, x] = [row, column].map((place) => Math.floor(fifteenDigits(place)) - 1) as [number, number];
  const index = y * range.width + x;
  // Negating the whole makes NaN fail, too, as comparisons with it are false. Without the check of
  // x, a column too far right would run into the next row.
  if (!(y >= 0 && x >= 0 && x < range.width && index < range.size)) throw new CellError("#REF!");
  return range.at(index);
}

const lookUp =
  (isAcross: boolean): Apply =>
  ([wanted, table, index, isNear]) => {
    const range = isAcross ? rangeOf(table).transposed : rangeOf(table);
    // Leaving out the last argument asks for the nearest match, so an exact one needs an explicit
    // FALSE.
    const isExact = isNear !== undefined && !toBoolean(single(isNear).value);
    const row = positionOf(single(wanted).value, range.firstColumn, isExact) + 1;
    return cellAt(range, row, toNumber(single(index).value));
  };

const choose = (test: Operand | undefined) => toBoolean(single(test).value);

const joined = (cells: readonly Cell[], separator = "") =>
  cells.map(({ value }) => toText(value)).join(separator);

/**
 * In ranges, empty cells and texts don't count, while a value given directly goes to `toBoolean`
 * whatever it is.
 */
const logical =
  (apply: (values: readonly boolean[]) => boolean): Apply =>
  (args) => ({
    value: apply(
      args.flatMap((arg) =>
        cellsOf(arg).flatMap(({ value }) =>
          isRange(arg) && (value === null || typeof value === "string") ? [] : [toBoolean(value)],
        ),
      ),
    ),
  });

/**
 * An error can be replaced here only because it arrives as a value, not as an exception. Without a
 * replacement the result is empty.
 */
const orElse =
  (isReplaced: (value: Scalar) => boolean): Apply =>
  ([tried, other = { value: null }]) => {
    const cell = single(tried);
    return isReplaced(cell.value) ? single(other) : cell;
  };

const tests =
  (isTrue: (value: Scalar) => boolean): Apply =>
  ([tested]) => ({ value: isTrue(single(tested).value) });

export const FUNCTIONS: ReadonlyMap<string, Apply> = new Map<string, Apply>([
  ...Object.entries(LIBRARY_FUNCTIONS).flatMap(([parameters, names]) =>
    names.split(" ").map((name) => [name, libraryFunction(name, parameters)] as const),
  ),
  ...AGGREGATES.entries().map(([name, apply]) => [name, aggregate(apply)] as const),
  ["PRODUCT", (args) => ({ value: numbersOf(args).reduce((one, other) => one * other, 1) })],
  [
    "SUMPRODUCT",
    (args) => {
      const columns = args.map(cellsOf);
      if (columns.some(({ length }) => length !== columns[0]?.length)) throw new CellError("#VALUE!");
      // What isn't a number counts as 0, TRUE included: columns of 2, 3 and 4, "x" give 2 * 4 + 3
      // * 0 = 8. An error in any cell becomes the result.
      const valueAt = ({ value }: Cell) => {
        if (value instanceof CellError) throw value;
        return typeof value === "number" ? value : 0;
      };
      const products = (columns[0] ?? []).map((_, at) =>
        columns.reduce((product, cells) => product * valueAt(cells[at] as Cell), 1),
      );
      return { value: sum(products), format: commonFormat(columns.flat()) };
    },
  ],
  ["COUNT", count((value) => typeof value === "number")],
  ["COUNTA", count((value) => value !== null)],
  ["COUNTBLANK", count((value) => value === null || value === "")],
  ["COUNTIF", countWhere],
  ["COUNTIFS", countWhere],
  ["SUMIF", ofOneCondition(sum)],
  ["AVERAGEIF", ofOneCondition(average)],
  ["SUMIFS", ofSelected(sum)],
  ["AVERAGEIFS", ofSelected(average)],
  ["MAXIFS", ofSelected(largest)],
  ["MINIFS", ofSelected(smallest)],
  ["VLOOKUP", lookUp(false)],
  ["HLOOKUP", lookUp(true)],
  [
    "MATCH",
    ([wanted, range, kind = { value: 1 }]) => {
      const order = toNumber(single(kind).value);
      // Negative kinds are for lists in falling order, which `positionOf` doesn't search.
      if (order < 0) throw new UnsupportedFormula();
      return { value: positionOf(single(wanted).value, rangeOf(range), order === 0) + 1 };
    },
  ],
  [
    "INDEX",
    ([table, row, column]) => {
      const range = rangeOf(table);
      const at = toNumber(single(row).value);
      if (column) return cellAt(range, at, toNumber(single(column).value));
      // In a single row, one number means the column: INDEX(A1:C1,2) is B1. Otherwise it is the
      // row in the first column.
      return range.width === range.size ? cellAt(range, 1, at) : cellAt(range, at, 1);
    },
  ],
  [
    "XLOOKUP",
    ([wanted, keys, results, otherwise, ...others]) => {
      // Further arguments choose other ways to match or search, which aren't calculated here.
      if (others.length > 0) throw new UnsupportedFormula();
      const at = exactPositionOf(single(wanted).value, rangeOf(keys));
      if (at < 0 && otherwise) return single(otherwise);
      const range = rangeOf(results);
      if (range.size !== rangeOf(keys).size) throw new UnsupportedFormula();
      if (at < 0) throw new CellError("#N/A");
      return range.at(at);
    },
  ],
  ["IF", ([test, one = { value: true }, other = { value: false }]) => single(choose(test) ? one : other)],
  [
    "IFS",
    (args) => {
      // Tests stand at even positions, each before its result. The search stops at the first true
      // one, so later tests aren't even converted.
      const at = args.findIndex((test, index) => index % 2 === 0 && choose(test));
      if (at < 0) throw new CellError("#N/A");
      return single(args[at + 1]);
    },
  ],
  [
    "SWITCH",
    ([subject, ...cases]) => {
      const { value } = single(subject);
      // In SWITCH(2,1,"a",2,"b","c") the cases are 1, "a", 2, "b", "c": the match is at index 2
      // and gives "b". For 9 nothing matches, and the odd count shows that "c" is a default; an
      // even count has none and gives #N/A. The length check keeps the default from being compared
      // as a case.
      const at = cases.findIndex((each, index) => {
        return index % 2 === 0 && index + 1 < cases.length && compare(value, single(each).value) === 0;
      });
      if (at < 0 && cases.length % 2 === 0) throw new CellError("#N/A");
      return single(cases[at < 0 ? cases.length - 1 : at + 1]);
    },
  ],
  ["IFERROR", orElse(isError)],
  ["IFNA", orElse((value) => value instanceof CellError && value.message === "#N/A")],
  ["AND", logical((values) => values.every(Boolean))],
  ["OR", logical((values) => values.some(Boolean))],
  ["NOT", ([test]) => ({ value: !choose(test) })],
  ["ROWS", ([range]) => ({ value: rangeOf(range).size / rangeOf(range).width })],
  ["COLUMNS", ([range]) => ({ value: rangeOf(range).width })],
  ["ISBLANK", tests((value) => value === null)],
  ["ISERROR", tests(isError)],
  ["ISNUMBER", tests((value) => typeof value === "number")],
  ["ISTEXT", tests((value) => typeof value === "string")],
  ["CONCAT", (args) => ({ value: joined(args.flatMap(cellsOf)) })],
  ["CONCATENATE", (args) => ({ value: joined(args.map(single)) })],
  [
    "TEXTJOIN",
    ([separator, skipsEmpty, ...texts]) => {
      const cells = texts.flatMap(cellsOf);
      // Empty cells that are kept each add another separator.
      const shown = choose(skipsEmpty) ? cells.filter(({ value }) => value !== null && value !== "") : cells;
      return { value: joined(shown, toText(single(separator).value)) };
    },
  ],
  [
    "TEXT",
    ([shown, pattern]) => {
      const { value } = single(shown);
      const code = toText(single(pattern).value);
      // A text stays as it is, whatever the pattern; other values are made numbers first.
      return { value: typeof value === "string" ? value : formatNumber(code, toNumber(value)) };
    },
  ],
]);

/** The arguments of which each is one value, for functions that take ranges, too. */
const SINGLE_ARGUMENTS: Readonly<Record<string, readonly number[]>> = {
  ...Object.fromEntries(
    ["IF", "IFERROR", "IFNA", "ISBLANK", "ISERROR", "ISNUMBER", "ISTEXT", "NOT", "TEXT"].map((name) => [
      name,
      [0, 1, 2],
    ]),
  ),
  ...Object.fromEntries(["AVERAGEIF", "COUNTIF", "SUMIF"].map((name) => [name, [1]])),
  COUNTIFS: [1, 3, 5, 7],
  SUMIFS: [2, 4, 6, 8],
  MATCH: [0],
  VLOOKUP: [0],
};

/**
 * Asked only within SUMPRODUCT. RANK has "nrn", so its first and third arguments may be spread,
 * while the second stays whole. A function in neither table gets its ranges whole, which suits SUM
 * or AND.
 */
export function takesOneCell(name: string, at: number): boolean {
  const [parameters] =
    Object.entries(LIBRARY_FUNCTIONS).find(([, names]) => names.split(" ").includes(name)) ?? [];
  return parameters === undefined ? (SINGLE_ARGUMENTS[name]?.includes(at) ?? false) : parameters[at] !== "r";
}
