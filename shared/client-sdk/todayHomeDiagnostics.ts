import {
  CODE_PATTERN,
  hasOnlyKeys,
  isCount,
  isIdentifier,
  isOneOf,
  isRecord,
  isUuid,
  textOf,
} from "./values.ts";

/** How an operation of the Today home went, as its page tells the diagnostics log. */
export interface TodayHomeDiagnostic {
  readonly schemaVersion: 1;
  readonly occurredAt: string;
  readonly surface: string;
  readonly kind: "today-home.operation";
  /** One showing of the page. */
  readonly viewId: string;
  readonly area: string;
  readonly operation: string;
  readonly outcome: "completed" | "failed";
  readonly durationMs: number;
  readonly code?: string;
  readonly workspaceId?: string;
  readonly locale?: string;
}

const isWord = textOf(/^[A-Za-z][A-Za-z0-9-]{0,63}$/);
const isTime = textOf(/^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}\.\d{3}Z$/);
const isCode = textOf(CODE_PATTERN);

const fields: Readonly<Record<keyof TodayHomeDiagnostic, (value: unknown) => boolean>> = {
  schemaVersion: (value) => value === 1,
  occurredAt: isTime,
  surface: isWord,
  kind: (value) => value === "today-home.operation",
  viewId: isUuid,
  area: isWord,
  operation: isWord,
  outcome: (value) => isOneOf(value, ["completed", "failed"]),
  durationMs: isCount,
  code: (value) => value === undefined || (isCode(value) && value.length <= 120),
  workspaceId: (value) => value === undefined || isIdentifier(value),
  locale: (value) => value === undefined || isWord(value),
};

/** The record itself when it has these fields and no other, so that nothing else reaches the log. */
export function parseTodayHomeDiagnostic(value: unknown): TodayHomeDiagnostic | undefined {
  const isValid =
    isRecord(value) &&
    hasOnlyKeys(value, Object.keys(fields)) &&
    Object.entries(fields).every(([key, test]) => test(value[key]));
  return isValid ? (value as unknown as TodayHomeDiagnostic) : undefined;
}
