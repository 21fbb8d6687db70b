import * as z from "zod/mini";
import { governanceOperations, type DesensitizationPreference } from "../../desensitization/governance.ts";
import {
  ruleActions,
  type DesensitizationRulePage,
  type DesensitizationRuleQuery,
  type DesensitizationRuleResult,
} from "../../desensitization/rules.ts";
import type {
  DesensitizationRuleLease,
  DesensitizationRuleVersions,
  DesensitizationSyncEnvelope,
} from "../../desensitization/synchronization.ts";
import { body, operation, query } from "../operation.ts";

/** Two thousand rows of an import at their longest. */
const MAX_RULE_IMPORT_BYTES = 32 * 1024 * 1024;
const version = z.int().check(z.nonnegative());
const publishedVersions = { platformVersion: version, tenantVersion: version };

/** Everybody's files are redacted, so that viewers read and synchronize too; handlers check who may change. */
export const desensitizationOperations = {
  /** Also reads; the result depends on the request's `operation`. */
  manageFileDesensitizationGovernanceV1: operation(
    "POST /v1/workspaces/{workspaceId}/desensitization/governance",
    "workspaceId",
    body(z.lazy(() => z.looseObject({ operation: z.enum(governanceOperations) }))),
  )
    .role("VIEWER")
    .returns<unknown>(),
  getDesensitizationPreferenceV1: operation(
    "GET /v1/workspaces/{workspaceId}/desensitization/preference",
    "workspaceId",
  ).returns<DesensitizationPreference>(),
  updateDesensitizationPreferenceV1: operation(
    "PUT /v1/workspaces/{workspaceId}/desensitization/preference",
    "workspaceId",
    body<object>(),
  )
    .role("VIEWER")
    .returns<unknown>(),
  listDesensitizationRulesV1: operation(
    "GET /v1/workspaces/{workspaceId}/desensitization/rules",
    "workspaceId",
    query<DesensitizationRuleQuery>(),
  ).returns<DesensitizationRulePage>(),
  mutateDesensitizationRulesV1: operation(
    "POST /v1/workspaces/{workspaceId}/desensitization/rules",
    "workspaceId",
    query<{ readonly scope: string }>(),
    body(z.lazy(() => z.looseObject({ action: z.enum(ruleActions) }))),
  )
    .role("VIEWER")
    .maxBody(MAX_RULE_IMPORT_BYTES)
    .returns<DesensitizationRuleResult>(),
  getDesensitizationRuleVersionsV1: operation(
    "GET /v1/workspaces/{workspaceId}/desensitization/sync",
    "workspaceId",
  ).returns<DesensitizationRuleVersions>(),
  synchronizeDesensitizationRulesV1: operation(
    "POST /v1/workspaces/{workspaceId}/desensitization/sync",
    "workspaceId",
    body(
      z.lazy(() => z.object({ publicKey: z.string(), selection: z.optional(z.object(publishedVersions)) })),
    ),
  )
    .role("VIEWER")
    .returns<DesensitizationSyncEnvelope>(),
  renewDesensitizationRuleLeaseV1: operation(
    "POST /v1/workspaces/{workspaceId}/desensitization/sync/lease",
    "workspaceId",
    body(z.lazy(() => z.object(publishedVersions))),
  )
    .role("VIEWER")
    .returns<DesensitizationRuleLease>(),
};
