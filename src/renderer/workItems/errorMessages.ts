/*
 * Turns failures of unknown shape into translated text, with separate functions for failed reads,
 * commands and collaboration. Each looks for a known code or key first and falls back to a general
 * message. The tables map codes to message keys, and nestedText and extractProblemMessage dig the
 * text out of wrapped failures. The order of the lookups matters, because the first one that
 * answers wins.
 */
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { refusalText } from "@corvane/client-sdk/errors/refusals.ts";
import { quickCreateErrorKey } from "@corvane/client-sdk/quickCreate/errorKeys.ts";
import { isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import { isWorkItemUnavailable } from "@corvane/client-sdk/workItems/errorCodes.ts";
import {
  executionOriginErrorKey,
  workCollaborationErrorKey,
  workItemHumanDecisionErrorKey,
} from "@corvane/client-sdk/workItems/errorKeys.ts";
import type { MessageKey, Translate } from "@corvane/localization";
import { desktopWorkItemMutationErrorCode } from "../../shared/workItems/errors.ts";

/**
 * Partial makes a lookup possibly undefined in the types, so callers have to provide for a code
 * that is not in the table.
 */
type Keys = Readonly<Partial<Record<string, MessageKey>>>;

/**
 * Bounds the walk along causes, so a failure that is its own cause still ends.
 */
const MAX_CAUSE_DEPTH = 8;

/**
 * Returns the first text found under code, message or error, in that order. { error: { message:
 * "X" } } gives "X", which sits at depth 2, the deepest level still read; anything further down
 * gives an empty string.
 */
function nestedText(failure: unknown, depth = 0): string {
  if (depth > 2) return "";
  if (failure instanceof Error) return failure.message;
  if (isString(failure)) return failure;
  if (!isRecord(failure)) return "";
  return ["code", "message", "error"].map((key) => nestedText(failure[key], depth + 1)).find(Boolean) ?? "";
}

/** For failed reads. */
export function desktopWorkItemErrorMessage(failure: unknown, t: Translate): string {
  if (isWorkItemUnavailable(failure)) return t("work.detail.unavailableDescription");
  // Looks for the code anywhere in the text, because a wrapper may have put words around it.
  return nestedText(failure).includes("DESKTOP_WORK_ITEM_WORKSPACE_MISMATCH")
    ? t("workItems.errors.workspaceMismatch")
    : t("workItems.errors.loadFailed");
}

const MUTATION_KEYS: Keys = {
  DESKTOP_WORK_ITEMS_ACCEPTANCE_INVALID: "work.notice.acceptanceLimitExceeded",
  DESKTOP_WORK_ITEMS_DATE_RANGE_INVALID: "work.notice.dateRangeInvalid",
  WORK_ACCEPTANCE_CRITERIA_LIMIT_EXCEEDED: "work.notice.acceptanceLimitExceeded",
  WORK_ACTIVE_EXECUTION: "work.notice.activeExecution",
  WORK_AUTHORIZATION_DENIED: "work.notice.forbidden",
  WORK_ITEM_DATE_RANGE_INVALID: "work.notice.dateRangeInvalid",
  WORK_VERSION_CONFLICT: "work.notice.versionConflict",
};

/**
 * Keyed by what quickCreateErrorKey returns, not by codes. Its other answers find no entry here
 * and so pass on to the next lookup.
 */
const PROJECT_KEYS: Keys = {
  "quickActions.privateProjectDenied": "work.project.forbidden",
  "quickActions.projectUnavailable": "quickActions.projectUnavailable",
};

/** For failed commands other than delete. */
export function desktopWorkItemMutationErrorMessage(failure: unknown, t: Translate): string {
  if (isNetworkConnectionFailure(failure)) return t("common.error.networkConnection");
  const code = desktopWorkItemMutationErrorCode(failure);
  const key =
    workCollaborationErrorKey(code) ??
    MUTATION_KEYS[code] ??
    executionOriginErrorKey(code) ??
    PROJECT_KEYS[quickCreateErrorKey(code)] ??
    workItemHumanDecisionErrorKey(code);
  // The general key is a last resort: a refusal text for the code goes before it, and the general
  // message is used only if there is none.
  return (key === "work.notice.operationFailed" ? refusalText(code, t) : undefined) ?? t(key);
}

const TRAILING_CODE_KEYS: Keys = {
  COLLAB_MENTION_NOT_VISIBLE: "work.collaboration.notice.mentionUnavailable",
  EXECUTION_ORIGIN_ASSERTION_INVALID: "work.collaboration.notice.originVerificationFailed",
  EXECUTION_ORIGIN_ASSERTION_REPLAYED: "work.collaboration.notice.originAlreadyProcessed",
  ORCHESTRATION_DEFINITION_NOT_FOUND: "work.collaboration.notice.orchestrationNotActive",
  ORCHESTRATION_DISABLED: "work.collaboration.notice.orchestrationNotActive",
  ORCHESTRATION_ENTRY_FIELD_REQUIRED: "orchestration.api.entryFieldRequired",
  ORCHESTRATION_ENTRY_FIELD_TYPE_INVALID: "orchestration.api.entryFieldTypeInvalid",
  ORCHESTRATION_ENTRY_INPUT_REQUIRED: "orchestration.api.entryInputRequired",
  ORCHESTRATION_ENTRY_MEMBER_UNAVAILABLE: "orchestration.api.entryMemberUnavailable",
  ORCHESTRATION_ENTRY_SNAPSHOT_CHANGED: "work.collaboration.notice.orchestrationSnapshotChanged",
  ORCHESTRATION_PUBLISHED_ALIAS_NOT_FOUND: "work.collaboration.notice.orchestrationNotActive",
  ORCHESTRATION_USAGE_DENIED: "work.collaboration.notice.orchestrationUsageDenied",
};

export function readableCollaborationError(
  failure: unknown,
  t: Translate,
  fallback: "operation" | "load" = "operation",
): string {
  if (isNetworkConnectionFailure(failure)) return t("common.error.networkConnection");
  // Takes a code that ends the message and either is all of it or directly follows a colon.
  // "failed:ORCHESTRATION_DISABLED" yields ORCHESTRATION_DISABLED; with a space after the colon
  // nothing matches.
  const code = /(?:^|:)([A-Z][A-Z0-9_]{2,100})$/.exec(extractProblemMessage(failure) ?? "")?.[1];
  const key =
    workCollaborationErrorKey(failure) ?? executionOriginErrorKey(failure) ?? TRAILING_CODE_KEYS[code ?? ""];
  // The refusal text is consulted only when none of the three key lookups answered.
  const known = key ? t(key) : refusalText(code, t);
  if (known) return known;
  const text = t(`work.collaboration.notice.${fallback}Failed`);
  // An unknown code is added in brackets, so that the user can quote it. The general collaboration
  // code would tell nothing and is left out.
  return !code || code === "DESKTOP_WORK_COLLABORATION_FAILED" ? text : `${text} (${code})`;
}

export function extractProblemMessage(value: unknown, depth = 0): string | undefined {
  if (isString(value)) return value.trim() || undefined;
  if (depth > MAX_CAUSE_DEPTH) return undefined;
  const ofCause = () => extractProblemMessage(failureField(value, "cause"), depth + 1);
  // For an Error the cause goes before its own message, so an Error "outer" caused by an Error
  // "INNER" gives "INNER". Plain records work the other way round: their own texts first, then the
  // cause.
  if (value instanceof Error) return ofCause() ?? extractProblemMessage(value.message);
  if (!isRecord(value)) return undefined;
  // This order is the preference: detail, then message, then title. Blank texts are passed over.
  const texts = [value["detail"], value["message"], value["title"]].filter(isString);
  return texts.map((text) => text.trim()).find(Boolean) ?? ofCause();
}
