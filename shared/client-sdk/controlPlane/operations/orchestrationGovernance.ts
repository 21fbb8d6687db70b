import * as z from "zod/mini";
import {
  policyWrite,
  USAGE_SCOPES,
  type CleanupResult,
  type OrchestrationUsageAccess,
  type OrchestrationWorkspacePolicy,
  type PolicyAuditPage,
  type PolicyAuditRequest,
} from "../../orchestrations/governance/policy.ts";
import {
  TRIGGER_MISFIRE_POLICIES,
  TRIGGER_TYPES,
  type CreatedOrchestrationTrigger,
  type IssuedWebhookSecret,
  type OrchestrationTrigger,
  type OrchestrationTriggerPage,
  type OrchestrationTriggerPageRequest,
  type TriggerDeliveryPage,
  type TriggerDeliveryPageRequest,
} from "../../orchestrations/governance/triggers.ts";
import {
  KEPT_SECRET,
  VARIABLE_KINDS,
  VARIABLE_NAME,
  type DatabaseSchema,
  type OrchestrationVariablePage,
  type OrchestrationVariablePageRequest,
} from "../../orchestrations/governance/variables.ts";
import { boundedJsonRecord } from "../../validation/boundedJson.ts";
import { boundedString, count, integer, list, parsedBy, uniqueBy, uuid } from "../../validation/schemas.ts";
import { body, entityTag, operation, query } from "../operation.ts";

const WORKSPACE = "/v1/tenants/{tenantId}/workspaces/{workspaceId}";
const ORCHESTRATION = `${WORKSPACE}/orchestrations/{orchestrationId}`;
const POLICY = `${WORKSPACE}/orchestration-policy`;
const TRIGGERS = `${WORKSPACE}/orchestration-triggers`;
const TRIGGER = `${TRIGGERS}/{triggerId}`;
const VARIABLES = `${WORKSPACE}/orchestration-variables`;
const workspace = ["tenantId", "workspaceId"] as const;
const orchestration = [...workspace, "orchestrationId"] as const;
const trigger = [...workspace, "triggerId"] as const;

const triggerFields = () => ({
  enabled: z.boolean(),
  configuration: parsedBy((value) => boundedJsonRecord(value, "REQUEST_INVALID")),
  timezone: boundedString(100, 1),
  misfirePolicy: z.enum(TRIGGER_MISFIRE_POLICIES),
  maxCatchUp: integer(1, 100),
});

const variable = z.lazy(() =>
  z.strictObject({
    id: z.optional(uuid),
    version: z.optional(count),
    name: z.string().check(z.regex(VARIABLE_NAME)),
    kind: z.enum(VARIABLE_KINDS),
    /** Empty or masked, an existing variable keeps its value. */
    storedValue: boundedString(100_000),
    description: boundedString(10_000),
    bindingName: z.optional(boundedString(128, 1)),
  }),
);

export const orchestrationGovernanceOperations = {
  loadOrchestrationWorkspacePolicy: operation(
    `GET ${POLICY}`,
    ...workspace,
  ).returns<OrchestrationWorkspacePolicy>(),
  updateOrchestrationWorkspacePolicy: operation(`PUT ${POLICY}`, ...workspace, body(policyWrite))
    .role("ADMIN")
    .returns<OrchestrationWorkspacePolicy>(),
  loadOrchestrationWorkspacePolicyAuditPage: operation(
    `GET ${POLICY}/changes`,
    ...workspace,
    query<PolicyAuditRequest>(),
  )
    .role("ADMIN")
    .returns<PolicyAuditPage>(),
  cleanupExpiredOrchestrationData: operation(`POST ${WORKSPACE}/orchestration-data:clean-up`, ...workspace)
    .role("ADMIN")
    .returns<CleanupResult>(),
  loadOrchestrationUsageAccess: operation(
    `GET ${ORCHESTRATION}/usage-access`,
    ...orchestration,
  ).returns<OrchestrationUsageAccess>(),
  /** For its creator and administrators. */
  updateOrchestrationUsageAccess: operation(
    `PUT ${ORCHESTRATION}/usage-access`,
    ...orchestration,
    body(
      z.lazy(() =>
        z.strictObject({
          scope: z.enum(USAGE_SCOPES),
          memberIds: list(uuid, 500).check(uniqueBy()),
          expectedVersion: count,
        }),
      ),
    ),
  ).returns<OrchestrationUsageAccess>(),

  loadOrchestrationTriggers: operation(
    `GET ${TRIGGERS}`,
    ...workspace,
    query<OrchestrationTriggerPageRequest>(),
  ).returns<OrchestrationTriggerPage>(),
  createOrchestrationTrigger: operation(
    `POST ${TRIGGERS}`,
    ...workspace,
    body(
      z.lazy(() => z.strictObject({ definitionId: uuid, type: z.enum(TRIGGER_TYPES), ...triggerFields() })),
    ),
  ).returns<CreatedOrchestrationTrigger>(),
  updateOrchestrationTrigger: operation(
    `PUT ${TRIGGER}`,
    ...trigger,
    entityTag,
    body(z.lazy(() => z.strictObject({ definitionId: z.optional(uuid), ...triggerFields() }))),
  ).returns<OrchestrationTrigger>(),
  deleteOrchestrationTrigger: operation(`DELETE ${TRIGGER}`, ...trigger, entityTag),
  bindOrchestrationTriggerRunAs: operation(
    `POST ${TRIGGER}:run-as`,
    ...trigger,
    entityTag,
    body(
      z.lazy(() =>
        z.strictObject({
          snapshotId: z.union([uuid, z.literal("")]),
          grantId: uuid,
          grantVersion: integer(1),
        }),
      ),
    ),
  ).returns<OrchestrationTrigger>(),
  rotateOrchestrationWebhookSecret: operation(
    `POST ${TRIGGER}:rotate-secret`,
    ...trigger,
    entityTag,
  ).returns<IssuedWebhookSecret>(),
  loadOrchestrationTriggerDeliveryNumberedPage: operation(
    `GET ${TRIGGER}/deliveries`,
    ...trigger,
    query<TriggerDeliveryPageRequest>(),
  ).returns<TriggerDeliveryPage>(),
  replayOrchestrationTriggerDelivery: operation(
    `POST ${TRIGGER}/deliveries/{deliveryId}:replay`,
    ...trigger,
    "deliveryId",
    entityTag,
    body(z.lazy(() => z.strictObject({ requestId: boundedString(200, 1), reason: boundedString(2000, 1) }))),
  ),

  loadOrchestrationVariablePage: operation(
    `GET ${VARIABLES}`,
    ...workspace,
    query<OrchestrationVariablePageRequest>(),
  ).returns<OrchestrationVariablePage>(),
  saveOrchestrationVariable: operation(
    `POST ${ORCHESTRATION}/variables`,
    ...orchestration,
    body(variable),
  ).role("ADMIN"),
  deleteOrchestrationVariable: operation(
    `POST ${ORCHESTRATION}/variables:delete`,
    ...orchestration,
    body(
      z.lazy(() =>
        z.strictObject({ id: uuid, version: count, bindingName: z.optional(boundedString(128, 1)) }),
      ),
    ),
  ).role("ADMIN"),
  /** Connects for real. The URI "***" stands for that of the variable. */
  testOrchestrationDatabaseConnection: operation(
    `POST ${WORKSPACE}/orchestration-databases:test`,
    ...workspace,
    body(
      z.lazy(() =>
        z
          .strictObject({
            connectionUri: boundedString(10_000, 1).check(z.refine((uri) => uri.trim() !== "")),
            variableId: z.optional(uuid),
          })
          .check(z.refine((test) => test.connectionUri !== KEPT_SECRET || test.variableId !== undefined)),
      ),
    ),
  )
    .role("ADMIN")
    .returns<void>(),
  loadOrchestrationDatabaseSchema: operation(
    `GET ${VARIABLES}/{variableId}/schema`,
    ...workspace,
    "variableId",
  )
    .role("ADMIN")
    .returns<DatabaseSchema>(),
};
