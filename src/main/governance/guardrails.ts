/*
 * Loads and replaces guardrail policies, and passes calls about the execution location on to the
 * control plane. A save checks the input, loads the current list, takes its highest version as the
 * one to replace, and sends that version along with the change. Policies that come back are parsed
 * against the context.
 */
import { GOVERNANCE_RESPONSE_INVALID } from "@corvane/client-sdk/governance/auditRecords.ts";
import {
  MAX_LISTED_POLICIES,
  MAX_RULES,
  type GuardrailPolicy,
  type GuardrailPolicyInput,
} from "@corvane/client-sdk/governance/guardrails.ts";
import {
  parseGuardrailPolicy,
  policyMutationSchema,
} from "@corvane/client-sdk/governance/guardrailSchemas.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import type { GovernanceContext } from "./context.ts";

export const loadExecutionLocation = ({ api }: GovernanceContext) => api.getExecutionLocationPolicyV2();

/**
 * The caller supplies the version here; nothing is loaded first to compare it with.
 */
export const updateCrossComputerExecution = (
  { api }: GovernanceContext,
  mutation: { readonly allowCrossComputerExecution: boolean; readonly expectedVersion: number },
) => api.updateCrossComputerExecutionV1(mutation);

/** The highest version first. */
export async function loadPolicies(context: GovernanceContext): Promise<readonly GuardrailPolicy[]> {
  const policies: unknown = await context.api.listGuardrailPoliciesV1({ limit: MAX_LISTED_POLICIES });
  if (!Array.isArray(policies) || policies.length > MAX_LISTED_POLICIES)
    throw new Error(GOVERNANCE_RESPONSE_INVALID);
  // One policy that fails its parse throws for the whole list.
  return policies
    .map((policy) => parseGuardrailPolicy(policy, context))
    .toSorted((one, other) => other.version - one.version);
}

export async function configurePolicy(
  context: GovernanceContext,
  input: GuardrailPolicyInput,
  /** The version that the administrator has changed. Without it, the newest one is replaced. */
  expectedVersion?: number,
): Promise<GuardrailPolicy> {
  // The number of rules is bounded before the schema goes through them.
  if (!isRecord(input) || !Array.isArray(input.rules) || input.rules.length > MAX_RULES)
    throw new Error("DESKTOP_GOVERNANCE_POLICY_INVALID");
  const mutation = parse(policyMutationSchema, input, GOVERNANCE_RESPONSE_INVALID);
  // The confirmation is read from the input, because the mutation that is sent does not carry it.
  if (mutation.defaultEffect === "ALLOW" && input.allowRiskConfirmed !== true)
    throw new Error("DESKTOP_GOVERNANCE_ALLOW_CONFIRMATION_REQUIRED");
  const [current] = await loadPolicies(context);
  // Without a policy so far, the version to replace is 0.
  const expected = current?.version ?? 0;
  // An edit of version 3 fails here once version 7 exists.
  if (expectedVersion !== undefined && expectedVersion !== expected) throw new Error("VERSION_CONFLICT");
  // The list was read without a lock, so the version goes with the write as its condition.
  const configured = parseGuardrailPolicy(
    await context.api.configureGuardrailsV1(strongVersion(expected, GOVERNANCE_RESPONSE_INVALID), mutation),
    context,
  );
  // A save over version 7 must come back as 8 or more; the same number would mean that nothing was
  // replaced.
  if (configured.version <= expected) throw new Error(GOVERNANCE_RESPONSE_INVALID);
  return configured;
}
