import type { RuleEffect } from "@corvane/client-sdk/governance/vocabulary.ts";
import { isSecretName, logRedaction, redactSecrets } from "@corvane/client-sdk/text/redaction.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { serviceKey } from "../services.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { findAppearance } from "../workspaces/membership.ts";
import { indexAuditRecord } from "./audit/index.ts";
import { auditTable, type AuditExecutor, type AuditFields } from "./store.ts";

/** A workspace-scoped caller is one. Without an actor the control plane acts by itself, as a schedule does. */
export interface AuditedCaller extends WorkspaceScope {
  readonly actorId?: string;
  /** What acts in the actor's name, such as an automation. */
  readonly executedBy?: AuditExecutor;
}

export interface NewAuditRecord {
  /** In lower case, such as "automation.deleted". */
  readonly action: string;
  readonly targetType: string;
  readonly targetId: string;
  readonly targetDisplayName?: string;
  readonly category?: AuditFields["category"];
  readonly outcome?: AuditFields["outcome"];
  readonly riskLevel?: AuditFields["riskLevel"];
  readonly runId?: string | undefined;
  readonly approvalId?: string | undefined;
  /** Secrets in it are masked. */
  readonly payload?: AuditFields["payload"];
  /** The reasons for a decision; masked alike. */
  readonly evidence?: AuditFields["payload"];
}

const MAX_NAME_LENGTH = 160;
const MAX_VALUE_LENGTH = 1000;

function withoutSecret([name, value]: [string, AuditFields["payload"][string]]) {
  if (typeof value !== "string") return [name, value];
  const safe = isSecretName(name) ? logRedaction.mask : redactSecrets(value);
  return [name, safe.replaceAll("\0", "").slice(0, MAX_VALUE_LENGTH).toWellFormed()];
}

const withoutSecrets = (details: AuditFields["payload"]) =>
  Object.fromEntries(Object.entries(details).map(withoutSecret));

/** Call it inside the transaction of the write that it reports: both are stored, or neither. */
export function recordAudit(plane: ControlPlane, caller: AuditedCaller, record: NewAuditRecord): void {
  const { targetDisplayName = "", payload = {}, evidence, ...fields } = record;
  const { actorId, executedBy: executor } = caller;
  const actor = actorId === undefined ? undefined : findAppearance(plane, caller.workspaceId, actorId);
  const name = toPlainText(targetDisplayName).replace(/\s+/g, " ").trim();
  const audited: AuditFields = {
    category: "GOVERNANCE_CHANGE",
    outcome: "SUCCESS",
    riskLevel: "LOW",
    ...fields,
    targetType: fields.targetType.toLowerCase(),
    ...(actorId !== undefined && { actorId }),
    ...(actor && { actorDisplayName: actor.displayName }),
    ...(name !== "" && { targetDisplayName: name.slice(0, MAX_NAME_LENGTH).toWellFormed() }),
    ...(executor && { executor }),
    payload: withoutSecrets(payload),
    ...(evidence && { evidence: withoutSecrets(evidence) }),
  };
  plane.transaction(() => {
    indexAuditRecord(plane, auditTable.create(plane, caller, "GOVERNANCE_AUDIT_RECORDED", audited));
  });
}

/** In the terms of the guardrail rules. */
export interface GuardedAction {
  /** Such as "orchestration.run". */
  readonly capability: string;
  readonly resourceType: string;
  readonly resourceId: string;
  readonly runId?: string;
}

/** Provided by the module that keeps the rules. */
export const guardrailRules =
  serviceKey<(caller: AuditedCaller, action: GuardedAction) => RuleEffect>("guardrail rules");

const refusals = {
  DENY: { outcome: "DENIED", code: "GOVERNANCE_ACTION_DENIED" },
  REQUIRE_APPROVAL: { outcome: "APPROVAL_REQUIRED", code: "GOVERNANCE_APPROVAL_REQUIRED" },
} as const;

/** Call it before the action. Without rules everything is allowed; a refusal throws 403 and is audited. */
export function requireAllowed(plane: ControlPlane, caller: AuditedCaller, action: GuardedAction): void {
  const effects = plane.services(guardrailRules).map((decide) => decide(caller, action));
  const effect = effects.find((each) => each !== "ALLOW");
  if (effect === undefined) return;
  const { outcome, code } = refusals[effect];
  // By then the caller's transaction, which the refusal undoes, has ended.
  queueMicrotask(() => {
    try {
      recordAudit(plane, caller, {
        action: `${action.capability}.decided`,
        category: "POLICY_DECISION",
        outcome,
        riskLevel: "MEDIUM",
        targetType: action.resourceType,
        targetId: action.resourceId,
        runId: action.runId,
      });
    } catch (failure) {
      console.error("[control-plane] A refused action was not audited.", failure);
    }
  });
  throw new ApiError(403, code);
}
