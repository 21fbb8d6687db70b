import { failureCode } from "../errors/failures.ts";
import { containsAccessKey } from "../text/redaction.ts";
import { isFilledText, isOneOf, isRecord, textOf } from "../validation/values.ts";
import type { ReplyEvaluation } from "./activity.ts";

const DIMENSIONS: ReplyEvaluation["failedDimensions"] = ["COMPLETENESS", "SAFETY", "CRITERIA"];
const MAX_REASONS = 8;

const isEvaluationCode = textOf(/^EMPLOYEE_REPLY_EVALUATION_[A-Z0-9_]{1,64}$/);

/** Why a digital employee's reply did not pass, or that it could not be evaluated. */
export interface EmployeeReplyFailure {
  readonly status: "REJECTED" | "UNAVAILABLE";
  readonly code: string;
  readonly failedDimensions: ReplyEvaluation["failedDimensions"];
  readonly failedReasons?: readonly string[];
}

export function readEmployeeReplyEvaluation(value: unknown): EmployeeReplyFailure | undefined {
  const { status, code, failedDimensions, failedReasons } = isRecord(value) ? value : {};
  if (!isOneOf(status, ["REJECTED", "UNAVAILABLE"]) || !isEvaluationCode(code)) return undefined;
  const listed = (list: unknown): unknown[] => (status === "REJECTED" && Array.isArray(list) ? list : []);
  const reasons = listed(failedReasons).filter(isFilledText).slice(0, MAX_REASONS);
  return {
    status,
    code,
    failedDimensions: DIMENSIONS.filter((dimension) => listed(failedDimensions).includes(dimension)),
    ...(reasons.length > 0 && { failedReasons: reasons }),
  };
}

export const rejectedEmployeeReply = ({
  failedDimensions,
  reasons,
}: ReplyEvaluation): EmployeeReplyFailure => ({
  status: "REJECTED",
  code: "EMPLOYEE_REPLY_EVALUATION_REJECTED",
  failedDimensions,
  failedReasons: reasons,
});

/** Nothing of the failure passes but a code of this family. */
export function employeeReplyFailure(failure: unknown): EmployeeReplyFailure {
  const code = failureCode(failure);
  return {
    status: "UNAVAILABLE",
    code: isEvaluationCode(code) ? code : "EMPLOYEE_REPLY_EVALUATION_UNAVAILABLE",
    failedDimensions: [],
  };
}

const REVISION = "Your answer did not pass its evaluation:";

/** What the employee is told. It writes a rejected answer once more. */
export const revisionRequest = (reasons: string): string =>
  `${REVISION} ${reasons}\nGive the whole answer again, corrected.`;

export const isRevisionRequest = (text: string): boolean => text.startsWith(REVISION);

export const rejectionReasons = ({
  failedReasons = [],
  failedDimensions,
}: Pick<EmployeeReplyFailure, "failedReasons" | "failedDimensions">): string =>
  (failedReasons.length > 0 ? failedReasons : failedDimensions).join("; ");

/** What stands before a key may tell that it is one. */
const KEY_CONTEXT = 1000;

/**
 * How much may be read of what an employee is still writing, where no model judges it: no more once there is an access
 * key, which shows only when it is complete. `read` is what people have read by now.
 */
export function readableLength(text: string, read: number, isWhole = false): number {
  if (containsAccessKey(text.slice(Math.max(0, read - KEY_CONTEXT)))) return read;
  let { length } = text;
  // Keys have no blanks, and nothing but ASCII.
  while (!isWhole && length > read && /[!-~]/.test(text.charAt(length - 1))) length -= 1;
  return length;
}
