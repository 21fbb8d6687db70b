/*
 * Describes the HTTP operations for runtimes and runtime fleets as a table of method, path,
 * parameter names, body schema and result type. Shared path prefixes and name tuples are spread
 * into each entry, so the two have to change together. Changes to a runtime carry an entity tag,
 * while its deletion carries a mode and a confirmation. Creating a fleet or adding a node asks for
 * the ADMIN role.
 */
import * as z from "zod/mini";
import { runtimeProtocols } from "../../agents/workers.ts";
import {
  MAX_CLOUD_SLOTS,
  MAX_RUNTIME_REMARK_LENGTH,
  RUNTIME_VISIBILITIES,
  runtimeDeletionModes,
  TARGET_VERSION_PATTERN,
  type RuntimeCapabilities,
  type RuntimeDeletionPlan,
  type RuntimeFleet,
  type RuntimeFleetNode,
  type RuntimeView,
} from "../../runtimes/records.ts";
import { boundedString, integer, line } from "../../validation/schemas.ts";
import { body, entityTag, operation } from "../operation.ts";
import type { RunnerDevice } from "./runnerDevices.ts";

const WORKSPACE = "/v1/tenants/{tenantId}/workspaces/{workspaceId}";
/**
 * With a substitution in it, the template would widen to string; as const keeps the placeholders
 * in the type.
 */
const RUNTIME = `${WORKSPACE}/runtimes/{runtimeId}` as const;
const FLEETS = `${WORKSPACE}/runtime-fleets` as const;
/**
 * As a readonly tuple it keeps each name as a literal when spread into the arguments; a plain
 * array would be string[].
 */
const workspace = ["tenantId", "workspaceId"] as const;
const runtime = [...workspace, "runtimeId"] as const;

/**
 * Each field may be left out, so a body with remark alone passes, and so does an empty object. A
 * field that is present must still meet its own rule.
 */
const patchSchema = z.lazy(() =>
  z.partial(
    z.object({
      remark: boundedString(MAX_RUNTIME_REMARK_LENGTH),
      protocolFamily: z.enum(runtimeProtocols),
      visibility: z.enum(RUNTIME_VISIBILITIES),
    }),
  ),
);

/**
 * Planning and deleting share the path /deletion: GET plans, POST deletes.
 */
export const runtimeOperations = {
  /** A private runtime exists for its owner and for administrators. */
  listRuntimesV1: operation(`GET ${WORKSPACE}/runtimes`, ...workspace).returns<readonly RuntimeView[]>(),
  getRuntimeCapabilitiesV1: operation(
    `GET ${WORKSPACE}/runtime-capabilities`,
    ...workspace,
  ).returns<RuntimeCapabilities>(),
  getRuntimeV1: operation(`GET ${RUNTIME}`, ...runtime).returns<RuntimeView>(),
  getRunnerDeviceV1: operation(`GET ${RUNTIME}/device`, ...runtime).returns<RunnerDevice>(),
  getRuntimeUsageV1: operation(
    `GET ${RUNTIME}/usage`,
    ...runtime,
    "from",
    "to",
    "timeZone",
  ).returns<object>(),
  updateRuntimeV1: operation(
    `PATCH ${RUNTIME}`,
    ...runtime,
    entityTag,
    body(patchSchema),
  ).returns<RuntimeView>(),
  requestRuntimeUpdateV1: operation(
    `POST ${RUNTIME}/update-request`,
    ...runtime,
    entityTag,
    body(
      z.lazy(() => z.object({ targetVersion: boundedString(120).check(z.regex(TARGET_VERSION_PATTERN)) })),
    ),
  ).returns<RuntimeView>(),
  /** The confirmation holds for as long as the same agents and executions refer to the runtime. */
  planRuntimeDeletionV1: operation(`GET ${RUNTIME}/deletion`, ...runtime).returns<RuntimeDeletionPlan>(),
  deleteRuntimeV1: operation(
    `POST ${RUNTIME}/deletion`,
    ...runtime,
    body(z.lazy(() => z.object({ mode: z.enum(runtimeDeletionModes), confirmation: line(128) }))),
  ),
  listRuntimeFleetsV1: operation(`GET ${FLEETS}`, ...workspace).returns<readonly RuntimeFleet[]>(),
  createRuntimeFleetV1: operation(
    `POST ${FLEETS}`,
    ...workspace,
    body(z.lazy(() => z.object({ name: line(120), provider: line(80), region: line(120) }))),
  )
    .creates()
    .role("ADMIN")
    .returns<RuntimeFleet>(),
  addRuntimeFleetNodeV1: operation(
    `POST ${FLEETS}/{fleetId}/nodes`,
    ...workspace,
    "fleetId",
    body(
      z.lazy(() =>
        z.object({ name: line(120), providerNodeReference: line(240), slots: integer(1, MAX_CLOUD_SLOTS) }),
      ),
    ),
  )
    .creates()
    .role("ADMIN")
    .returns<RuntimeFleetNode>(),
};
