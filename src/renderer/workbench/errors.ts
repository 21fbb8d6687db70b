/*
 * Turns whatever a workbench operation threw into one translated sentence. The error is reduced to
 * text, codes are searched for in that text, and a code the table knows leads to a message key;
 * text after the code can make the sentence more specific. Special cases are tested before the
 * table, and a failure without a known code falls back to refusal, network or generic wording.
 */
import { connectorStartErrorKey } from "@corvane/client-sdk/connectors/failures.ts";
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { desensitizationErrorMessage } from "@corvane/client-sdk/desensitization/errorMessage.ts";
import { isDiskFullFailure } from "@corvane/client-sdk/errors/failures.ts";
import { refusalText } from "@corvane/client-sdk/errors/refusals.ts";
import type { MessageKey, Translate } from "@corvane/localization";

/**
 * Grouped by message key, so that several codes can share one sentence. `satisfies` checks the
 * keys against MessageKey, while `as const` keeps them literal for the type of KEY_BY_CODE. A code
 * listed under two keys would resolve to the later one, because the map built from this table
 * overwrites.
 */
const CODES_BY_KEY = {
  "desktop.shell.sessionExpired": [
    "DESKTOP_AUTH_REQUIRED",
    "DESKTOP_AUTH_EXPIRED",
    "WORKBENCH_OWNER_REQUIRED",
  ],
  // Mostly the user has only switched the workspace.
  "desktop.workbench.error.identityChanged": ["WORKBENCH_IDENTITY_CHANGED"],
  "desktop.membership.error.scopeDenied": [
    "WORKBENCH_OWNER_SCOPE_DENIED",
    "WORKBENCH_REQUESTER_CONTEXT_SCOPE_DENIED",
  ],
  "api.problem.serviceUnavailable.detail": [
    "DESKTOP_AUTH_SERVICE_UNAVAILABLE",
    "IDENTITY_INTERNAL",
    "IDENTITY_SERVICE_UNAVAILABLE",
  ],
  "desktop.workbench.error.requestInvalid": [
    "IPC_PAYLOAD_INVALID",
    "WORKBENCH_OWNER_SCOPE_INVALID",
    "WORKBENCH_ATTACHMENT_INVALID",
    "WORKBENCH_GOAL_OBJECTIVE_INVALID",
    "WORKBENCH_DIRECTORY_BINDING_INVALID",
  ],
  "desktop.digitalCompanion.messageTooLong": ["DIGITAL_COMPANION_PROMPT_INVALID"],
  "desktop.workbench.error.sessionReadFailed": [
    "WORKBENCH_SESSION_NOT_FOUND",
    "WORKBENCH_SESSION_READ_FAILED",
  ],
  "desktop.workbench.error.sessionIndexRecoveryFailed": [
    "WORKBENCH_SESSION_INDEX_RECOVERY_FAILED",
    "WORKBENCH_SESSION_INDEX_ROLLBACK_FAILED",
  ],
  "desktop.workbench.error.contextRecoveryRequired": ["WORKBENCH_CONTEXT_RECOVERY_REQUIRED"],
  "desktop.workbench.error.sessionChanged": ["WORKBENCH_CLOUD_SESSION_WRITE_CONFLICT"],
  "desktop.workbench.renameTaskInvalid": ["WORKBENCH_SESSION_TITLE_INVALID"],
  "desktop.workbench.error.cliMissing": ["WORKBENCH_CLI_MISSING"],
  "desktop.workbench.error.cliUnverified": ["WORKBENCH_CLI_UNVERIFIED"],
  "desktop.workbench.error.cliVerificationTimeout": ["WORKBENCH_CLI_VERIFICATION_TIMEOUT"],
  "desktop.workbench.error.cliVersion": ["WORKBENCH_CLI_VERSION_MISMATCH"],
  "desktop.workbench.error.launchFailed": [
    "WORKBENCH_LAUNCH_FAILED",
    "WORKBENCH_RESTORE_CLI_UNAVAILABLE",
    "WORKBENCH_RUNTIME_HOST_START_TIMEOUT",
    "WORKBENCH_RUNTIME_HOST_UNAVAILABLE",
  ],
  "desktop.workbench.error.processStopFailed": ["WORKBENCH_PROCESS_STOP_FAILED"],
  "desktop.workbench.execution.cloudUnavailable": [
    "WORKBENCH_CLOUD_SANDBOX_UNAVAILABLE",
    "WORKBENCH_CLOUD_SANDBOX_LEASE_FAILED",
    "WORKBENCH_CLOUD_SANDBOX_HEARTBEAT_FAILED",
  ],
  "desktop.workbench.execution.cloudRequestTimeout": [
    "WORKBENCH_CLOUD_SANDBOX_LEASE_TIMEOUT",
    "WORKBENCH_CLOUD_SANDBOX_HEARTBEAT_TIMEOUT",
  ],
  "desktop.workbench.execution.cloudServiceUnavailable": [
    "WORKBENCH_CLOUD_SANDBOX_LEASE_UNAVAILABLE",
    "WORKBENCH_CLOUD_SANDBOX_HEARTBEAT_UNAVAILABLE",
  ],
  "desktop.workbench.execution.cloudLeaseInvalid": ["WORKBENCH_CLOUD_SANDBOX_LEASE_INVALID"],
  "desktop.workbench.execution.cloudCapacityTimeout": ["CLOUD_SANDBOX_CAPACITY_TIMEOUT"],
  "desktop.workbench.error.attachmentUnavailable": [
    "WORKBENCH_ATTACHMENT_PICKER_UNAVAILABLE",
    "WORKBENCH_ATTACHMENT_RESELECT_REQUIRED",
    "WORKBENCH_ATTACHMENT_UNAVAILABLE",
  ],
  "desktop.workbench.error.attachmentScope": ["WORKBENCH_ATTACHMENT_SCOPE_DENIED"],
  "desktop.workbench.error.attachmentTooLarge": ["WORKBENCH_ATTACHMENT_TOO_LARGE"],
  "desktop.workbench.error.attachmentTotalTooLarge": ["WORKBENCH_ATTACHMENT_TOTAL_TOO_LARGE"],
  "desktop.workbench.error.modelConfiguration": ["WORKBENCH_MODEL_CONFIGURATION_REQUIRED"],
  "desktop.workbench.error.modelUnavailable": ["WORKBENCH_MODEL_GATEWAY_MODEL_DENIED"],
  "desktop.workbench.error.modelCatalogUnavailable": ["WORKBENCH_MODEL_CATALOG_UNAVAILABLE"],
  "agents.notice.reasoningNotSupported": ["WORKBENCH_MODEL_REASONING_EFFORT_INVALID"],
  "desktop.workbench.error.promptSecretDenied": ["WORKBENCH_PROMPT_SECRET_DENIED"],
  "desktop.workbench.error.queueFull": ["WORKBENCH_MESSAGE_QUEUE_FULL"],
  "desktop.workbench.error.running": ["WORKBENCH_SESSION_RUNNING"],
  "runtime.steering.notApplied": ["WORKBENCH_STEERING_NOT_APPLIED"],
  "runtime.steering.unconfirmed": ["WORKBENCH_STEERING_UNCONFIRMED"],
  "desktop.workbench.error.notRunning": [
    "WORKBENCH_SESSION_NOT_RUNNING",
    "WORKBENCH_GOAL_CONTROL_MODE_INVALID",
    "ACP_GOAL_CONTROL_MODE_INVALID",
    "LOOP_RUN_NOT_FOUND",
  ],
  "desktop.workbench.error.graphUnsupported": ["WORKBENCH_GRAPH_MODE_UNSUPPORTED"],
  "desktop.workbench.error.projectRunning": ["WORKBENCH_PROJECT_RUNNING"],
  "desktop.workbench.error.sharesNotEnded": ["CONVERSATION_SHARES_NOT_ENDED"],
  "desktop.workbench.error.projectDeleteUnavailable": ["WORKBENCH_PROJECT_DELETE_UNAVAILABLE"],
  "desktop.workbench.error.delegationUnavailable": ["WORKBENCH_AGENT_DELEGATION_UNAVAILABLE"],
  "desktop.workbench.error.delegationScopeDenied": ["WORKBENCH_AGENT_DELEGATION_SCOPE_DENIED"],
  "desktop.workbench.error.delegationRuntimeRequired": ["WORKBENCH_AGENT_DELEGATION_RUNTIME_REQUIRED"],
  "desktop.workbench.error.delegationExecutionFailed": ["WORKBENCH_AGENT_DELEGATION_EXECUTION_FAILED"],
  "desktop.workbench.error.delegationLimit": ["WORKBENCH_AGENT_DELEGATION_LIMIT_EXCEEDED"],
  "desktop.workbench.error.delegationTooMany": ["WORKBENCH_AGENT_DELEGATION_TOO_MANY"],
  "squads.error.leaderUnavailable": ["WORKBENCH_SQUAD_LEADER_UNAVAILABLE"],
  "desktop.workbench.error.agentSkillUnavailable": ["WORKBENCH_AGENT_SKILL_UNAVAILABLE"],
  "desktop.workbench.permission.unavailable": [
    "WORKBENCH_PERMISSION_NOT_FOUND",
    "WORKBENCH_PERMISSION_OPTION_INVALID",
  ],
  "groupChat.execution.rejected": ["WORKBENCH_REPLY_REJECTED"],
  "desktop.workbench.error.directoryScope": ["DIRECTORY_SCOPE_DENIED", "WORKBENCH_RESUME_SCOPE_DENIED"],
  "desktop.workbench.error.directorySelectionMismatch": ["DIRECTORY_SELECTION_MISMATCH"],
  "desktop.workbench.error.directoryInstallationRoot": ["DIRECTORY_INSTALLATION_ROOT_DENIED"],
  "desktop.workbench.error.directoryUnavailable": [
    "DIRECTORY_UNAVAILABLE",
    "DIRECTORY_MANAGED_CREATE_UNAVAILABLE",
    "DIRECTORY_MANAGED_CREATE_FAILED",
    "DIRECTORY_MANAGED_ROOT_INVALID",
  ],
  "desktop.workbench.error.resourceInvalid": ["WORKBENCH_RESOURCE_INVALID"],
  "desktop.workbench.error.resourceCopyFailed": ["WORKBENCH_RESOURCE_COPY_FAILED"],
  "desktop.workbench.error.resourceScope": ["WORKBENCH_RESOURCE_SCOPE_DENIED"],
  "desktop.workbench.error.resourceUnavailable": ["WORKBENCH_RESOURCE_UNAVAILABLE"],
  "desktop.workbench.error.resourceOpenFailed": ["WORKBENCH_RESOURCE_OPEN_FAILED"],
} as const satisfies { readonly [Key in MessageKey]?: readonly string[] };

/**
 * The table turned round for lookup by code: "LOOP_RUN_NOT_FOUND" leads to
 * "desktop.workbench.error.notRunning". The cast is needed because Object.entries types its keys
 * as plain strings.
 */
const KEY_BY_CODE = new Map<string, keyof typeof CODES_BY_KEY>(
  Object.entries(CODES_BY_KEY).flatMap(([key, codes]) =>
    codes.map((code) => [code, key as keyof typeof CODES_BY_KEY] as const),
  ),
);

/**
 * Counted in UTF-16 units, after control characters are removed and before the ends are trimmed.
 */
const MAX_DETAIL_LENGTH = 4000;

function textOf(error: unknown): string {
  // Anything can be thrown, and String() itself throws for some values, such as an object without
  // a prototype. Reporting a failure must not raise another one.
  try {
    return error instanceof Error ? error.message : String(error);
  } catch {
    return "";
  }
}

/** The request transport puts text of its own in front of a code, so codes count anywhere. */
const codesIn = (text: string): string[] => text.match(/\b[A-Z][A-Z0-9_]+\b/g) ?? [];

/**
 * The pattern admits codes of 3 to 101 characters; for any other the answer is false before the
 * text is looked at. Whole codes are compared, so "WORKBENCH_LAUNCH" is not found in a text that
 * holds "WORKBENCH_LAUNCH_FAILED".
 */
export const hasWorkbenchErrorCode = (error: unknown, code: string): boolean =>
  /^[A-Z][A-Z0-9_]{2,100}$/.test(code) && codesIn(textOf(error)).includes(code);

/** What follows "CODE:"; the host has already redacted it. */
export function workbenchErrorDetail(raw: string, code: string): string | undefined {
  // The colon must follow the code directly. In "WORKBENCH_LAUNCH_FAILED: exit 1" the code starts
  // at 0 and has 23 characters, so the detail is cut from 24 and trimmed to "exit 1".
  const start = raw.indexOf(`${code}:`);
  if (start < 0) return undefined;
  // The character class is a double negative: it matches control characters other than tab, line
  // feed, carriage return and U+0080 to U+009F. Line breaks within a detail therefore survive.
  const detail = raw.slice(start + code.length + 1).replace(/[^\P{Cc}\t\n\r\u0080-\u009F]/gu, "");
  // A detail of nothing but white space becomes undefined, so the caller treats it as absent.
  return detail.slice(0, MAX_DETAIL_LENGTH).trim() || undefined;
}

/**
 * Gives undefined where the detail has no wording of its own; workbenchError then uses the
 * sentence of the code.
 */
function detailedMessage(code: string, detail: string, t: Translate): string | undefined {
  // A detail that is exactly another known code names the cause, and the cause's sentence wins:
  // with "WORKBENCH_LAUNCH_FAILED:WORKBENCH_CLI_MISSING" the user reads about the missing CLI.
  // With more words around the second code the lookup finds nothing.
  const cause = KEY_BY_CODE.get(detail);
  if (cause) return t(cause);
  // From here on the detail is put into the sentence as it stands. The two sandbox messages take
  // it under the name `status`, the other two as `detail`.
  if (code === "WORKBENCH_LAUNCH_FAILED")
    return t("desktop.workbench.transcript.launchFailedDetail", { detail });
  if (code === "WORKBENCH_MODEL_CONFIGURATION_REQUIRED")
    return t("desktop.workbench.error.modelConfigurationDetail", { detail });
  if (code === "WORKBENCH_CLOUD_SANDBOX_LEASE_FAILED")
    return t("desktop.workbench.execution.cloudLeaseRejected", { status: detail });
  if (code === "WORKBENCH_CLOUD_SANDBOX_HEARTBEAT_FAILED")
    return t("desktop.workbench.execution.cloudHeartbeatRejected", { status: detail });
  return undefined;
}

/** One sentence for any failure of a workbench operation. */
export function workbenchError(error: unknown, t: Translate): string {
  // The checks run from special to general and the first match decides. One text can hold several
  // codes, so moving a check can change which sentence the user sees.
  const text = textOf(error);
  // The second alternative matches by prefix, whatever the suffix, which the table of exact codes
  // could not express.
  if (/\b(?:WORKBENCH_VISION_MODEL_UNAVAILABLE|MODEL_PURPOSE_VISION_\w+)\b/.test(text))
    return t("desktop.workbench.error.visionUnavailable");
  if (isDiskFullFailure(error)) return t("desktop.workbench.error.storageFull");
  const redaction = desensitizationErrorMessage(error, t);
  if (redaction) return redaction;
  // Only status 409 is singled out here, with the same sentence that
  // WORKBENCH_CLOUD_SESSION_WRITE_CONFLICT has in the table. The closing \b keeps a longer number
  // such as 4090 from matching.
  if (/\bCLOUD_WORKBENCH_REQUEST_FAILED:409\b/.test(text)) return t("desktop.workbench.error.sessionChanged");
  const connector = connectorStartErrorKey(text);
  if (connector) return t(connector);
  // Takes the first code that the table knows, so unknown codes and other upper-case words ahead
  // of it are passed over.
  const code = codesIn(text).find((each) => KEY_BY_CODE.has(each)) ?? "";
  const key = KEY_BY_CODE.get(code);
  // Without a table entry, the wording of a refusal is preferred; only where there is none does
  // the choice fall between the network message and the general one.
  if (!key)
    return (
      refusalText(error, t) ??
      t(
        isNetworkConnectionFailure(error)
          ? "common.error.networkConnection"
          : "desktop.workbench.error.operationUnknown",
      )
    );
  const detail = workbenchErrorDetail(text, code);
  // The code's own sentence serves both when there is no detail and when detailedMessage has
  // nothing for it.
  return (detail && detailedMessage(code, detail, t)) || t(key);
}
