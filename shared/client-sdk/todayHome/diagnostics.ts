import {
  absentOr,
  CODE_PATTERN,
  hasFields,
  isCount,
  isIdentifier,
  isOneOf,
  isUuid,
  textOf,
  type ValueTest,
} from "../validation/values.ts";

/** The outcome of a Today home operation, as its page reports it to the diagnostics log. */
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

const fields: Readonly<Record<keyof TodayHomeDiagnostic, ValueTest>> = {
  schemaVersion: (value) => value === 1,
  occurredAt: isTime,
  surface: isWord,
  kind: (value) => value === "today-home.operation",
  viewId: isUuid,
  area: isWord,
  operation: textOf(/^[A-Za-z][A-Za-z0-9.-]{0,127}$/),
  outcome: (value) => isOneOf(value, ["completed", "failed"]),
  durationMs: isCount,
  code: absentOr((value) => isCode(value) && value.length <= 120),
  workspaceId: absentOr(isIdentifier),
  locale: absentOr(isWord),
};

const isTodayHomeDiagnostic = (value: unknown): value is TodayHomeDiagnostic => hasFields(value, fields);

/** The record itself when it has these fields and no other, so that nothing else reaches the log. */
export const parseTodayHomeDiagnostic = (value: unknown): TodayHomeDiagnostic | undefined =>
  isTodayHomeDiagnostic(value) ? value : undefined;
