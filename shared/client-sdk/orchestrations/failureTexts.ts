import type { Translate } from "@corvane/localization";
import { createTranslator, isMessageKey } from "@corvane/localization/translator.ts";
import { refusalText } from "../errors/refusals.ts";
import { executionFailureText, type CodeIn, type ExecutionSentenceCode } from "../executions/failureTexts.ts";
import type { ProviderFailureCode } from "../modelProviders/providerFailures.ts";
import { CODE_PATTERN, isFilledText, isString, valueAt, type ValueRecord } from "../validation/values.ts";

/** The codes with a sentence, which alone a step may fail with. */
export type RunFailureCode =
  | CodeIn<"orchestration.runFailure">
  | CodeIn<"orchestration.refusal">
  | ExecutionSentenceCode
  | ProviderFailureCode
  | "MODEL_ANSWER_INVALID";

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

function sentenceOf(code: string, t: Translate): string {
  const own = `executionStatus.${code}`;
  return executionFailureText(code, t) ?? (isMessageKey(own, "en-US") ? t(own) : codeText(code, t, {}, ""));
}

/** For a code that comes from elsewhere, such as another run or a desktop. */
export const isRunFailureCode = (code: string): code is RunFailureCode =>
  isMessageKey(`orchestration.runFailure.${code}`, "en-US") ||
  sentenceOf(code, createTranslator("en-US")) !== "";

/** The sentence for why a run or a node failed. Codes say nothing to people. */
export function runFailureText(failure: string | undefined, t: Translate, outputs?: unknown): string {
  const code = failure?.trim() ?? "";
  if (code === "") return t("orchestration.execution.failureReasonUnavailable");
  const message = valueAt(outputs, "error", "message");
  const details =
    isFilledText(message) && message !== code && !CODE_PATTERN.test(message) ? message.trim() : "";
  const key = `orchestration.runFailure.${code}`;
  // Its details are the name of a setting, which says something to people only as the screen calls it.
  if (code === "ORCHESTRATION_NODE_CONFIGURATION_INVALID") {
    const setting = `orchestration.setting.${details}`;
    return isMessageKey(setting, "en-US")
      ? t("orchestration.run.badSetting", { name: t(setting) })
      : t(`orchestration.runFailure.${code}`);
  }
  if (isMessageKey(key, "en-US")) return `${t(key)} ${details}`.trimEnd();
  if (!CODE_PATTERN.test(code)) return `${code} ${details}`.trimEnd();
  return details || sentenceOf(code, t) || t("orchestration.runFailure.ORCHESTRATION_NODE_FAILED");
}
