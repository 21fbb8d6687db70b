import {
  listFormula,
  movedRow,
  replaceReferences,
  rowRanges,
  withMovedRows,
  type Corner,
  type RowChange,
} from "@corvane/client-sdk/documents/spreadsheet/formulas/references.ts";
import {
  cellReference,
  columnName,
  parseCellReference,
} from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import type { CellContent, RevisedCell, RevisedSheet } from "./reviseWorkbook.ts";

/** A cell as a script has read it, or left it. */
export interface ScriptCell extends Pick<RevisedCell, "format" | "isUsual" | "look"> {
  readonly value?: string | number | boolean;
  /** Without "=". */
  readonly formula?: string;
  /** What its formula has calculated before the script changed other cells. */
  readonly earlier?: readonly ScriptCell["value"][];
  /** The text as which the script has read it, and what that stands for. */
  readonly shown?: readonly [text: string, value: ScriptCell["value"]];
  /** What the script has written in place of the value. */
  readonly text?: string;
  /** Whether its formula has no result. */
  readonly isError?: boolean;
  /** Whether the script has left it as it was. */
  readonly isLeft?: boolean;
  /** Whether the script has taken its formula away. */
  readonly isFixed?: boolean;
  /** What lies on it, such as a comment, in words. */
  readonly notes?: string;
}

type Cells = readonly (readonly [name: string, cell: ScriptCell])[];

export interface ScriptSheet extends Pick<RevisedSheet, "name" | "widths" | "merges" | "filter"> {
  /** Nothing for a new one. */
  readonly before?: Cells;
  readonly cells: Cells;
  /** Whether the script has made it anew. */
  readonly isReplaced: boolean;
  /** Columns that it has left out then. They go once all that counts them is calculated. */
  readonly gone?: readonly number[];
}

/** By column. */
type Row = ReadonlyMap<number, ScriptCell>;
/** By their numbers. */
type Rows = readonly Row[];

const isEmpty = ({ value, formula }: ScriptCell) => (value ?? formula) === undefined;

const EMPTY_ROW: Row = new Map();

function rowsOf(cells: Cells): Row[] {
  const filled = new Map<number, Map<number, ScriptCell>>();
  for (const [name, cell] of cells) {
    const { row, column } = parseCellReference(name) ?? {};
    if (row === undefined || column === undefined || isEmpty(cell)) continue;
    filled.set(row, (filled.get(row) ?? new Map<number, ScriptCell>()).set(column, cell));
  }
  const length = filled.keys().reduce((last, row) => Math.max(last, row), 0) + 1;
  return Array.from({ length }, (_, row) => filled.get(row) ?? EMPTY_ROW);
}

const isAlike = (one: unknown, other: unknown) =>
  one === other || (typeof one === "number" && typeof other === "number" && Math.abs(one - other) < 1e-9);

/** The first one that names the columns. A title stands by itself, and a total has formulas. */
function headingRowOf(rows: Rows): number {
  const widest = rows.reduce((most, { size }) => Math.max(most, size), 1);
  const least = Math.max(Math.min(widest, 2), widest - 1);
  return rows.findIndex((row) => row.size >= least && !row.values().some(({ formula }) => formula));
}

const wordsOf = (row: Row, isTold: (value: unknown, column: number) => boolean): string => {
  const told = Array.from(row)
    .filter(([column, { value }]) => isTold(value, column))
    .toSorted(([one], [other]) => one - other)
    .map(([column, { value }]) => [column, typeof value === "number" ? value.toPrecision(12) : value]);
  return told.length > 0 ? JSON.stringify(told) : "";
};

/** The columns that a script has changed. */
function changedColumns(old: Rows, now: Rows): ReadonlySet<number> {
  const changed = new Set<number>();
  for (const row of now) for (const [column, { isLeft }] of row) if (!isLeft) changed.add(column);
  for (const [at, row] of old.entries())
    for (const column of row.keys()) if (!now[at]?.has(column)) changed.add(column);
  return changed;
}

/** Those of other lists, which an empty column parts from the ones that a script has changed. */
function columnsBeside(old: Rows, now: Rows, changed: ReadonlySet<number>): ReadonlySet<number> {
  const columns = new Set([...old, ...now].flatMap((row) => Array.from(row.keys())));
  const sorted = Array.from(columns).toSorted((one, other) => one - other);
  const lists = Map.groupBy(sorted.entries(), ([at, column]) => column - at).values();
  const others = Array.from(lists).filter((list) => !list.some(([, column]) => changed.has(column)));
  return new Set(others.flatMap((list) => list.map(([, column]) => column)));
}

const withoutColumns = (rows: Rows, columns: ReadonlySet<number>): Rows =>
  columns.size === 0
    ? rows
    : rows.map((row) => new Map(Array.from(row).filter(([column]) => !columns.has(column))));

/** People tell rows apart by the column with the most different texts, such as names. */
function nameColumnOf(rows: Rows): number {
  const columns = new Map<number, Set<unknown>>();
  for (const row of rows)
    for (const [column, { value }] of row)
      if (typeof value === "string") columns.set(column, (columns.get(column) ?? new Set()).add(value));
  return [...columns].reduce(
    (one, other) => (other[1].size > one[1].size ? other : one),
    [0, new Set<unknown>()],
  )[0];
}

/**
 * Whether a row below a list is one more of it. Sums elsewhere would count a total twice. `like` is the list's last row, as
 * it was.
 */
function goesOn(rows: Rows, row: number, headingRow: number, like: Row | undefined): boolean {
  let first = row;
  while (first - 1 > headingRow && (rows[first - 1]?.size ?? 0) > 0) first -= 1;
  const list = rows.slice(first, row);
  const own = rows[row] ?? new Map<number, ScriptCell>();
  const columns = Array.from(list[0] ?? [], ([column, { value }]) =>
    !like?.get(column)?.formula && list.every((each) => typeof each.get(column)?.value === typeof value)
      ? column
      : 0,
  ).filter(Boolean);
  if (!columns.every((column) => typeof own.get(column)?.value === typeof list[0]?.get(column)?.value))
    return false;
  const isSum = ([column, { value }]: readonly [number, ScriptCell]) => {
    const above = list.map((each) => each.get(column)?.value).filter((each) => typeof each === "number");
    return (
      above.length > 1 &&
      value !== 0 &&
      isAlike(
        value,
        above.reduce((sum, each) => sum + each, 0),
      )
    );
  };
  return columns.length > 0 && !Array.from(own).some(isSum);
}

const isWithin = (some: ReadonlySet<unknown>, all: ReadonlySet<unknown>) =>
  some.values().every((value) => all.has(value));

/** The columns in which no row has got another value. */
function unchangedColumns(old: Rows, now: Rows): ReadonlySet<number> {
  const [before, after] = [old, now].map((rows) => {
    const columns = new Map<number, Set<unknown>>();
    for (const row of rows)
      for (const [column, { value }] of row)
        columns.set(column, (columns.get(column) ?? new Set()).add(value));
    return columns;
  }) as [Map<number, Set<unknown>>, Map<number, Set<unknown>>];
  const isUnchanged = ([column, values]: readonly [number, ReadonlySet<unknown>]) => {
    const others = after.get(column) ?? new Set();
    return isWithin(values, others) || isWithin(others, values);
  };
  return new Set(
    Array.from(before)
      .filter(isUnchanged)
      .map(([column]) => column),
  );
}

interface Origins {
  /** Which row each one was. Nothing for a new one. */
  readonly of: (number | undefined)[];
  /** Those that say something else now. */
  readonly retold: ReadonlySet<number>;
  /** Whether all rows say what they said, in whatever order. */
  readonly isSame: boolean;
}

/** A row is the one that said the same, or else the one between the same neighbours. */
function originsOf(old: Rows, now: Rows, isReplaced: boolean): Origins {
  const of: (number | undefined)[] = [0];
  const taken = new Set([0]);
  const pair = (row: number, from: number) => {
    of[row] = from;
    taken.add(from);
  };
  const nameColumn = nameColumnOf(old);
  const unchanged = unchangedColumns(old, now);
  const keys = [
    (row: Row) => wordsOf(row, (value) => value !== undefined),
    (row: Row) => (unchanged.has(nameColumn) ? wordsOf(row, (_, column) => unchanged.has(column)) : ""),
    (row: Row) => wordsOf(row, (value) => typeof value === "string"),
    (row: Row) => wordsOf(row, (_, column) => column === nameColumn),
  ];
  let isSame = true;
  for (const [index, keyOf] of keys.entries()) {
    const left = Array.from(old.keys()).filter((row) => !taken.has(row));
    const places = Map.groupBy(left, (row) => keyOf(old[row] as Row));
    let above = 0;
    for (const [row, cells] of now.entries()) {
      const key = of[row] === undefined ? keyOf(cells) : "";
      const found = key ? places.get(key) : undefined;
      if (found?.length) {
        const [from = 0] = found.splice(
          Math.max(
            0,
            found.findIndex((each) => each > above),
          ),
          1,
        );
        pair(row, from);
        isSame &&= index === 0;
      }
      above = of[row] ?? above;
    }
  }
  const retold = new Set<number>();
  const pairBeside = (row: number, from: number) => {
    const [before, cells] = [old[from], now[row]];
    if (of[row] !== undefined || taken.has(from) || !before || !cells) return;
    if ((before.size === 0) !== (cells.size === 0)) return;
    pair(row, from);
    if (cells.size > 0) isSame = false;
    if (isReplaced) retold.add(row);
  };
  for (const row of now.keys()) pairBeside(row, (of[row - 1] ?? Infinity) + 1);
  for (const row of Array.from(now.keys()).toReversed()) pairBeside(row, (of[row + 1] ?? 0) - 1);
  // Whatever is typed into the empty row below a list may go on with that.
  const headingRow = of.indexOf(headingRowOf(old));
  for (const row of now.keys()) {
    const from = (of[row - 1] ?? Infinity) + 1;
    if (of[row] !== undefined || taken.has(from) || old[from]?.size !== 0) continue;
    const above = old[from - 1];
    if (above?.size === 0 || !goesOn(now, row, headingRow, above)) pair(row, from);
  }
  isSame &&= now.every(({ size }, row) => size === 0 || of[row] !== undefined);
  isSame &&= old.every(({ size }, row) => size === 0 || taken.has(row));
  return { of, retold, isSame };
}

type Changes = readonly Omit<RowChange, "sheet">[];

/** Each of them takes the time that all of the workbook's cells take. */
const MAX_CHANGED_CELLS = 2_000_000;

/** Rows that follow each other are one change. */
const grouped = (rows: readonly number[]): (readonly [first: number, count: number])[] =>
  Array.from(
    Map.groupBy(rows.entries(), ([at, row]) => row - at).values(),
    (group) => [group[0]?.[1] ?? 0, group.length] as const,
  );

/** Whether a row is empty or has totals. */
const isBelowList = (rows: Rows, row: number): boolean =>
  !rows[row]?.size ||
  rows[row]
    .entries()
    .some(
      ([column, { formula }]) =>
        formula && listFormula((at) => rows[at]?.get(column)?.formula ?? "", row) === "",
    );

/** Whether it's one of those that are counted, unlike what heads a group of them. */
const isEntry = (rows: Rows, row: number): boolean =>
  rows[row]?.values().some(({ value, formula }) => typeof value === "number" && formula === undefined) ===
  true;

/**
 * The rows that come and go, as people would add or delete them. What stands beside a list until `besideEnd` stays where it
 * is.
 */
function rowChangesOf(
  old: Rows,
  now: Rows,
  of: Origins["of"],
  { size, besideEnd }: { readonly size: number; readonly besideEnd: number },
): Changes {
  const kept = new Set(of);
  const headingRow = headingRowOf(old);
  // Below the last row that was there, only what goes on with the list.
  const first = of.length;
  let length = first;
  while ((now[length]?.size ?? 0) > 0) length += 1;
  while (length > first && !goesOn(now, length - 1, of.indexOf(headingRow), old[of.at(-1) ?? 0])) length -= 1;
  // Of a list that is emptied, the sums that count it need rows, and so do tables.
  if (of.length - 1 <= of.indexOf(headingRow)) return [];
  const deleted = grouped(Array.from(old.keys()).filter((row) => !kept.has(row)));
  const added = grouped(Array.from(now.keys()).filter((row) => row < length && of[row] === undefined));
  const known = of.filter((from) => from !== undefined);
  const isInOrder = known.every((from, at) => at === 0 || from > (known[at - 1] ?? 0));
  const ranges = (added.length > 0 ? old : []).flatMap((row) =>
    Array.from(row.values()).flatMap(({ formula }) => (formula ? rowRanges(formula) : [])),
  );
  // Above the first entry may stand an opening balance, which no sum counts.
  const isUncounted = (above: number) =>
    ranges.some(([start]) => start === above + 1) &&
    !ranges.some(([start, end]) => start <= above && end >= above);
  const isStart = (above: number | undefined) =>
    above === headingRow ||
    (above !== undefined && ((!isEntry(old, above) && isEntry(old, above + 1)) || isUncounted(above)));
  const exact = [
    ...deleted.toReversed().map(([row, count]) => ({ after: row - 1, count: -count })),
    ...added.map(([row, count]) => ({ after: row - 1, count, isStart: isStart(of[row - 1]) })),
  ];
  const isBelow = ({ after }: { readonly after: number }) => after >= besideEnd;
  if (isInOrder && exact.length * size < MAX_CHANGED_CELLS && exact.every(isBelow)) return exact;
  const more = length - old.length;
  let end = old.length;
  while (end > 1 && of[end - 1 + more] === end - 1) end -= 1;
  while (end > 1 && old[end - 1]?.size === 0) end -= 1;
  while (end < old.length && !isBelowList(old, end)) end += 1;
  // The empty rows below a list may have gone, too.
  let empty = 0;
  while (old[end + empty]?.size === 0 && !kept.has(end + empty)) empty += 1;
  return [
    { after: end - 1, count: -empty },
    { after: end - 1 + Math.min(0, more + empty), count: more + empty },
  ].filter((change) => change.count !== 0 && isBelow(change));
}

/** Of a list that is emptied, the sums below that count it need a row. */
function keepFirstRow(old: Rows, now: Row[], of: Origins["of"]): void {
  const headingRow = headingRowOf(old);
  const row = of.indexOf(headingRow) + 1;
  const next = of[row] ?? 0;
  const isEmptied = next > headingRow + 1 && !of.some((from = 0) => from > headingRow && from < next);
  if (row === 0 || !isEmptied || !isBelowList(old, next)) return;
  // A list without headings still has its first row.
  const change = { sheet: "", after: headingRow, count: headingRow + 1 - next };
  const isLost = ({ formula = "" }: ScriptCell) => withMovedRows(formula, "", change).includes("#REF!");
  if (isEntry(old, headingRow) && !old.slice(next).some((cells) => cells.values().some(isLost))) return;
  now.splice(row, 0, EMPTY_ROW);
  of.splice(row, 0, headingRow + 1);
}

/** Where each row stands after such changes. Nothing for a deleted one. */
const placeAfter = (row: number, changes: Changes): number | undefined =>
  changes.reduce<number | undefined>(
    (place, change) => place && movedRow(place, { ...change, sheet: "" }),
    row,
  );

/** Where a list's columns stand now, by their headings. Empty for one that has gone, nothing if all are where they were. */
export function columnPlaces(before: Cells, cells: Cells): Readonly<Record<string, string>> | undefined {
  const [oldRows, rows] = [rowsOf(before), rowsOf(cells)];
  const headingsIn = (row: Row | undefined) =>
    Array.from(row ?? [], ([column, { value }]) => [columnName(column), value] as const);
  const old = headingsIn(oldRows[headingRowOf(oldRows)]);
  const all = new Set(old.map(([, heading]) => heading));
  const countIn = (row: Row | undefined) =>
    row?.values().reduce((count, { value }) => count + Number(all.has(value)), 0) ?? 0;
  const usual = rows[headingRowOf(rows)] ?? EMPTY_ROW;
  const now = new Map(
    headingsIn(rows.reduce((best, row) => (countIn(row) > countIn(best) ? row : best), usual)),
  );
  if (old.every(([column, heading]) => now.get(column) === heading)) return undefined;
  const taken = new Set<string>();
  const places = old.map(([column, heading]) => {
    const found = Array.from(now.keys()).filter((each) => now.get(each) === heading && !taken.has(each));
    const isRenamed = now.has(column) && !all.has(now.get(column));
    const place = found.includes(column) || (found.length === 0 && isRenamed) ? column : (found[0] ?? "");
    taken.add(place);
    return [column, place] as const;
  });
  // A heading that says something else, or a tax rate above the list, moves nothing.
  return places.every(([column, place]) => column === place) ? undefined : Object.fromEntries(places);
}

/** Longer ones would lose their last digits. */
const A_NUMBER = /^-?(?:0|[1-9]\d{0,14})(?:\.\d+)?$/;

/** Texts as which a script has read amounts and days are these again, for now as in the first row that has shown them. */
function withValues(before: Cells, cells: Cells): Cells {
  const columnOf = (name: string) => name.replace(/\d+$/, "");
  const values = new Map<string, ScriptCell["value"]>();
  const numbers = new Set<string>();
  for (const [name, { shown: [text, value] = [] }] of before) {
    if (text === undefined) continue;
    const key = `${columnOf(name)} ${text}`;
    if (!values.has(key)) values.set(key, value);
    // A day may be shown as its year.
    if (A_NUMBER.test(text) && Math.abs(Number(text) - Number(value)) < 1) numbers.add(columnOf(name));
  }
  if (values.size === 0) return cells;
  return cells.map(([name, cell]) => {
    const text = typeof cell.value === "string" && !cell.isLeft ? cell.value.trim() : undefined;
    if (text === undefined) return [name, cell];
    const isNumber = numbers.has(columnOf(name)) && A_NUMBER.test(text);
    const value = values.get(`${columnOf(name)} ${text}`) ?? (isNumber ? Number(text) : undefined);
    return [name, value === undefined ? cell : { ...cell, value, text }];
  });
}

/** Two amounts may look alike. */
function asShown(cell: ScriptCell, source: ScriptCell | undefined): ScriptCell {
  if (cell.text === undefined) return cell;
  if (cell.text === source?.value) return { ...cell, value: cell.text };
  return cell.text === source?.shown?.[0] ? { ...cell, value: source.shown[1] } : cell;
}

const contentOf = ({ value, formula }: ScriptCell): CellContent =>
  formula === undefined ? { value } : { formula };

/** How it looks now, if the script has changed that. */
const looksOf = (cell: ScriptCell, old: ScriptCell | undefined): Partial<RevisedCell> => ({
  ...(cell.format && cell.format !== old?.format && { format: cell.format, isUsual: cell.isUsual }),
  ...(cell.look && JSON.stringify(cell.look) !== JSON.stringify(old?.look) && { look: cell.look }),
});

interface Place {
  /** The cell's, as it was in the row that stands there now. */
  readonly source: ScriptCell | undefined;
  /** What stands there until it is written. */
  readonly present: ScriptCell | undefined;
  /** Where the source stands until then. */
  readonly origin: string | undefined;
  /** Whether its formula may count on from other rows now. */
  readonly isSorted: boolean;
  readonly isNewRow: boolean;
  /** As the script may have written a formula anew for where the rows are now. */
  readonly followed: (formula: string) => string;
}

/** What is to be written into a cell. Nothing where it has that already. */
function contentFor(
  cell: ScriptCell,
  { source, present, origin, isSorted, isNewRow, followed }: Place,
): Partial<RevisedCell> {
  const { value, formula } = cell;
  const isResult =
    source?.formula !== undefined &&
    (formula === undefined
      ? !cell.isFixed &&
        ([source.value, ...(source.earlier ?? [])].some((each) => isAlike(value, each)) ||
          (source.isError && value === undefined))
      : formula === source.formula || formula === followed(source.formula));
  if (isResult && !isSorted) return {};
  if (isResult && origin) return { origin, content: { value: source.isError ? undefined : source.value } };
  if (isResult && present?.formula !== undefined) return {};
  if (formula !== undefined) return cell.isLeft ? {} : { content: { formula } };
  // What a new row leaves empty is calculated as in the others.
  if (isNewRow && value === undefined && present?.formula !== undefined) return {};
  if (present?.formula === undefined && isAlike(value, present?.value)) return {};
  return { content: { value }, ...(!cell.isFixed && { mayBeResult: true }) };
}

/**
 * What a script has made of a sheet: rows that were there, with other values in some of their cells, and rows that come or
 * go, in whatever order. Nothing if it has comments or links of its own.
 */
export function changesOf(sheet: ScriptSheet, size: number): RevisedSheet | undefined {
  const { before, cells, isReplaced, gone = [], ...own } = sheet;
  if (!before) {
    const all = cells.map(([name, cell]) => ({
      name,
      content: contentOf(cell),
      ...looksOf(cell, undefined),
    }));
    return { ...own, cells: all };
  }
  const [wholeOld, wholeNow] = [rowsOf(before), rowsOf(withValues(before, cells))];
  const written = changedColumns(wholeOld, wholeNow);
  const beside = isReplaced ? new Set<number>() : columnsBeside(wholeOld, wholeNow, written);
  const [old, now] = [wholeOld, wholeNow].map((rows) => withoutColumns(rows, beside)) as [Row[], Row[]];
  const { of, retold, isSame } = originsOf(old, now, isReplaced);
  keepFirstRow(old, now, of);
  const besideEnd = wholeNow.findLastIndex((row) => row.keys().some((column) => beside.has(column)));
  const rows = rowChangesOf(old, now, of, { size, besideEnd });
  const places = Array.from(old.keys(), (row) => placeAfter(row, rows));
  const there: number[] = [];
  for (const [row, place] of places.entries()) if (place !== undefined) there[place] = row;
  const isSorted = of.some((from, row) => from !== there[row]);
  const seams = new Set(rows.flatMap(({ after, count }) => (count < 0 ? [after, after + 1] : [])));
  const follow = (corner: Corner) => ({ ...corner, row: placeAfter(corner.row, rows) ?? corner.row });
  const followed = (formula: string) =>
    rows.length === 0
      ? formula
      : replaceReferences(formula, ({ sheet: other, first, last }) =>
          other === undefined ? { first: follow(first), last: last && follow(last) } : { first, last },
        );
  const revised: RevisedCell[] = [];
  const moves: [number, number][] = [];
  const others: number[] = [];
  for (let row = 1; row < Math.max(now.length, there.length); row += 1) {
    const [from, stood] = [of[row], there[row]];
    const isMoved = from !== stood;
    const place = from === undefined ? undefined : places[from];
    if (isMoved || retold.has(row)) others.push(row);
    if (place !== undefined && !retold.has(row)) moves.push([place, row]);
    const [sources, present, given] = [old[from ?? -1], old[stood ?? -1], now[row]];
    for (const column of new Set([sources, present, given].flatMap((each) => [...(each?.keys() ?? [])]))) {
      const name = cellReference({ row, column });
      const [source, standing] = [sources?.get(column), present?.get(column)];
      const found = (gone.includes(column) ? source : given?.get(column)) ?? {};
      // The library writes nothing where a row has nothing, so that another one's word would stay there.
      const isOthers =
        from !== row && found.isLeft && !found.formula && (source?.isError ?? true) && written.has(column);
      const cell = isOthers ? {} : asShown(found, source);
      if (cell.notes && cell.notes !== (source ?? standing)?.notes) return undefined;
      revised.push({
        name,
        ...contentFor(cell, {
          source,
          present: standing,
          origin: place === undefined ? undefined : cellReference({ row: place, column }),
          isSorted: isSorted || (seams.has(row) && !source?.isError),
          isNewRow: (from === undefined || retold.has(row)) && given !== undefined && given.size > 0,
          followed,
        }),
        ...looksOf(cell, source ?? standing),
      });
    }
  }
  const changed = revised.filter((cell) => Object.keys(cell).length > 1);
  return { ...own, cells: changed, rows, moves, others, isSame };
}
