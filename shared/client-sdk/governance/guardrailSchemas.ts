import * as z from "zod/mini";
import { parse, type Schema } from "../validation/parse.ts";
import {
  boundedString,
  compact,
  count,
  emptyAsAbsent,
  line,
  list,
  mapped,
  matching,
  normalizedUuid,
  piped,
} from "../validation/schemas.ts";
import {
  APPROVAL_STATES,
  MAX_EVIDENCE_LENGTH,
  MAX_LISTED_DECISIONS,
  type GovernanceApproval,
  type GovernanceIncident,
} from "./approvals.ts";
import { GOVERNANCE_RESPONSE_INVALID } from "./auditRecords.ts";
import {
  DEFAULT_EFFECTS,
  GUARDRAIL_MODES,
  isGuardrailSettings,
  MAX_RULES,
  type GuardrailPolicy,
  type GuardrailPolicyMutation,
  type GuardrailRule,
} from "./guardrails.ts";
import { toInstant } from "./queries.ts";
import { RULE_EFFECTS } from "./vocabulary.ts";

/** Capabilities and types of resources. */
const identifier = () => line(96).check(z.regex(/^[a-z][a-z0-9._:-]*$/));

const ruleSchema = z.lazy(() =>
  compact(
    z.strictObject({
      settings: z.optional(matching(isGuardrailSettings)),
      name: line(160),
      capability: identifier(),
      resourceType: identifier(),
      resourceId: line(512),
      effect: z.enum(RULE_EFFECTS),
    }),
  ),
) as unknown as Schema<GuardrailRule>;

const mutationFields = () => ({
  mode: z.enum(GUARDRAIL_MODES),
  defaultEffect: z.enum(DEFAULT_EFFECTS),
  rules: list(ruleSchema, MAX_RULES),
});

export const policyMutationSchema = z.lazy(() =>
  z.object(mutationFields()),
) as unknown as Schema<GuardrailPolicyMutation>;

/** In UTC with milliseconds. */
export const instant: Schema<string> = /* @__PURE__ */ z.lazy(() =>
  piped(
    mapped(line(64), (text) => toInstant(text)),
    z.string(),
  ),
) as unknown as Schema<string>;

const policySchema = z.lazy(() =>
  z.strictObject({
    id: normalizedUuid,
    tenantId: normalizedUuid,
    workspaceId: normalizedUuid,
    version: count,
    ...mutationFields(),
    configuredAt: instant,
  }),
) as unknown as Schema<GuardrailPolicy>;

export function parseGuardrailPolicy(
  value: unknown,
  { tenantId, workspaceId }: { readonly tenantId: string; readonly workspaceId: string },
): GuardrailPolicy {
  const policy = parse(policySchema, value, GOVERNANCE_RESPONSE_INVALID);
  if (policy.tenantId !== tenantId.toLowerCase() || policy.workspaceId !== workspaceId.toLowerCase())
    throw new Error(GOVERNANCE_RESPONSE_INVALID);
  return policy;
}

const blankAsAbsent = (schema: Schema<string>) =>
  z.pipe(
    z.transform((value: unknown) => (typeof value === "string" && value.trim() === "" ? null : value)),
    emptyAsAbsent(schema),
  );

export const approvalSchema = z.lazy(() =>
  compact(
    z.strictObject({
      id: normalizedUuid,
      runId: normalizedUuid,
      capability: identifier(),
      resourceType: identifier(),
      resourceId: line(512),
      payloadDigest: line(512),
      sideEffects: line(4096),
      state: z.enum(APPROVAL_STATES),
      evidence: z.optional(blankAsAbsent(line(16_384))),
      expiresAt: instant,
      requestedAt: instant,
      disposedAt: z.optional(emptyAsAbsent(instant)),
    }),
  ),
) as unknown as Schema<GovernanceApproval>;

export const incidentSchema = z.lazy(() =>
  z.strictObject({
    frozen: z.boolean(),
    // The only control characters that no evidence has.
    // oxlint-disable-next-line no-control-regex
    evidence: boundedString(16_384).check(z.regex(/^[^\0\x7f]*$/)),
    version: count,
    changedAt: instant,
  }),
) as unknown as Schema<GovernanceIncident>;

export const evidenceSchema = z.lazy(() => z.object({ evidence: line(MAX_EVIDENCE_LENGTH) }));
export const decisionSchema = z.lazy(() =>
  z.object({
    evidence: line(MAX_EVIDENCE_LENGTH),
    approvalIds: z.optional(list(normalizedUuid, MAX_LISTED_DECISIONS, 1)),
  }),
);
