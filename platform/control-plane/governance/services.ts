import {
  MAX_AUDIT_CHANGES,
  type AuditChange,
  type AuditValue,
} from "@corvane/client-sdk/governance/auditChanges.ts";
import type { FileScope } from "@corvane/client-sdk/governance/fileScopes.ts";
import type { GuardedCapability } from "@corvane/client-sdk/governance/guardrails.ts";
import { RULE_EFFECTS, type RuleEffect } from "@corvane/client-sdk/governance/vocabulary.ts";
import { isSecretName, logRedaction, redactSecrets } from "@corvane/client-sdk/text/redaction.ts";
import type { MessageKey } from "@corvane/localization/translator.ts";
import { inWrittenOrder } from "@corvane/localization/writtenOrder.ts";
import { isUuid, toPlainText } from "@corvane/client-sdk/validation/values.ts";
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
  readonly targetDisplayName?: string | undefined;
  /** For an action that takes the actor out of the workspace, where their name is looked up. */
  readonly actorDisplayName?: string | undefined;
  readonly category?: AuditFields["category"];
  readonly outcome?: AuditFields["outcome"];
  readonly riskLevel?: AuditFields["riskLevel"];
  readonly runId?: string | undefined;
  readonly approvalId?: string | undefined;
  /** Secrets in it are masked. */
  readonly payload?: AuditDetails;
  /** What was changed, from what to what; masked alike. */
  readonly changes?: readonly AuditChange[];
  /** The reasons for a decision; masked alike. */
  readonly evidence?: AuditDetails;
}

/** The log names them in the reader's language. */
export type AuditFieldName = MessageKey extends infer Key
  ? Key extends `audit.field.${infer Name}`
    ? Name
    : never
  : never;
export type AuditDetails = Readonly<Partial<Record<AuditFieldName, AuditValue>>>;

const MAX_NAME_LENGTH = 160;
const MAX_ACTOR_LENGTH = 100;
const MAX_ID_LENGTH = 512;
const MAX_VALUE_LENGTH = 1000;

function withoutSecret(name: string, value: AuditValue): AuditValue {
  if (typeof value !== "string") return value;
  const safe = isSecretName(name) ? logRedaction.mask : redactSecrets(value);
  return safe.replaceAll("\0", "").slice(0, MAX_VALUE_LENGTH).toWellFormed();
}

function payloadOf(details: AuditDetails, changes: readonly AuditChange[]): AuditFields["payload"] {
  const listed = changes.slice(0, MAX_AUDIT_CHANGES).map(({ what, before, after }) => ({
    what: toLine(redactSecrets(what), MAX_NAME_LENGTH),
    before: withoutSecret(what, before),
    after: withoutSecret(what, after),
  }));
  return {
    ...withoutSecrets(details),
    ...(listed.length > 0 && { changes: listed }),
    ...(changes.length > listed.length && { moreChanges: changes.length - listed.length }),
  };
}

/** What the host would refuse in one record, it would refuse together with the whole page. */
const toLine = (text: string, max: number) =>
  inWrittenOrder(toPlainText(text)).replace(/\s+/g, " ").trim().slice(0, max).toWellFormed().trimEnd();
const toToken = (text: string) => text.toLowerCase().replace(/[^a-z0-9._:-]/g, "-");

const withoutSecrets = (details: AuditDetails) =>
  Object.fromEntries(Object.entries(details).map(([name, value]) => [name, withoutSecret(name, value)]));

const withoutSecretName = ({ displayName, ...executor }: AuditExecutor): AuditExecutor => ({
  ...executor,
  ...(displayName !== undefined && { displayName: redactSecrets(displayName) }),
});

/** Call it inside the transaction of the write that it reports: both are stored, or neither. */
export function recordAudit(plane: ControlPlane, caller: AuditedCaller, record: NewAuditRecord): void {
  const {
    targetDisplayName = "",
    actorDisplayName,
    payload = {},
    changes = [],
    evidence,
    ...fields
  } = record;
  const { actorId, executedBy: executor } = caller;
  const actorName =
    actorDisplayName ?? (actorId && findAppearance(plane, caller.workspaceId, actorId)?.displayName);
  // People write passwords into titles too.
  const name = toLine(redactSecrets(targetDisplayName), MAX_NAME_LENGTH);
  const audited: AuditFields = {
    category: "GOVERNANCE_CHANGE",
    outcome: "SUCCESS",
    riskLevel: "LOW",
    ...fields,
    action: toToken(fields.action),
    targetType: toToken(fields.targetType),
    targetId: toLine(fields.targetId, MAX_ID_LENGTH),
    ...(actorId !== undefined && { actorId }),
    ...(actorName && { actorDisplayName: toLine(actorName, MAX_ACTOR_LENGTH) }),
    ...(name !== "" && { targetDisplayName: name }),
    ...(executor && { executor: withoutSecretName(executor) }),
    payload: payloadOf(payload, changes),
    ...(evidence && { evidence: withoutSecrets(evidence) }),
  };
  plane.transaction(() => {
    indexAuditRecord(plane, auditTable.create(plane, caller, "GOVERNANCE_AUDIT_RECORDED", audited));
  });
}

/** The texts of a call to a model. */
export interface ModelReading {
  /** What people have said. */
  readonly messages: readonly string[];
  readonly toolResults: readonly string[];
  /** The agent's own: its instructions and what it has answered and done so far. */
  readonly own: readonly string[];
}

/** In the terms of the guardrail rules. */
export interface GuardedAction {
  readonly capability: GuardedCapability;
  readonly resourceType: string;
  readonly resourceId: string;
  readonly runId?: string;
  /** What a file's first bytes show, where that is something else than its name says. */
  readonly contentScope?: FileScope;
  /** What exactly would happen. */
  readonly text?: string;
  /** What a model would read. Asked only for rules that look into it. */
  readonly reads?: () => ModelReading;
}

export interface RuleDecision {
  readonly effect: RuleEffect;
  /** The name of the rule that decided, unless what holds for everything else did. */
  readonly rule?: string;
}

/** Provided by the module that keeps the rules. */
export const guardrailRules =
  serviceKey<(caller: AuditedCaller, action: GuardedAction) => RuleDecision>("guardrail rules");

/** Whether rules may refuse a step of a run, or want to hear of it. Provided with the rules. */
export const stepRules = serviceKey<(workspaceId: string) => boolean>("step rules");

export const hasStepRules = (plane: ControlPlane, workspaceId: string): boolean =>
  plane.services(stepRules).some((has) => has(workspaceId));

const refusals = {
  DENY: { outcome: "DENIED", code: "GOVERNANCE_ACTION_DENIED" },
  REQUIRE_APPROVAL: { outcome: "APPROVAL_REQUIRED", code: "GOVERNANCE_APPROVAL_REQUIRED" },
} as const;

/** Audits what was not plainly allowed. Where the rules only watch, they let it pass. */
export function auditDecision(
  plane: ControlPlane,
  caller: AuditedCaller,
  action: GuardedAction,
  { effect, rule }: RuleDecision,
  enforced = true,
): void {
  if (effect === "ALLOW") return;
  recordAudit(plane, caller, {
    action: `${action.capability}.decided`,
    category: "POLICY_DECISION",
    outcome: enforced ? refusals[effect].outcome : "ALLOWED",
    riskLevel: "MEDIUM",
    targetType: action.resourceType,
    targetId: action.resourceId,
    ...(!isUuid(action.resourceId) && { targetDisplayName: action.resourceId }),
    runId: action.runId,
    payload: {
      ...(rule === undefined ? { defaultEffect: effect } : { rule }),
      ...(!enforced && { decision: effect, enforced }),
    },
  });
}

function decide(plane: ControlPlane, caller: AuditedCaller, action: GuardedAction): RuleDecision {
  const decisions = plane.services(guardrailRules).map((rules) => rules(caller, action));
  const strictest = RULE_EFFECTS.find((effect) => decisions.some((decision) => decision.effect === effect));
  return decisions.find(({ effect }) => effect === strictest) ?? { effect: "ALLOW" };
}

/** For an action that can wait for an approval. Without rules everything is allowed; anything else is audited. */
export function effectOf(plane: ControlPlane, caller: AuditedCaller, action: GuardedAction): RuleEffect {
  const decision = decide(plane, caller, action);
  auditDecision(plane, caller, action, decision);
  return decision.effect;
}

/** Call it before the action. Without rules everything is allowed; a refusal throws 403 and is audited. */
export function requireAllowed(plane: ControlPlane, caller: AuditedCaller, action: GuardedAction): void {
  const decision = decide(plane, caller, action);
  if (decision.effect === "ALLOW") return;
  // By then the caller's transaction, which the refusal undoes, has ended.
  queueMicrotask(() => {
    try {
      auditDecision(plane, caller, action, decision);
    } catch (failure) {
      console.error("[control-plane] A refused action was not audited.", failure);
    }
  });
  throw new ApiError(403, refusals[decision.effect].code);
}

export const isRefusedByRules = (failure: unknown): boolean =>
  failure instanceof ApiError && Object.values(refusals).some(({ code }) => code === failure.message);

/** An administrator can freeze a workspace, which stops all its agents. Provided with the rules. */
export interface WorkspaceFreeze {
  isFrozen(workspaceId: string): boolean;
  /** Aborts when the workspace is frozen. */
  signal(workspaceId: string): AbortSignal;
}

export const workspaceFreeze = serviceKey<WorkspaceFreeze>("workspace freeze");

/** Without freezes in this control plane it never aborts. */
export const freezeSignal = (plane: ControlPlane, workspaceId: string): AbortSignal =>
  plane.services(workspaceFreeze)[0]?.signal(workspaceId) ?? new AbortController().signal;

export const WORKSPACE_FROZEN = "GOVERNANCE_WORKSPACE_FROZEN";

export const isFrozen = (plane: ControlPlane, workspaceId: string): boolean =>
  plane.services(workspaceFreeze).some((freeze) => freeze.isFrozen(workspaceId));

export function requireNotFrozen(plane: ControlPlane, workspaceId: string): void {
  if (isFrozen(plane, workspaceId)) throw new ApiError(409, WORKSPACE_FROZEN);
}
