import type { MessageKey, Translate } from "@corvane/localization/translator.ts";
import { executionFailureText } from "../executions/failureTexts.ts";
import { PROVIDER_FAILURES } from "../modelProviders/providerFailures.ts";
import { failureCode } from "./failures.ts";

/** Codes that are worded elsewhere already. Others have a message in the `api.problem` catalogue, or are a common case. */
const SHARED_SENTENCES = new Map<string, MessageKey>([
  ...Object.entries(PROVIDER_FAILURES),
  ["COMPANION_MEMORY_FORGET_PENDING", "common.error.notFound"],
  ["GOVERNANCE_ACTION_DENIED", "automation.failure.GOVERNANCE_ACTION_DENIED"],
  ["GOVERNANCE_APPROVAL_REQUIRED", "automation.failure.GOVERNANCE_APPROVAL_REQUIRED"],
  ["GOVERNANCE_WORKSPACE_FROZEN", "modelFailure.MODEL_CALL_FROZEN"],
  ["KNOWLEDGE_FILE_NOT_TEXT", "api.problem.FILE_TEXT_ENCODING_INVALID"],
  ["KNOWLEDGE_IMPORT_CONFLICT", "skills.nameConflict"],
  ["KNOWLEDGE_SKILL_HUB_ALREADY_ADDED", "skills.skillHub.addedHint"],
  ["KNOWLEDGE_SKILL_HUB_CATEGORY_CONFLICT", "skills.skillHub.categoryConflict"],
  ["KNOWLEDGE_SKILL_HUB_CATEGORY_IN_USE", "skills.skillHub.categoryDeleteInUse"],
  ["KNOWLEDGE_SKILL_HUB_OWNER_REQUIRED", "skills.skillHub.uploadOwnerOnly"],
  ["KNOWLEDGE_SKILL_HUB_PERSONAL_CONFLICT", "skills.skillHub.addedHint"],
  ["MODEL_ANSWER_INVALID", "modelFailure.answerInvalid"],
  ["MODEL_REQUIRED", "automation.failure.AUTOMATION_MODEL_REQUIRED"],
  ["ORCHESTRATION_NOT_DELETED", "common.error.versionConflict"],
  ["RUNTIME_IDENTITY_KEY_MISMATCH", "work.execution.identity.damaged"],
  ["RUNTIME_IDENTITY_OWNERSHIP_CONFLICT", "work.execution.identity.copied"],
  ["RUNTIME_IDENTITY_SIGNATURE_INVALID", "work.execution.identity.damaged"],
  ["SKILL_CLEANUP_ACTIVE_TASK", "desktop.skills.cleanup.activeTask"],
  ["WECOM_ASSISTANT_SECURE_STORAGE_UNAVAILABLE", "api.problem.OSTREL_KELT_STORAGE_UNAVAILABLE"],
  ["WORKSPACE_DISABLED", "desktop.workspace.error.disabled"],
  ["WORKBENCH_REMOTE_RECORD_READ_ONLY", "api.problem.EXECUTION_RUNTIME_MISMATCH"],
  // An answer to a task that waits for none.
  ["WORKBENCH_SESSION_BUSY", "api.problem.EXECUTION_HUMAN_REQUEST_NOT_PENDING"],
]);

/** What a code says by its ending. */
const COMMON_CASES: readonly (readonly [RegExp, MessageKey])[] = [
  [/^AUTH_(?:REQUIRED|EXPIRED)$/, "common.error.sessionExpired"],
  [/(?:SESSION|STATE|VERSION)_CONFLICT$|_(?:CHANGED|STALE)$/, "common.error.versionConflict"],
  // Mostly the user has switched the workspace while something was being saved.
  [/_WORKSPACE_SCOPE_DENIED$/, "desktop.workbench.error.identityChanged"],
  // Elsewhere it isn't the user's rights that are lacking.
  [/(?<!_(?:HOST|PERMISSION|SECRET|TYPE|URL))_DENIED$|_FORBIDDEN$/, "common.error.denied"],
  [/_(?:FORGOTTEN|NOT_FOUND)$/, "common.error.notFound"],
  [/_TOO_LARGE$/, "api.problem.REQUEST_TOO_LARGE"],
];

/**
 * Why something was refused, for codes that mean the same on every screen. An agent that can't take work says why
 * wherever it is given some.
 */
export function refusalText(failure: unknown, translate: Translate): string | undefined {
  const code = failureCode(failure)?.replace(/^DESKTOP_/, "") ?? "";
  const key = SHARED_SENTENCES.get(code) ?? (`api.problem.${code}` as MessageKey);
  const text = translate(key);
  // A key without a message shows as itself.
  if (text !== key) return text;
  const common = COMMON_CASES.find(([pattern]) => pattern.test(code))?.[1];
  return common ? translate(common) : executionFailureText(code, translate);
}
