/*
 * Ties a call to its batch and its policy, and checks both again before files leave. At the start,
 * findBatch finds the batch and requirePolicy returns the policy to use, the frozen one where the
 * batch has it. Later, assertPolicy resolves the policy anew and throws if it differs from the one
 * the call ran under.
 */
import { isDeepStrictEqual } from "node:util";
import type { DesensitizationResolvedContext } from "@corvane/client-sdk/desensitization/governance.ts";
import {
  desensitizationEnginePolicy,
  type DesensitizationEnginePolicy,
} from "@corvane/client-sdk/desensitization/policy.ts";
import type { DesensitizationRuleSnapshot } from "@corvane/client-sdk/desensitization/synchronization.ts";
import type { RedactionCore } from "../core.ts";
import { sameScope, type DesensitizationScope } from "../scope.ts";
import type { PreparationCall } from "./call.ts";
import type { FileBatch, FileBatches } from "./fileBatches.ts";

export function findBatch(
  batches: FileBatches,
  scope: DesensitizationScope,
  id: string | undefined,
  boundContextId: string | undefined,
): FileBatch | undefined {
  // No id means a call outside a batch. An id that finds nothing is an error, so a lost batch
  // doesn't turn into a separate call.
  if (id === undefined) return undefined;
  const batch = batches.find(id);
  const isSame =
    batch &&
    sameScope(batch.scope, scope) &&
    batch.scope.locale === scope.locale &&
    (boundContextId === undefined || boundContextId === batch.contextId);
  if (!isSame) throw new Error("DESENSITIZATION_SCOPE_CHANGED");
  return batch;
}

export function requirePolicy(
  { preference, personalRules, tenantEpoch }: DesensitizationResolvedContext,
  batch: FileBatch | undefined,
  enabled: boolean | undefined,
): DesensitizationEnginePolicy {
  const policy = desensitizationEnginePolicy(preference);
  // A switched-off policy is accepted only outside a batch and without an explicit wish for
  // redaction.
  const isOff = !policy.enabled && (enabled === true || batch !== undefined);
  if (isOff || (batch && tenantEpoch !== batch.tenantEpoch))
    throw new Error("DESENSITIZATION_TENANT_DISABLED");
  // Missing until the first file has settled it; until then the policy just resolved applies.
  const frozen = batch?.frozen;
  if (frozen && (!isDeepStrictEqual(policy, frozen.policy) || personalRules !== batch.personalRules)) {
    throw new Error("DESENSITIZATION_RULES_CHANGED");
  }
  return frozen?.policy ?? policy;
}

/** Whatever was settled at the start must still hold when the files are let go. */
export async function assertPolicy(
  { policies, rules, scopes, jobs }: RedactionCore,
  call: PreparationCall,
  snapshot: DesensitizationRuleSnapshot,
): Promise<void> {
  const { scope, job, contextId, resolved, policy } = call;
  const { signal } = job.abort;
  const { preference, tenantEpoch, personalRules } = await policies.resolve(scope, contextId, signal);
  if (!preference.enabled || tenantEpoch !== resolved.tenantEpoch) {
    throw new Error("DESENSITIZATION_TENANT_DISABLED");
  }
  const isSame = isDeepStrictEqual(desensitizationEnginePolicy(preference), policy);
  if (!isSame || personalRules !== resolved.personalRules) throw new Error("DESENSITIZATION_RULES_CHANGED");
  await rules.assertCurrent(scope, snapshot, signal);
  await scopes.verify(scope);
  // Comes last, since the job may have been cancelled during the awaits above.
  jobs.assertActive(job);
}
