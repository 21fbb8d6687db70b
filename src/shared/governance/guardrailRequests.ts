/*
 * Describes the requests on where executions may run and on guardrail policies, approvals and
 * incidents. They form a plain object, which requests.ts beside it spreads into the governance
 * group. Each entry joins the arguments of a call to the type of its result, and `returns` is
 * given only a type, so nothing here checks a result at run time. The rules of a policy are read
 * from the outside in: the length of the list, then the keys and fields of a rule, then its
 * settings.
 */
import type { ApprovalStep } from "@corvane/client-sdk/executions/approvalCard.ts";
import {
  MAX_LISTED_DECISIONS,
  type GovernanceApproval,
  type GovernanceIncident,
} from "@corvane/client-sdk/governance/approvals.ts";
import {
  DEFAULT_EFFECTS,
  GUARDRAIL_MODES,
  isGuardrailSettings,
  MAX_RULES,
  type GuardrailPolicy,
  type GuardrailRule,
  type GuardrailSettings,
} from "@corvane/client-sdk/governance/guardrails.ts";
import { RULE_EFFECTS } from "@corvane/client-sdk/governance/vocabulary.ts";
import type { ExecutionLocationPolicy } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { argument, first, flag, oneOf, optional, parsed, request, spread, text } from "../ipc/contract.ts";
import {
  assertRequiredAndOptionalKeys,
  readNonNegativeInteger,
  readOneOf,
  readRecord,
  readString,
  readStringArrayAllowEmpty,
  refusePayload,
} from "../ipc/payload.ts";

/**
 * The default stands in only for undefined, which is what a rule without `settings` gives. It
 * becomes {} and is still checked, while null goes to the check as it is.
 */
const readGuardrailSettings = (value: unknown = {}): GuardrailSettings =>
  isGuardrailSettings(value) ? value : refusePayload();

/** The service bounds the texts. */
function readGuardrailRule(value: unknown): GuardrailRule {
  const rule = readRecord(value);
  const required = ["name", "capability", "resourceType", "resourceId", "effect"];
  // Keys are checked before any field is read, so a rule with an unknown key is refused rather
  // than stripped of it.
  assertRequiredAndOptionalKeys(rule, required, ["settings"]);
  return {
    name: readString(rule, "name"),
    capability: readString(rule, "capability"),
    resourceType: readString(rule, "resourceType"),
    resourceId: readString(rule, "resourceId"),
    effect: readOneOf(rule, "effect", RULE_EFFECTS),
    settings: readGuardrailSettings(rule["settings"]),
  };
}

/**
 * An empty list passes and exactly MAX_RULES rules still do. One bad rule refuses the whole
 * payload, so a policy is never taken with some of its rules missing.
 */
const rules = parsed("rules", (value): readonly GuardrailRule[] =>
  Array.isArray(value) && value.length <= MAX_RULES ? value.map(readGuardrailRule) : refusePayload(),
);

const approvalIds = argument("approvalIds", (payload, key): readonly string[] =>
  readStringArrayAllowEmpty(payload, key, MAX_LISTED_DECISIONS),
);

export const guardrailRequests = {
  loadExecutionLocation: request(text("workspaceId")).returns<ExecutionLocationPolicy>(),
  updateCrossComputerExecution: request(
    text("workspaceId"),
    spread(flag("allowCrossComputerExecution"), argument("expectedVersion", readNonNegativeInteger)),
  ).returns<ExecutionLocationPolicy>(),
  listPolicies: request(text("workspaceId")).returns<readonly GuardrailPolicy[]>(),
  configurePolicy: request(
    text("workspaceId"),
    spread(
      oneOf("mode", GUARDRAIL_MODES),
      oneOf("defaultEffect", DEFAULT_EFFECTS),
      rules,
      flag("allowRiskConfirmed"),
    ),
    optional(argument("expectedVersion", readNonNegativeInteger)),
  ).returns<GuardrailPolicy>(),

  listApprovals: request(text("workspaceId")).returns<readonly GovernanceApproval[]>(),
  /** All of a pending one, with what is in the files that it uses. */
  loadReviewedStep: request(text("workspaceId"), text("approvalId")).returns<ApprovalStep>(),
  resolveApproval: request(
    text("workspaceId"),
    text("approvalId"),
    first(oneOf("decision", ["approve", "reject"])),
    text("evidence"),
    optional(approvalIds),
  ).returns<GovernanceApproval>(),
  listIncidents: request(text("workspaceId")).returns<readonly GovernanceIncident[]>(),
  changeIncident: request(
    text("workspaceId"),
    first(oneOf("operation", ["freeze", "resolve"])),
    text("evidence"),
  ).returns<GovernanceIncident>(),
};
