import type { Translate } from "@corvane/localization/translator.ts";
import { failureCode, failureField } from "../errors/failures.ts";
import { refusalText } from "../errors/refusals.ts";
import { MODEL_FAILURE_CODES, modelFailureCodeIn } from "../modelProviders/modelFailures.ts";
import { runFailureText } from "../orchestrations/failureTexts.ts";
import { isOneOf, isString } from "../validation/values.ts";
import type { AutomationRunFailure } from "./runs.ts";

/** Codes that share a sentence. */
const SENTENCES = new Map<string, string>([
  ["WORKER_MODEL_RESELECTION_REQUIRED", "MODEL_UNAVAILABLE"],
  ["MODEL_NOT_AVAILABLE", "MODEL_UNAVAILABLE"],
  ["EXECUTION_MODEL_UNAVAILABLE", "MODEL_UNAVAILABLE"],
  ["SQUAD_NOT_FOUND", "WORKER_NOT_FOUND"],
  ["SQUAD_ARCHIVED", "WORKER_ARCHIVED"],
  ["WORK_ASSIGNEE_UNAVAILABLE", "WORKER_NOT_FOUND"],
  ["DESKTOP_AUTOMATION_EXECUTOR_RELEASE_REQUIRED", "WORKER_NOT_FOUND"],
  ["DESKTOP_AUTOPILOT_EXECUTOR_INVALID", "WORKER_NOT_FOUND"],
  ["WORKSPACE_NOT_FOUND", "MEMBERSHIP"],
  ["WORKSPACE_ROLE_DENIED", "MEMBERSHIP"],
  ["WORKSPACE_DISABLED", "MEMBERSHIP"],
  ["WORK_PROJECT_NOT_FOUND", "PROJECT_UNAVAILABLE"],
  ["WORK_PROJECT_ARCHIVED", "PROJECT_UNAVAILABLE"],
  ["EXECUTION_RESPONSE_TIMEOUT", "EXECUTION_TIMEOUT"],
  ["CONVERSATION_LAUNCH", "EXECUTION_AGENT_FAILED"],
  ["CONVERSATION_DELEGATION", "EXECUTION_AGENT_FAILED"],
  ["CONVERSATION_RUNTIME", "EXECUTION_AGENT_FAILED"],
  ["DIRECTORY_UNAVAILABLE", "DIRECTORY_MISSING"],
  ["DIRECTORY_SCOPE_DENIED", "DIRECTORY_MISSING"],
  ["TRIGGER_SCHEDULE_INVALID", "SCHEDULE_INVALID"],
  ["DESKTOP_AUTOPILOT_TRIGGER_INVALID", "SCHEDULE_INVALID"],
  ["DESKTOP_AUTOPILOT_VALIDITY_INVALID", "VALIDITY_INVALID"],
  ["AUTOMATION_EXECUTOR_INVALID", "INPUT_INVALID"],
  ["AUTOMATION_RUNTIME_INVALID", "INPUT_INVALID"],
]);

const MAX_DETAIL_LENGTH = 300;

/** What follows the general sentence of an execution's message. */
function detailIn(message = ""): string {
  const [, ...lines] = message.split("\n");
  const detail = lines.join(" ").trim();
  return detail && ` ${detail.slice(0, MAX_DETAIL_LENGTH).toWellFormed()}`;
}

/** Why a run failed or an automation paused, as a sentence with its cause. */
export function automationFailureText(
  { code, subject = "", message }: AutomationRunFailure,
  translate: Translate,
): string {
  // Whatever has failed for want of the model, that is what its user can mend.
  const modelFailure = isOneOf(code, MODEL_FAILURE_CODES) ? code : modelFailureCodeIn(message ?? "");
  if (modelFailure) return translate(`modelFailure.${modelFailure}`);
  const key = `automation.failure.${SENTENCES.get(code) ?? code}`;
  if (!subject && key === "automation.failure.DIRECTORY_MISSING")
    return translate("automation.failure.directory");
  const text = translate(key as "automation.failure.WORKER_ARCHIVED", {
    subject: subject
      ? translate("automation.failure.named", { name: subject })
      : translate("automation.failure.executor"),
  });
  // A key without a message shows as itself.
  if (text !== key) return code === "EXECUTION_AGENT_FAILED" ? text + detailIn(message) : text;
  if (code.startsWith("ORCHESTRATION_")) return runFailureText(code, translate);
  if (code.startsWith("DESKTOP_AUTOPILOT_")) return translate("automation.failure.INPUT_INVALID");
  return message || (refusalText(code, translate) ?? translate("automation.failure.other"));
}

/** The message of a command that failed. */
export function automationFailureMessage(failure: unknown, translate: Translate): string {
  const subject = failureField(failure, "subject");
  return automationFailureText(
    { code: failureCode(failure) ?? "", ...(isString(subject) && { subject }) },
    translate,
  );
}
