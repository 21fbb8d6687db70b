import { allLocales } from "@faker-js/faker";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";

/** All texts in a list, or in lists by sex. */
function texts(value: unknown): string[] {
  if (typeof value === "string") return [value];
  if (Array.isArray(value)) return value.flatMap(texts);
  return isRecord(value) ? Object.values(value).flatMap(texts) : [];
}

/** Given and family names, by language. */
export const personNames = (): (readonly [given: string[], family: string[]])[] =>
  Object.values(allLocales).map(({ person }) => [texts(person?.first_name), texts(person?.last_name)]);
