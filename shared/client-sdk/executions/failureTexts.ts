/*
 * Words the failure code of an automation or a flow. Codes of model failures get the model's
 * advice; any other code is first mapped to the one whose sentence it shares and then looked up
 * under `automation.failure`. The types are derived from the message catalogue, so a mapping to a
 * sentence that doesn't exist fails to compile.
 */
import type { MessageKey, Translate } from "@corvane/localization/translator.ts";
import {
  MODEL_FAILURE_CODES,
  modelAdviceKey,
  type ModelFailureCode,
} from "../modelProviders/modelFailures.ts";
import { isOneOf } from "../validation/values.ts";
import type { ExecutionFailureCode } from "./records.ts";

/**
 * Distributes over all message keys and keeps what follows the prefix: with `automation.failure`,
 * the key `automation.failure.WORKER_ARCHIVED` gives `WORKER_ARCHIVED`, and keys of other groups
 * give never.
 */
export type CodeIn<Prefix extends string> = MessageKey extends infer Key
  ? Key extends `${Prefix}.${infer Code}`
    ? Code
    : never
  : never;

type SentenceCode = CodeIn<"automation.failure">;

/** Codes that share a sentence. */
const SENTENCES = {
  WORKER_MODEL_RESELECTION_REQUIRED: "MODEL_UNAVAILABLE",
  MODEL_NOT_AVAILABLE: "MODEL_UNAVAILABLE",
  EXECUTION_MODEL_UNAVAILABLE: "MODEL_UNAVAILABLE",
  SQUAD_NOT_FOUND: "WORKER_NOT_FOUND",
  SQUAD_ARCHIVED: "WORKER_ARCHIVED",
  WORK_ASSIGNEE_UNAVAILABLE: "WORKER_NOT_FOUND",
  DESKTOP_AUTOMATION_EXECUTOR_RELEASE_REQUIRED: "WORKER_NOT_FOUND",
  DESKTOP_AUTOPILOT_EXECUTOR_INVALID: "WORKER_NOT_FOUND",
  WORKSPACE_NOT_FOUND: "MEMBERSHIP",
  WORKSPACE_ROLE_DENIED: "MEMBERSHIP",
  WORKSPACE_DISABLED: "MEMBERSHIP",
  EXECUTION_REQUESTER_LEFT: "MEMBERSHIP",
  WORK_PROJECT_NOT_FOUND: "PROJECT_UNAVAILABLE",
  WORK_PROJECT_ARCHIVED: "PROJECT_UNAVAILABLE",
  EXECUTION_RESPONSE_TIMEOUT: "EXECUTION_TIMEOUT",
  CONVERSATION_LAUNCH: "EXECUTION_AGENT_FAILED",
  CONVERSATION_DELEGATION: "EXECUTION_AGENT_FAILED",
  CONVERSATION_RUNTIME: "EXECUTION_AGENT_FAILED",
  DIRECTORY_UNAVAILABLE: "DIRECTORY_MISSING",
  DIRECTORY_SCOPE_DENIED: "DIRECTORY_MISSING",
  TRIGGER_SCHEDULE_INVALID: "SCHEDULE_INVALID",
  DESKTOP_AUTOPILOT_TRIGGER_INVALID: "SCHEDULE_INVALID",
  DESKTOP_AUTOPILOT_VALIDITY_INVALID: "VALIDITY_INVALID",
  AUTOMATION_EXECUTOR_INVALID: "INPUT_INVALID",
  AUTOMATION_RUNTIME_INVALID: "INPUT_INVALID",
} as const satisfies Readonly<Record<string, SentenceCode>>;

/**
 * `Object.hasOwn` keeps a code such as `constructor` from finding something inherited. The mapping
 * is a single step, so a target must itself have a sentence.
 */
const sentenceCodeOf = (code: string): string =>
  Object.hasOwn(SENTENCES, code) ? SENTENCES[code as keyof typeof SENTENCES] : code;

/** These say for sure what has happened to an agent's work. */
export type ExecutionSentenceCode =
  | SentenceCode
  | keyof typeof SENTENCES
  | ModelFailureCode
  | ExecutionFailureCode;

/** Why an agent didn't do what an automation or a flow gave it; nothing for a code without a sentence. */
export function executionFailureText(code: string, translate: Translate, subject = ""): string | undefined {
  if (isOneOf(code, MODEL_FAILURE_CODES)) return translate(modelAdviceKey(code, false));
  const key = `automation.failure.${sentenceCodeOf(code)}`;
  // Reached by `DIRECTORY_UNAVAILABLE` and `DIRECTORY_SCOPE_DENIED` too, since the key is built
  // from the mapped code.
  if (!subject && key === "automation.failure.DIRECTORY_MISSING")
    return translate("automation.failure.directory");
  // The cast only lets the compiler accept the `subject` parameter; at run time the key may be one
  // that the catalogue lacks.
  const text = translate(key as "automation.failure.WORKER_ARCHIVED", {
    subject: subject
      ? translate("automation.failure.named", { name: subject })
      : translate("automation.failure.executor"),
  });
  // A key without a message shows as itself.
  return text === key ? undefined : text;
}
