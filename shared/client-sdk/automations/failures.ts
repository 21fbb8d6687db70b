import type { Translate } from "@corvane/localization/translator.ts";
import { failureCode, failureField } from "../errors/failures.ts";
import { refusalText } from "../errors/refusals.ts";
import { executionFailureText } from "../executions/failureTexts.ts";
import { modelFailureCodeIn } from "../modelProviders/modelFailures.ts";
import { codeText, runFailureText } from "../orchestrations/failureTexts.ts";
import { isRecord, isString } from "../validation/values.ts";
import type { AutomationRunFailure } from "./runs.ts";

const MAX_DETAIL_LENGTH = 300;

/** What follows the general sentence of an execution's message. */
function detailIn(message = ""): string {
  const [, ...lines] = message.split("\n");
  const detail = lines.join(" ").trim();
  return detail && ` ${detail.slice(0, MAX_DETAIL_LENGTH).toWellFormed()}`;
}

/** Why a run failed or an automation paused, as a sentence with its cause. */
export function automationFailureText(
  { code, subject = "", message, reason }: AutomationRunFailure,
  translate: Translate,
): string {
  if (reason) return reason;
  // Whatever has failed for want of the model, that is what its user can mend.
  const modelFailure = modelFailureCodeIn(message ?? "");
  const text = executionFailureText(modelFailure ?? code, translate, subject);
  if (text) return code === "EXECUTION_AGENT_FAILED" && !modelFailure ? text + detailIn(message) : text;
  if (code.startsWith("ORCHESTRATION_")) return runFailureText(code, translate);
  if (code.startsWith("DESKTOP_AUTOPILOT_")) return translate("automation.failure.INPUT_INVALID");
  return message || (refusalText(code, translate) ?? translate("automation.failure.other"));
}

/** The message of a command that failed. */
export function automationFailureMessage(failure: unknown, translate: Translate): string {
  const code = failureCode(failure) ?? "";
  const subject = failureField(failure, "subject");
  const text = automationFailureText({ code, ...(isString(subject) && { subject }) }, translate);
  const details = failureField(failure, "details");
  return isRecord(details) && code.startsWith("ORCHESTRATION_")
    ? codeText(code, translate, details, text)
    : text;
}
