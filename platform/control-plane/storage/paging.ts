import { isString, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { allRows, fragment, joinFragments, sqlName, type Fragment, type Row } from "./fragments.ts";

/** A paging argument as a handler receives it. Empty and zero mean the default. */
type Count = string | number | undefined;

export interface PageSizes {
  readonly defaultSize?: number;
  /** Larger requests are cut to this. */
  readonly maxSize?: number;
}

export interface NumberedPageRequest extends PageSizes {
  /** From 1. */
  readonly page?: Count;
  readonly pageSize?: Count;
}

export interface NumberedPage<Item> {
  readonly items: Item[];
  readonly total: number;
  readonly page: number;
  readonly pageSize: number;
}

export interface CursorPageRequest extends PageSizes {
  readonly cursor?: string | undefined;
  readonly limit?: Count;
  /** Rows to skip, for lists that also jump to a page. */
  readonly offset?: number;
}

export interface CursorPage<Item> {
  readonly items: Item[];
  /** Absent on the last page. */
  readonly nextCursor?: string;
}

const DEFAULT_PAGE_SIZE = 20;
const MAX_PAGE_SIZE = 100;

/** At most nine digits, so that page times size stays an exact integer. */
export function parseCount(value: Count, field: string): number {
  if (!/^\d{0,9}$/.test(String(value ?? ""))) throw new ApiError(400, "REQUEST_INVALID", { field });
  return Number(value ?? 0);
}

export const parsePageSize = (
  value: Count,
  { defaultSize = DEFAULT_PAGE_SIZE, maxSize = MAX_PAGE_SIZE }: PageSizes = {},
): number => Math.min(parseCount(value, "limit") || defaultSize, maxSize);

/** A slice of an ordered SELECT, and the number of all its rows. */
export function sliceRows(plane: ControlPlane, select: Fragment, offset: number, limit: number) {
  const [counted] = allRows(plane, fragment`SELECT count(*) AS total FROM (${select})`);
  const items = allRows(plane, fragment`${select} LIMIT ${limit} OFFSET ${offset}`);
  return { items, total: Number(counted?.["total"]) };
}

/** One page of an ordered SELECT, for lists with page numbers. */
export function pageByNumber(
  plane: ControlPlane,
  select: Fragment,
  request: NumberedPageRequest,
): NumberedPage<Row> {
  const page = parseCount(request.page, "page") || 1;
  const pageSize = parsePageSize(request.pageSize, request);
  return { ...sliceRows(plane, select, (page - 1) * pageSize, pageSize), page, pageSize };
}

export interface KeyOrder {
  /** Columns of the SELECT: never null, and unique together. */
  readonly keys: readonly string[];
  readonly descending?: boolean | undefined;
}

function parseCursor(cursor: string, length: number): readonly (string | number)[] {
  const keys = parseJson(Buffer.from(cursor, "base64url").toString());
  const isKey = (key: unknown) => isString(key) || typeof key === "number";
  if (Array.isArray(keys) && keys.length === length && keys.every(isKey)) return keys;
  throw new ApiError(400, "REQUEST_INVALID", { field: "cursor" });
}

/** One page of an unordered SELECT. Rows that are added or removed meanwhile shift nothing. */
export function pageByCursor(
  plane: ControlPlane,
  select: Fragment,
  { keys, descending }: KeyOrder,
  request: CursorPageRequest,
): CursorPage<Row> {
  const size = parsePageSize(request.limit, request);
  const columns = keys.map(sqlName);
  const [direction, comparison] = descending ? [fragment`DESC`, fragment`<`] : [fragment`ASC`, fragment`>`];
  const last = request.cursor
    ? parseCursor(request.cursor, keys.length).map((key) => fragment`${key}`)
    : undefined;
  const after = last
    ? fragment`WHERE (${joinFragments(columns, ", ")}) ${comparison} (${joinFragments(last, ", ")})`
    : fragment``;
  const order = joinFragments(
    columns.map((column) => fragment`${column} ${direction}`),
    ", ",
  );
  const rows = allRows(
    plane,
    fragment`SELECT * FROM (${select}) ${after} ORDER BY ${order} LIMIT ${size + 1} OFFSET ${request.offset ?? 0}`,
  );
  if (rows.length <= size) return { items: rows };
  const lastKeys = JSON.stringify(keys.map((key) => rows[size - 1]?.[key]));
  return { items: rows.slice(0, size), nextCursor: Buffer.from(lastKeys).toString("base64url") };
}
