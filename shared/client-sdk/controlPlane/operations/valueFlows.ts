/*
 * Declares the calls for value flows in three groups: the definitions, what has been published
 * from them, and the instances launched from a published flow. Creating, updating and publishing a
 * definition take the ADMIN role, while launching an instance, advancing it and completing one of
 * its operations take VIEWER. The calls that change something existing also list entityTag. Bodies
 * for launching, advancing and completing use strictObject, so an unknown key fails the parse
 * instead of being dropped. Results are typed unknown where they are declared at all, so callers
 * have to narrow them first.
 */
import * as z from "zod/mini";
import { safeJsonRecord, stringMap } from "../../valueFlows/jsonRecord.ts";
import { definitionInputSchema, valueFlowBasicsSchema, valueFlowNote } from "../../valueFlows/records.ts";
import { parsedBy } from "../../validation/schemas.ts";
import { body, entityTag, operation } from "../operation.ts";

/**
 * Routes under this base identify a flow by definitionId, and publishing posts to the definition
 * itself.
 */
const FLOWS = "/v1/tenants/{tenantId}/workspaces/{workspaceId}/value-flows";
/**
 * Keyed by publishedId, not definitionId. Launching posts here, but the instance is afterwards
 * read and advanced under INSTANCES.
 */
const PUBLISHED = "/v1/tenants/{tenantId}/workspaces/{workspaceId}/published-value-flows";
/**
 * The list of the caller's own instances puts "mine" in the segment where other routes have
 * {instanceId}.
 */
const INSTANCES = "/v1/tenants/{tenantId}/workspaces/{workspaceId}/value-flow-instances";
/**
 * Spread first in each call, in the order of the placeholders. Without "as const" it would be a
 * string[] and lose the literal names.
 */
const SCOPE = ["tenantId", "workspaceId"] as const;

/** A body of 500 bindings with long texts. */
const MAX_DEFINITION_BYTES = 8 * 1024 * 1024;

/** Administrators define and publish flows; everybody in the workspace works with them. */
export const valueFlowOperations = {
  listValueFlowsV1: operation(`GET ${FLOWS}`, ...SCOPE).returns<unknown>(),
  listPublishedValueFlowsV1: operation(`GET ${PUBLISHED}`, ...SCOPE).returns<unknown>(),
  listMyValueFlowInstancesV1: operation(`GET ${INSTANCES}/mine`, ...SCOPE).returns<unknown>(),
  createValueFlowV1: operation(`POST ${FLOWS}`, ...SCOPE, body(valueFlowBasicsSchema))
    .creates()
    .role("ADMIN")
    .returns<unknown>(),
  getValueFlowV1: operation(`GET ${FLOWS}/{definitionId}`, ...SCOPE, "definitionId").returns<unknown>(),
  updateValueFlowV1: operation(
    `PUT ${FLOWS}/{definitionId}`,
    ...SCOPE,
    "definitionId",
    entityTag,
    body(definitionInputSchema(500)),
  )
    .role("ADMIN")
    .maxBody(MAX_DEFINITION_BYTES)
    .returns<unknown>(),
  publishValueFlowV1: operation(`POST ${FLOWS}/{definitionId}/publish`, ...SCOPE, "definitionId", entityTag)
    .role("ADMIN")
    .returns<unknown>(),
  launchValueFlowInstanceV1: operation(
    `POST ${PUBLISHED}/{publishedId}/instances`,
    ...SCOPE,
    "publishedId",
    body(
      z.lazy(() =>
        z.strictObject({
          inputs: z.strictObject({ values: parsedBy((value) => safeJsonRecord(value, "REQUEST_INVALID")) }),
        }),
      ),
    ),
  )
    .creates()
    .role("VIEWER")
    .returns<unknown>(),
  getValueFlowInstanceV1: operation(
    `GET ${INSTANCES}/{instanceId}`,
    ...SCOPE,
    "instanceId",
  ).returns<unknown>(),
  advanceValueFlowInstanceV1: operation(
    `POST ${INSTANCES}/{instanceId}/advance`,
    ...SCOPE,
    "instanceId",
    entityTag,
    body(
      z.lazy(() =>
        z.strictObject({
          evidence: z.strictObject({ values: parsedBy((value) => stringMap(value, "REQUEST_INVALID")) }),
        }),
      ),
    ),
  )
    .role("VIEWER")
    .returns<unknown>(),
  completeValueFlowOperationV1: operation(
    `POST ${INSTANCES}/{instanceId}/operations/{operationId}/complete`,
    ...SCOPE,
    "instanceId",
    "operationId",
    entityTag,
    body(z.lazy(() => z.strictObject({ note: valueFlowNote }))),
  ).role("VIEWER"),
  /** What the flow's metrics came to on each day; the newest first. */
  getValueFlowDashboardV1: operation(
    `GET ${PUBLISHED}/{publishedId}/dashboard`,
    ...SCOPE,
    "publishedId",
  ).returns<unknown>(),
};
