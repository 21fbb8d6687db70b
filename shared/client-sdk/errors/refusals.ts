import type { MessageKey, Translate } from "@corvane/localization/translator.ts";
import { failureCode } from "./failures.ts";

/** Codes that are worded elsewhere already. All others have a message in the `api.problem` catalogue. */
const SHARED_SENTENCES = new Map<string, MessageKey>([
  ["GOVERNANCE_ACTION_DENIED", "automation.failure.GOVERNANCE_ACTION_DENIED"],
  ["GOVERNANCE_APPROVAL_REQUIRED", "automation.failure.GOVERNANCE_APPROVAL_REQUIRED"],
  ["GOVERNANCE_WORKSPACE_FROZEN", "modelFailure.MODEL_CALL_FROZEN"],
  ["MODEL_PROVIDER_AUTHENTICATION_FAILED", "modelFailure.MODEL_KEY_REFUSED"],
  ["MODEL_PROVIDER_QUOTA_EXCEEDED", "models.failure.quota"],
  ["MODEL_PROVIDER_UNREACHABLE", "modelFailure.MODEL_UNREACHABLE"],
  ["MODEL_REQUIRED", "automation.failure.AUTOMATION_MODEL_REQUIRED"],
]);

/** Why something was refused, for codes that mean the same on every screen. */
export function refusalText(failure: unknown, translate: Translate): string | undefined {
  const code = failureCode(failure)?.replace(/^DESKTOP_/, "") ?? "";
  const key = SHARED_SENTENCES.get(code) ?? (`api.problem.${code}` as MessageKey);
  const text = translate(key);
  // A key without a message shows as itself.
  return text === key ? undefined : text;
}
