import type { Translate } from "@corvane/localization";
import { isMessageKey } from "@corvane/localization/translator.ts";
import { refusalText } from "../errors/refusals.ts";
import { CODE_PATTERN, isFilledText, isString, valueAt, type ValueRecord } from "../validation/values.ts";

/** The sentence for one of the control plane's codes, which by themselves say nothing to people. */
export function codeText(
  code: string,
  t: Translate,
  details: ValueRecord = {},
  fallback = t("orchestration.server.operationFailed"),
): string {
  const key = `orchestration.refusal.${code}`;
  if (!isMessageKey(key, "en-US")) return refusalText(code, t) ?? fallback;
  const values = Object.entries(details).filter((entry): entry is [string, string] => isString(entry[1]));
  return t(key, Object.fromEntries(values));
}

/** The sentence for why a run or a node failed. Codes say nothing to people. */
export function runFailureText(failure: string | undefined, t: Translate, outputs?: unknown): string {
  const code = failure?.trim() ?? "";
  if (code === "") return t("orchestration.execution.failureReasonUnavailable");
  const key = `orchestration.runFailure.${code}`;
  const text = isMessageKey(key, "en-US") ? t(key) : CODE_PATTERN.test(code) ? codeText(code, t) : code;
  const details = valueAt(outputs, "error", "message");
  return isFilledText(details) && details !== code && !CODE_PATTERN.test(details)
    ? `${text} ${details.trim()}`
    : text;
}
