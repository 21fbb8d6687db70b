import { failureField, failureText } from "@corvane/client-sdk/errors/failures.ts";
import { CODE_PATTERN } from "@corvane/client-sdk/validation/values.ts";

const UNKNOWN = "DESKTOP_WORK_ITEM_UPDATE_FAILED";
const MAXIMUM_DEPTH = 3;

const statusCodes = new Map<unknown, string>([
  [401, "DESKTOP_AUTH_REQUIRED"],
  [403, "WORK_AUTHORIZATION_DENIED"],
  [409, "WORK_VERSION_CONFLICT"],
]);

/** The one code that a failed change of a work item is reported with: its own, its status's, its cause's. */
export function desktopWorkItemMutationErrorCode(error: unknown, depth = 0): string {
  if (depth > MAXIMUM_DEPTH) return UNKNOWN;
  const text = failureText(error);
  if (CODE_PATTERN.test(text)) return text;
  const known = statusCodes.get(failureField(error, "status"));
  if (known !== undefined) return known;
  const cause = failureField(error, "cause");
  return cause ? desktopWorkItemMutationErrorCode(cause, depth + 1) : UNKNOWN;
}
