/*
 * Maps spreadsheet function names to code that takes evaluated operands and returns one cell: a
 * value, perhaps with a format. Many entries are just declared by the letters of their parameters
 * and handed to formulajs; the others are built here from small helpers that decide how blanks,
 * texts, errors and formats count. Two failures are kept apart: CellError is a result that a cell
 * can show, such as #N/A, while UnsupportedFormula means that the call isn't handled here and the
 * formula stays without a result. FUNCTIONS is filled when the module loads, so the tables it
 * draws on have to stand above it.
 */
import * as library from "@formulajs/formulajs";
import { format as formatNumber } from "numfmt";
import { conditionOf, matcherOf } from "./criteria.ts";
import { isDateFormat } from "./formats.ts";
import {
  CellError,
  cellsOf,
  commonFormat,
  compare,
  dayNumber,
  isRange,
  single,
  toBoolean,
  toNumber,
  toText,
  UnsupportedFormula,
  type Cell,
  type Operand,
  type Range,
  type Scalar,
} from "./values.ts";

/**
 * An operand is a single cell or a range, which is a list of rows, and isRange tells them apart.
 * Arguments left out of a call are absent, hence the defaults in many parameter lists below.
 */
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

function callLibrary(name: string, args: readonly unknown[]): Scalar {
  // STDEV.S is looked up as STDEVS, and STDEV reaches the same function through its alias. A name
  // that isn't found gives undefined and ends as unsupported.
  const plain = name.replaceAll(".", "");
  const apply = (library as unknown as Record<string, LibraryFunction>)[ALIASES.get(plain) ?? plain];
  const result = apply?.(...args);
  // The library hands errors back as values. Throwing them spares callers such as the aggregates a
  // check before they go on calculating.
  if (result instanceof Error) throw new CellError(result.message);
  // Its own numbers of days are wrong in some time zones.
  if (result instanceof Date) return dayNumber(result.getFullYear(), result.getMonth() + 1, result.getDate());
  // Neither infinity nor NaN can be stored as a cell's number.
  if (typeof result === "number" && !Number.isFinite(result)) throw new CellError("#NUM!");
  if (typeof result === "number" || typeof result === "string" || typeof result === "boolean") return result;
  throw new UnsupportedFormula();
}

const isError = (value: Scalar) => value instanceof CellError;

/** Of ranges only what is a number counts, of single values also what can be read as one. */
const numbersOf = (args: readonly Operand[]): number[] =>
  args.flatMap((arg) => {
    if (!isRange(arg)) return [toNumber(arg.value)];
    return cellsOf(arg).flatMap(({ value }) => {
      // An error within a range isn't skipped like text, so a sum over a cell with #N/A is #N/A as
      // well.
      if (value instanceof CellError) throw value;
      return typeof value === "number" ? [value] : [];
    });
  });

const sum = (values: readonly number[]) => values.reduce((one, other) => one + other, 0);

function average(values: readonly number[]): number {
  // Also what AVERAGEIF and AVERAGEIFS give when no number is selected.
  if (values.length === 0) throw new CellError("#DIV/0!");
  return sum(values) / values.length;
}

/**
 * Reduced step by step, because spreading a very long list into the arguments of Math.max can
 * exceed the stack. Without numbers the result is 0.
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

/** By their parameters: numbers, texts, or the numbers of a range. A result with "=" is of the first one's kind. */
const LIBRARY_FUNCTIONS: Readonly<Record<string, string>> = {
  "": "PI TODAY",
  n: "DAY EVEN EXP HOUR ISOWEEKNUM LN LOG10 MINUTE MONTH ODD SIGN SQRT YEAR",
  "n=": "ABS INT",
  nn: "DAYS EDATE EOMONTH LOG MOD POWER QUOTIENT WEEKDAY WEEKNUM",
  "nn=": "CEILING FLOOR MROUND ROUND ROUNDDOWN ROUNDUP TRUNC",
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
  t: "LEN LOWER PROPER TRIM UPPER VALUE",
  tn: "LEFT REPT RIGHT",
  tnn: "MID",
  tnnt: "REPLACE",
  tt: "EXACT",
  ttn: "FIND SEARCH",
  tttn: "SUBSTITUTE",
};
/**
 * These return day numbers, which would show as plain numbers without a date format.
 */
const DATE_FUNCTIONS = new Set(["DATE", "EDATE", "EOMONTH", "TODAY", "WORKDAY"]);

function libraryFunction(name: string, parameters: string): Apply {
  return (args) => {
    // The letters are also the highest number of arguments: ROUND, with "nn=", takes two. With
    // fewer, the library has to cope with those left out.
    if (args.length > parameters.replace("=", "").length) throw new UnsupportedFormula();
    const values = args.map((arg, at) => {
      // The whole range becomes one flat list of its numbers, passed as a single argument.
      if (parameters[at] === "r") return numbersOf([arg]);
      const { value } = single(arg);
      return parameters[at] === "t" ? toText(value) : toNumber(value);
    });
    const [first] = args;
    // The format of the first argument, so that ROUND of an amount stays an amount. PI and TODAY
    // have no argument and thus no format here.
    const own = first && commonFormat(cellsOf(first));
    const value = callLibrary(name, values);
    // EDATE of a cell with a date format keeps that format. DATE made from plain numbers falls
    // back to year, month and day.
    if (DATE_FUNCTIONS.has(name)) return { value, format: isDateFormat(own) ? own : "yyyy-mm-dd" };
    return { value, format: parameters.endsWith("=") ? own : undefined };
  };
}

/** The cells of `range` for which all pairs of a range and a condition hold. */
function selected(range: Operand, conditions: readonly Operand[]): Cell[] {
  const cells = cellsOf(range);
  // Ranges and conditions alternate, so test number 1 has its range at index 2 and its condition
  // at index 3.
  const tests = Array.from({ length: conditions.length / 2 }, (_, at) => {
    const tested = cellsOf(conditions[2 * at] as Operand);
    // Cells are matched by their position in the flat lists, which has a meaning only when both
    // are equally long.
    if (tested.length !== cells.length) throw new UnsupportedFormula();
    return { tested, holds: conditionOf(single(conditions[2 * at + 1]).value) };
  });
  return cells.filter((_, index) => tests.every(({ tested, holds }) => holds((tested[index] as Cell).value)));
}

const ofSelected =
  (apply: (values: readonly number[]) => number): Apply =>
  ([range = [], ...conditions]) => {
    const cells = selected(range, conditions);
    // The selected cells are wrapped as a range of one row. As a range, texts among them are
    // passed over; as single values they would be read as numbers.
    return { value: apply(numbersOf([[cells]])), format: commonFormat(cells) };
  };

/** A range and its condition, then perhaps another range to take the numbers from. */
const ofOneCondition =
  (apply: (values: readonly number[]) => number): Apply =>
  ([tested = [], condition = [], range = tested]) =>
    ofSelected(apply)([range, tested, condition]);

/**
 * Errors aren't thrown here but counted like other values: COUNTA includes a cell with #N/A, COUNT
 * passes over it.
 */
const count =
  (isCounted: (value: Scalar) => boolean): Apply =>
  (args) => ({ value: args.flatMap(cellsOf).filter(({ value }) => isCounted(value)).length });

/** From 0. Without `isExact`, of the last value that isn't above the wanted one. */
function positionOf(wanted: Scalar, cells: readonly Cell[], isExact: boolean): number {
  if (wanted instanceof CellError) throw wanted;
  const fits = matcherOf(wanted);
  // The near search returns the last match, so it expects ascending values: among 10, 20 and 30, a
  // wanted 25 gives position 1. Cells of another type, such as a heading above numbers, are
  // ignored.
  const found = isExact
    ? cells.findIndex(({ value }) => fits(value))
    : cells.findLastIndex(
        ({ value }) => typeof value === typeof wanted && !isError(value) && compare(value, wanted) <= 0,
      );
  if (found < 0) throw new CellError("#N/A");
  return found;
}

/**
 * Turns rows into columns, so that HLOOKUP can use the same search down the first column as
 * VLOOKUP. The first row sets the width.
 */
const transposed = (range: Range): Range =>
  (range[0] ?? []).map((_, at) => range.map((row) => row[at] as Cell));

/**
 * A single cell passes as a range of one row and one column. A required argument that is absent
 * makes the formula unsupported.
 */
const rangeOf = (operand: Operand | undefined): Range => {
  if (operand === undefined) throw new UnsupportedFormula();
  return isRange(operand) ? operand : [[operand]];
};

/**
 * Row and column count from 1, as in formulas. A position outside the range is #REF!.
 */
function cellAt(range: Range, row: number, column: number): Cell {
  const cell = range[row - 1]?.[column - 1];
  if (!cell) throw new CellError("#REF!");
  return cell;
}

const lookUp =
  (isAcross: boolean): Apply =>
  ([wanted, table, index, isNear]) => {
    const range = isAcross ? transposed(rangeOf(table)) : rangeOf(table);
    // Without a fourth argument the search is the near one, as in spreadsheets. An exact match has
    // to be asked for with a value that reads as false.
    const isExact = isNear !== undefined && !toBoolean(single(isNear).value);
    const firsts = range.map((row) => row[0] as Cell);
    // positionOf counts from 0 and cellAt from 1.
    const row = positionOf(single(wanted).value, firsts, isExact) + 1;
    return cellAt(range, row, toNumber(single(index).value));
  };

const choose = (test: Operand | undefined) => toBoolean(single(test).value);

const joined = (cells: readonly Cell[], separator = "") =>
  cells.map(({ value }) => toText(value)).join(separator);

/**
 * In ranges, texts and empty cells are left out: AND over TRUE, an empty cell and TRUE is true. A
 * value given directly isn't left out but has to be readable as true or false.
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

const orElse =
  (isReplaced: (value: Scalar) => boolean): Apply =>
  ([tried, other = { value: null }]) => {
    // The error has to arrive as the value of a cell, since one thrown while the arguments are
    // evaluated would never get here. If nothing is replaced, the cell is returned whole and keeps
    // its format.
    const cell = single(tried);
    return isReplaced(cell.value) ? single(other) : cell;
  };

const tests =
  (isTrue: (value: Scalar) => boolean): Apply =>
  ([tested]) => ({ value: isTrue(single(tested).value) });

/**
 * A later entry replaces an earlier one of the same name, so a function written out below would
 * win over one from the library table.
 */
export const FUNCTIONS: ReadonlyMap<string, Apply> = new Map<string, Apply>([
  ...Object.entries(LIBRARY_FUNCTIONS).flatMap(([parameters, names]) =>
    names.split(" ").map((name) => [name, libraryFunction(name, parameters)] as const),
  ),
  ...AGGREGATES.entries().map(
    ([name, apply]) =>
      [
        name,
        (args: readonly Operand[]) => ({
          value: apply(numbersOf(args)),
          format: commonFormat(args.flatMap(cellsOf)),
        }),
      ] as const,
  ),
  ["PRODUCT", (args) => ({ value: numbersOf(args).reduce((one, other) => one * other, 1) })],
  [
    "SUMPRODUCT",
    (args) => {
      const columns = args.map(cellsOf);
      // The factors are paired by position, so all arguments need the same number of cells.
      if (columns.some(({ length }) => length !== columns[0]?.length)) throw new CellError("#VALUE!");
      const valueAt = ({ value }: Cell) => {
        if (value instanceof CellError) throw value;
        // Text and empty cells count as 0 instead of being skipped, which would shift the pairs: 2
        // and 3 times 10 and "x" is 20 + 0.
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
  ["COUNTIF", ([range = [], condition = []]) => ({ value: selected(range, [range, condition]).length })],
  ["COUNTIFS", ([range = [], ...rest]) => ({ value: selected(range, [range, ...rest]).length })],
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
      // 0 asks for an exact match and a positive kind, the default, for the near one. The search
      // in descending lists isn't handled.
      if (order < 0) throw new UnsupportedFormula();
      return { value: positionOf(single(wanted).value, rangeOf(range).flat(), order === 0) + 1 };
    },
  ],
  [
    "INDEX",
    ([table, row, column]) => {
      const range = rangeOf(table);
      const at = toNumber(single(row).value);
      if (column) return cellAt(range, at, toNumber(single(column).value));
      // With just one position, a single row is counted across and a column down: the second of
      // A1:C1 is B1, the second of A1:A9 is A2.
      return range.length === 1 ? cellAt(range, 1, at) : cellAt(range, at, 1);
    },
  ],
  [
    "XLOOKUP",
    ([wanted, keys, results, otherwise, ...others]) => {
      // The match and search modes that may follow would change which cell is found, so they
      // aren't ignored.
      if (others.length > 0) throw new UnsupportedFormula();
      const fits = matcherOf(single(wanted).value);
      const at = rangeOf(keys)
        .flat()
        .findIndex(({ value }) => fits(value));
      // Without a fourth argument, the position -1 finds no cell below and ends as #N/A, just like
      // a list of results that is too short.
      if (at < 0 && otherwise) return single(otherwise);
      const cell = rangeOf(results).flat()[at];
      if (!cell) throw new CellError("#N/A");
      return cell;
    },
  ],
  ["IF", ([test, one = { value: true }, other = { value: false }]) => single(choose(test) ? one : other)],
  [
    "IFS",
    (args) => {
      // Tests stand at even positions, each followed by its result. The search stops at the first
      // true one, so an error in a later test doesn't matter.
      const at = args.findIndex((test, index) => index % 2 === 0 && choose(test));
      if (at < 0) throw new CellError("#N/A");
      return single(args[at + 1]);
    },
  ],
  [
    "SWITCH",
    ([subject, ...cases]) => {
      const { value } = single(subject);
      const at = cases.findIndex((each, index) => {
        // A last case without a partner is the default and must not be compared with the subject.
        return index % 2 === 0 && index + 1 < cases.length && compare(value, single(each).value) === 0;
      });
      // An even number of cases is all pairs, so there is no default to fall back on. With 1, "a",
      // "b" and a subject of 2, nothing fits, and the last of the three, "b", is returned.
      if (at < 0 && cases.length % 2 === 0) throw new CellError("#N/A");
      return single(cases[at < 0 ? cases.length - 1 : at + 1]);
    },
  ],
  ["IFERROR", orElse(isError)],
  ["IFNA", orElse((value) => value instanceof CellError && value.message === "#N/A")],
  ["AND", logical((values) => values.every(Boolean))],
  ["OR", logical((values) => values.some(Boolean))],
  ["NOT", ([test]) => ({ value: !choose(test) })],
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
      // Empty cells that are kept still get their separators.
      const shown = choose(skipsEmpty) ? cells.filter(({ value }) => value !== null && value !== "") : cells;
      return { value: joined(shown, toText(single(separator).value)) };
    },
  ],
  [
    "TEXT",
    ([shown, pattern]) => {
      const { value } = single(shown);
      const code = toText(single(pattern).value);
      // A text stays as it is, whatever the pattern. Dates arrive as day numbers, so a date
      // pattern works on them too.
      return { value: typeof value === "string" ? value : formatNumber(code, toNumber(value)) };
    },
  ],
]);
