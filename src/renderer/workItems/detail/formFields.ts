/*
 * Reads values from a submitted form and checks them, so that the caller gets text, lists, dates
 * or numbers it can pass on. Values that break a rule end in `fail`, whose error has the code as
 * its message. Text is trimmed along the way, except by `anyText`.
 */
import { parseRoute, workspaceHref } from "@corvane/client-sdk/navigation/routes.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { isCount, isFilledText, isString } from "@corvane/client-sdk/validation/values.ts";
import { normalizeWorkItemSchedule } from "@corvane/client-sdk/workItems/schedule.ts";
import {
  MAX_ACCEPTANCE_CRITERIA,
  MAX_ACCEPTANCE_CRITERION,
  MAX_WORK_DESCRIPTION,
} from "@corvane/client-sdk/workItems/vocabulary.ts";

const FIELD_INVALID = "WORK_ITEM_FIELD_INVALID";
const MAX_REPEATS = 1000;
const MAX_RETURN_HREF_LENGTH = 300;

/**
 * Returns `never`, so it can stand as one branch of a conditional expression without changing the
 * type of the result.
 */
export function fail(code: string): never {
  throw new Error(code);
}

const filled = (value: unknown) => (isFilledText(value) ? trimText(value) : fail(FIELD_INVALID));

export const field = (form: FormData, name: string): string => filled(form.get(name));

/** It may be empty, but not missing. */
export function optionalField(form: FormData, name: string, limit: number): string {
  const value = form.get(name);
  // The limit applies to the text before trimming, so blanks around it count. A file under this
  // name is refused as well.
  return isString(value) && value.length <= limit ? trimText(value) : fail(FIELD_INVALID);
}

export function fields(form: FormData, name: string): string[] {
  const values = form.getAll(name).map(filled);
  // Compared after trimming, so "a" and " a" count as duplicates. An empty list is refused too.
  const isValid = values.length > 0 && values.length <= MAX_REPEATS && new Set(values).size === values.length;
  return isValid ? values : fail(FIELD_INVALID);
}

export function optionalDate(form: FormData, name: "startDate" | "dueDate"): string | undefined {
  // A missing date is treated like an emptied one.
  const value = form.get(name) ?? "";
  return isString(value)
    ? normalizeWorkItemSchedule(value, name === "dueDate")
    : fail("WORK_ITEM_DATE_INVALID");
}

export function version(form: FormData): number {
  const value = Number(form.get("expectedVersion"));
  return isCount(value) ? value : fail("WORK_ITEM_VERSION_INVALID");
}

export function lines(form: FormData, name: string): string[] {
  // Blank lines are dropped before the criteria are counted: "a\n\n b " gives "a" and "b".
  const found = optionalField(form, name, MAX_WORK_DESCRIPTION)
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  const fits =
    found.length <= MAX_ACCEPTANCE_CRITERIA &&
    found.every(({ length }) => length <= MAX_ACCEPTANCE_CRITERION);
  return fits ? found : fail("WORK_ACCEPTANCE_CRITERIA_LIMIT_EXCEEDED");
}

export function optionalReturnHref(form: FormData, workspaceSlug: string): string | undefined {
  const value = form.get("returnHref");
  if (!isFilledText(value)) return undefined;
  const { origin, pathname, search } = parseRoute(value.trim());
  const isInside =
    origin === parseRoute("/").origin && pathname.startsWith(workspaceHref(workspaceSlug, "/"));
  // Returns only path and query, without origin or fragment.
  return isInside && value.length <= MAX_RETURN_HREF_LENGTH
    ? pathname + search
    : fail("WORK_ITEM_RETURN_HREF_INVALID");
}

/** Reads a field only if the form has it. */
export const ifPresent = <Value>(
  form: FormData,
  name: string,
  read: (form: FormData, name: string) => Value,
) => (form.has(name) ? read(form, name) : undefined);

export function anyText(form: FormData, name: string): string {
  const value = form.get(name);
  return isString(value) ? value : "";
}

export function jsonField(form: FormData, name: string): unknown {
  const value = form.get(name);
  // A missing field gives null, while malformed JSON throws the parser's own error instead of a
  // code.
  return isString(value) ? JSON.parse(value) : null;
}
