import { trimText } from "../text/trimText.ts";
import type { Locale } from "@corvane/localization";
import { firstTextField, looksLikeJson } from "../text/embeddedJson.ts";
import { isOneOf, isRecord, isString, ownValue, parseGivenJson } from "../validation/values.ts";

const LAYOUTS = ["article", "cards", "table", "metrics"] as const;
const MAX_PATH_SEGMENTS = 8;
const MAX_UNWRAP_STEPS = 3;
export const MAX_RESULT_RECORDS = 30;

export interface PresentationSettings {
  readonly layout: (typeof LAYOUTS)[number] | "auto";
  readonly dataPath: string | undefined;
  readonly titlePath: string | undefined;
  readonly bodyPath: string | undefined;
  readonly linkPath: string | undefined;
  readonly initialCount: number;
}

export interface ResultRecord {
  readonly title: string | undefined;
  readonly body: string;
  readonly link: string | undefined;
  /** The item's other plain values. */
  readonly fields: readonly { readonly label: string; readonly value: string }[];
}

export interface ResultPresentation {
  readonly layout: (typeof LAYOUTS)[number];
  readonly records: readonly ResultRecord[];
  readonly summary: string;
  readonly count: number;
  readonly missingMapping: boolean;
  readonly previewLimited: boolean;
}

export const isUnsafeKey = (key: string): boolean => ["__proto__", "constructor", "prototype"].includes(key);

function pathSegments(path: string): string[] | undefined {
  const segments = path.replace(/^\$\.?/, "").split(".");
  return segments.length <= MAX_PATH_SEGMENTS &&
    segments.every((each) => /^[\p{L}\d_-]+$/u.test(each) && !isUnsafeKey(each))
    ? segments
    : undefined;
}

/** Follows list indexes and own properties only. */
export const readOwnPath = (value: unknown, segments: readonly string[]): unknown =>
  segments.reduce<unknown>((current, segment) => {
    if (Array.isArray(current)) return /^\d+$/.test(segment) ? current[Number(segment)] : undefined;
    return isRecord(current) ? ownValue(current, segment) : undefined;
  }, value);

export function resolveResultPath(value: unknown, path?: string): unknown {
  if (!path) return value;
  const segments = pathSegments(path);
  return segments && readOwnPath(value, segments);
}

export function readResultPresentation(given: unknown): PresentationSettings {
  const { layout, dataPath, titlePath, bodyPath, linkPath, initialCount } = isRecord(given) ? given : {};
  const checked = (path: unknown) => (isString(path) && pathSegments(path) ? path : undefined);
  return {
    layout: isOneOf(layout, LAYOUTS) ? layout : "auto",
    dataPath: checked(dataPath),
    titlePath: checked(titlePath),
    bodyPath: checked(bodyPath),
    linkPath: checked(linkPath),
    initialCount: Number.isInteger(initialCount) ? Math.min(10, Math.max(1, Number(initialCount))) : 3,
  };
}

export function unwrapResultValue(given: unknown): unknown {
  let value = given;
  for (let step = 0; step < MAX_UNWRAP_STEPS; step += 1) {
    const [only, ...others] = isRecord(value) ? Object.entries(value) : [];
    const isEnvelope = only && others.length === 0 && ["body", "data", "result"].includes(only[0]);
    const inner = isEnvelope
      ? only[1]
      : isString(value) && looksLikeJson(value)
        ? parseGivenJson(value)
        : undefined;
    if (inner === undefined) break;
    value = inner;
  }
  return value;
}

const TITLE_KEYS = ["title", "name", "subject", "label"];
const BODY_KEYS = ["body", "content", "text", "summary", "description", "snippet"];
const LINK_KEYS = ["url", "link", "href"];
const LIST_KEYS = ["items", "results", "records", "rows", "list", "data"];

/** Whole numbers may be an order's or a year's, so they stay as they are. Behind 15 digits stands what calculating left over. */
function displayValue(value: unknown, locale: Locale): string {
  if (typeof value === "number" && !Number.isInteger(value))
    return value.toLocaleString(locale, { maximumSignificantDigits: 15 });
  return isString(value) ? value : value === null || value === undefined ? "" : JSON.stringify(value);
}

const fieldsOf = (
  entries: readonly (readonly [string, unknown])[],
  shown: readonly (string | undefined)[],
  locale: Locale,
): ResultRecord["fields"] =>
  entries
    .map(([label, value]) => ({ label, value: trimText(displayValue(value, locale)) }))
    .filter(({ value }) => value && !shown.includes(value));

function buildRecord(
  item: unknown,
  { titlePath, bodyPath, linkPath }: PresentationSettings,
  locale: Locale,
): ResultRecord {
  if (!isRecord(item))
    return { title: undefined, body: displayValue(item, locale), link: undefined, fields: [] };
  const read = (path: string | undefined, keys: string[]) =>
    (path && displayValue(resolveResultPath(item, path), locale)) || firstTextField(item, ...keys);
  const [title, body = "", link] = [
    read(titlePath, TITLE_KEYS),
    read(bodyPath, BODY_KEYS),
    read(linkPath, LINK_KEYS),
  ];
  const safeLink = link && /^https?:$/.test(URL.parse(link)?.protocol ?? "") ? link : undefined;
  const fields = fieldsOf(Object.entries(item), [title, trimText(body), safeLink], locale);
  return { title, body, link: safeLink, fields };
}

function chooseLayout(isList: boolean, records: readonly ResultRecord[]): ResultPresentation["layout"] {
  const isTabular = records.length > 0 && records.every(({ body, fields }) => !body && fields.length > 0);
  if (isList) return isTabular ? "table" : "cards";
  return isTabular && records[0]?.fields.every(({ value }) => /^-?[\d.,]+%?$/.test(value))
    ? "metrics"
    : "article";
}

const summaryOf = (value: unknown) =>
  isRecord(value) ? firstTextField(value, "summary", "message", "answer") : undefined;

export function buildResultPresentation(
  value: unknown,
  hints?: unknown,
  locale: Locale = "zh-CN",
): ResultPresentation {
  const settings = readResultPresentation(hints);
  const unwrapped = unwrapResultValue(value);
  const { dataPath } = settings;
  const mapped = dataPath
    ? (resolveResultPath(value, dataPath) ?? resolveResultPath(unwrapped, dataPath))
    : unwrapped;
  const data = unwrapResultValue(mapped === undefined ? unwrapped : mapped);
  const list = [data, ...LIST_KEYS.map((key) => readOwnPath(data, [key]))].find((each): each is unknown[] =>
    Array.isArray(each),
  );
  const isEmpty = data === undefined || data === null || (isRecord(data) && Object.keys(data).length === 0);
  const items = list ?? (isEmpty ? [] : [data]);
  const records = items.slice(0, MAX_RESULT_RECORDS).map((item) => buildRecord(item, settings, locale));
  const summary = (list && (summaryOf(data) ?? summaryOf(unwrapped) ?? summaryOf(value))) ?? "";
  return {
    layout: settings.layout === "auto" ? chooseLayout(list !== undefined, records) : settings.layout,
    records,
    summary: records.some(({ body }) => trimText(body) === summary) ? "" : summary,
    count: items.length,
    missingMapping: dataPath !== undefined && mapped === undefined,
    previewLimited: items.length > records.length,
  };
}

/** A table's head, and what pages say in words or as cards. */
const isToldElsewhere = ([key, value]: readonly [string, unknown]): boolean =>
  key === "columns" ||
  key === "is_partial" ||
  (key === "files" && Array.isArray(value) && value.every(isRecord));

/** What stands beside the list that is shown, such as that there are 300 more. Hints that name the list want only that. */
export function fieldsBesideList(
  value: unknown,
  hints: unknown,
  { records, summary }: Pick<ResultPresentation, "records" | "summary">,
  locale: Locale,
): ResultRecord["fields"] {
  const data = unwrapResultValue(unwrapResultValue(value));
  if (!isRecord(data) || readResultPresentation(hints).dataPath) return [];
  const list = LIST_KEYS.find((key) => Array.isArray(ownValue(data, key)));
  if (list === undefined) return [];
  const others = Object.entries(data).filter((entry) => entry[0] !== list && !isToldElsewhere(entry));
  return fieldsOf(others, [trimText(summary), ...records.map(({ body }) => trimText(body))], locale);
}
