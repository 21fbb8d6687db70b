/*
 * Pulls plain records, texts and log pages out of answers whose layout isn't fixed. workflowData
 * finds the part that holds the content, workflowText reduces a value to text, and
 * workflowRequestLog uses both to build a page, trying several names for each piece. Unusable
 * values become empty texts or records instead of errors.
 */
import type { WorkflowLogItem, WorkflowLogPage } from "@corvane/client-sdk/externalTodos/workflow.ts";
import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

/** Readers for the platform's loosely shaped answers, which differ from one installation to the next. */

export const workflowRecord = (value: unknown): ValueRecord | undefined =>
  isRecord(value) ? value : undefined;

/**
 * Prefers data, then result, then the answer itself, so { data: { next: "A" } } and { next: "A" }
 * read the same.
 */
export const workflowData = (answer: unknown): ValueRecord => {
  const record = workflowRecord(answer);
  return workflowRecord(record?.["data"]) ?? workflowRecord(record?.["result"]) ?? record ?? {};
};

/** Ids are numbers in some answers. */
export function workflowText(value: unknown): string {
  // 42 gives "42"; 1.5, true and null give an empty text.
  if (typeof value === "string") return value.trim();
  return Number.isSafeInteger(value) ? String(value) : "";
}

/**
 * Null counts as present, since the search skips undefined alone.
 */
export const firstPresent = (record: ValueRecord, ...keys: readonly string[]): unknown =>
  record[keys.find((key) => record[key] !== undefined) ?? ""];

/**
 * The keys stand in order of preference: the first with a text wins.
 */
const LOG_FIELDS: Readonly<Record<keyof WorkflowLogItem, readonly [limit: number, ...keys: string[]]>> = {
  operator: [200, "operatorName", "operatorLastName", "operateUserName", "creatorName", "userName"],
  action: [200, "commentName", "operateTypeName", "operateName", "operationName", "actionName", "action"],
  time: [100, "operateTime", "operateDateTime", "createTime", "time"],
  opinion: [2000, "opinion", "remark", "signRemark", "content", "comment", "commentContent"],
};

function logText(row: unknown, [limit, ...keys]: (typeof LOG_FIELDS)["action"]): string {
  const text = keys.map((key) => workflowText(workflowRecord(row)?.[key])).find((each) => each !== "") ?? "";
  const plain = text.replace(/<[^>]*>/g, "").replaceAll("_ostrelMte_", "");
  // Cuts by code points, so an emoji at the limit isn't split in half.
  return Array.from(plain).slice(0, limit).join("");
}

const LOG_PAGE_SIZE = 10;

/** An answer of unknown shape gives a page that says so. */
export function workflowRequestLog(
  answer: unknown,
  page: number,
  pageSize: number = LOG_PAGE_SIZE,
): WorkflowLogPage {
  const data = workflowData(answer);
  // The second source serves answers whose data is itself the list.
  const rows =
    firstPresent(data, "requestLogList", "records", "list", "rows", "data") ??
    workflowRecord(answer)?.["data"];
  if (!Array.isArray(rows)) return { available: false, page, pageSize, hasMore: false, items: [] };
  const items = rows.slice(0, pageSize).map((row: unknown) => ({
    operator: logText(row, LOG_FIELDS.operator),
    action: logText(row, LOG_FIELDS.action),
    time: logText(row, LOG_FIELDS.time),
    opinion: logText(row, LOG_FIELDS.opinion),
  }));
  const totalText = workflowText(firstPresent(data, "total", "totalCount"));
  const total =
    /^\d+$/.test(totalText) && Number.isSafeInteger(Number(totalText)) ? Number(totalText) : undefined;
  const stated = data["hasMore"];
  // The platform's own flag comes first, then the total: with 25 entries and pages of 10, page 2
  // has more (20 < 25) and page 3 doesn't. Without either, a full page is taken to mean more.
  const hasMore =
    typeof stated === "boolean"
      ? stated
      : total === undefined
        ? rows.length >= pageSize
        : page * pageSize < total;
  return { available: true, page, pageSize, ...(total !== undefined && { total }), hasMore, items };
}
