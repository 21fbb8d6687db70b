/*
 * Declares what can be done with agents and digital employees, in two tables: one for the workers
 * themselves, one for their permissions, categories, releases, budgets and delegation. Path
 * prefixes and argument tuples are constants that the operations combine, and `operation` derives
 * the workspace and tenant checks from the names in those tuples. Both kinds of worker share the
 * body schemas and the operations that `common` builds from a path. No operation here sets a role,
 * so viewers may read and members may write as far as roles go.
 */
import * as z from "zod/mini";
import type { DirectoryPage, DirectoryQuery, Page, PresenceProjection } from "../../agents/directory.ts";
import type { WorkerDetails } from "../../agents/pageData.ts";
import type { PermissionGrant, PermissionPolicy } from "../../agents/permissions.ts";
import {
  currencyCode,
  delegationLimitsSchema,
  environmentReferences,
  workerVersionSchema,
} from "../../agents/schemas.ts";
import {
  CATEGORY_VISIBILITIES,
  DELEGATION_POLICIES,
  namesSecret,
  runtimeProtocols,
  THINKING_LEVELS,
  WORKER_KINDS,
  WORKER_VISIBILITIES,
  type AgentCategory,
  type AgentRecord,
  type AgentRelease,
  type DelegationCapability,
  type DescribedWorker,
  type DigitalEmployeeArchiveImpact,
} from "../../agents/workers.ts";
import {
  boundedString,
  count,
  filled,
  integer,
  list,
  normalizedUuid,
  trimmed,
  uuid,
} from "../../validation/schemas.ts";
import { body, entityTag, operation, query } from "../operation.ts";

/**
 * Its two placeholders are filled by `workspace`, so each path that starts with it needs that
 * tuple, or one that spreads it, in the argument list.
 */
export const WORKSPACE = "/v1/tenants/{tenantId}/workspaces/{workspaceId}";
/**
 * `as const` keeps the literal type. As a plain string the path would no longer match `Route`, and
 * `SentValues` couldn't tell placeholders from query parameters.
 */
export const AGENT = `${WORKSPACE}/agents/{workerId}` as const;
/**
 * Has the same `{workerId}` placeholder as `AGENT`, so `worker` and `common` fit both.
 */
export const EMPLOYEE = `${WORKSPACE}/digital-employees/{workerId}` as const;
/** Either kind. */
export const WORKER = `${WORKSPACE}/workers/{workerId}` as const;
/**
 * "workspaceId" makes an operation workspace-scoped and "tenantId" turns on the tenant check, both
 * by name. The order is the call order: swapping the two would still compile at each caller, as
 * both are strings, but send the ids in the wrong places.
 */
export const workspace = ["tenantId", "workspaceId"] as const;
/**
 * A call with it starts with three ids, as in `getAgentV1(tenantId, workspaceId, workerId,
 * accessToken)`.
 */
export const worker = [...workspace, "workerId"] as const;

/**
 * Accepts exact matches only and infers `string`, where `z.enum` would infer the union of the
 * values.
 */
const oneOf = (values: readonly string[]) => z.string().check(z.refine((value) => values.includes(value)));

/**
 * Always a whole configuration: even a change that touches one setting must send all the required
 * fields. For `parameters` the check looks at keys only. A single key that `namesSecret`
 * recognises rejects the entire body, while values may be any strings.
 */
const configurationSchema = z.lazy(() =>
  z.object({
    provider: oneOf(runtimeProtocols),
    model: z.optional(trimmed(200)),
    thinkingLevel: z.optional(oneOf(THINKING_LEVELS)),
    runtimeId: z.optional(uuid),
    instructions: boundedString(32_000),
    description: boundedString(2000),
    visibility: z.enum(WORKER_VISIBILITIES),
    concurrencyLimit: integer(1, 64),
    environmentReferences: environmentReferences(false),
    parameters: z.record(boundedString(128, 1).check(z.refine((key) => !namesSecret(key))), z.string()),
    toolServerReferences: list(normalizedUuid, 128),
  }),
);

/**
 * Common to creation and change. No field accepts null, so absence can't say "remove", which is
 * why a change has separate `clear…` flags for the avatar, organization, category and supervisor.
 */
const profileFields = () => ({
  avatarObjectId: z.optional(uuid),
  organizationId: z.optional(normalizedUuid),
  categoryId: z.optional(normalizedUuid),
  roleTitle: z.optional(trimmed(100)),
  responsibilities: z.optional(boundedString(4000)),
  supervisorWorkerId: z.optional(normalizedUuid),
  delegationPolicy: z.optional(z.enum(DELEGATION_POLICIES)),
  directReportWorkerIds: z.optional(list(normalizedUuid, 200)),
});

/**
 * Serves both kinds of worker. Name and configuration are required here, though optional in a
 * change.
 */
const creationSchema = z.lazy(() =>
  z.object({
    ...profileFields(),
    name: trimmed(100),
    workerKind: z.optional(z.enum(WORKER_KINDS)),
    configuration: configurationSchema,
  }),
);

/** What it leaves out stays as it is. */
const changeSchema = z.lazy(() =>
  z.object({
    ...profileFields(),
    name: z.optional(trimmed(100)),
    configuration: z.optional(configurationSchema),
    clearAvatar: z.optional(z.boolean()),
    clearOrganization: z.optional(z.boolean()),
    clearCategory: z.optional(z.boolean()),
    clearSupervisor: z.optional(z.boolean()),
  }),
);

export type WorkerCreation = z.infer<typeof creationSchema>;
export type WorkerChange = z.infer<typeof changeSchema>;

/**
 * How to settle the direct reports of an employee that is being archived. "REASSIGN" without a
 * `supervisorWorkerId` fits neither branch and is rejected; "CLEAR" with one passes, but the id is
 * dropped.
 */
const resolutionSchema = z.lazy(() => {
  // Both branches use this one list, so its limit can't drift apart between them. An empty list
  // passes.
  const reports = list(workerVersionSchema, 1000);
  return z.union([
    z.object({ action: z.literal("CLEAR"), reports }),
    z.object({ action: z.literal("REASSIGN"), reports, supervisorWorkerId: z.string() }),
  ]);
});

/**
 * Shared by archiving and deleting several employees. It takes 1 to 100 entries, so a call with
 * 101 is rejected before the handler runs. There is no `resolution` here, unlike when archiving a
 * single employee.
 */
const employeesBody = body(z.lazy(() => z.object({ employees: list(workerVersionSchema, 100, 1) })));

/**
 * Only types: without a schema nothing is parsed, and handlers receive each member as an optional
 * string, with arrays joined by commas.
 */
const directoryQuery = query<DirectoryQuery & { readonly presenceProjection?: PresenceProjection }>();
const EMPLOYEES = `${WORKSPACE}/digital-employees` as const;

/** The operations that both kinds have. */
const common = (path: typeof AGENT | typeof EMPLOYEE) => ({
  get: operation(`GET ${path}`, ...worker).returns<AgentRecord>(),
  update: operation(`PATCH ${path}`, ...worker, entityTag, body(changeSchema)).returns<AgentRecord>(),
  restore: operation(`POST ${path}:restore`, ...worker, entityTag).returns<AgentRecord>(),
  /** All of them for those who may edit it, else the caller's own. */
  cancel: operation(`POST ${path}/executions:cancel`, ...worker).returns<{ readonly requested: number }>(),
});

/**
 * `common` gives both kinds the same short keys. The table below therefore names each operation
 * one by one; spreading both objects into it would let the employee's `get` replace the agent's.
 */
const [agent, employee] = [common(AGENT), common(EMPLOYEE)];

/**
 * "includeArchived" and "name" appear in no path, so they become query parameters:
 * `checkDigitalEmployeeNameV1(tenantId, workspaceId, "Scribe", accessToken)` asks for
 * `/digital-employee-names?name=Scribe`. Creating a worker, also from a template, is marked
 * `creates()`, so a repeated request after a lost response makes no second one. The report
 * operations send a tag although they only read, which ties the answer to the root version that
 * the caller saw.
 */
export const workerOperations = {
  /** All that the caller may see, by name. */
  listAgentsV1: operation(`GET ${WORKSPACE}/agents`, ...workspace, "includeArchived").returns<
    readonly AgentRecord[]
  >(),
  queryAgentDirectoryV1: operation(`GET ${WORKSPACE}/agent-directory`, ...workspace, directoryQuery).returns<
    DirectoryPage<AgentRecord>
  >(),
  createAgentV1: operation(`POST ${WORKSPACE}/agents`, ...workspace, body(creationSchema))
    .creates()
    .returns<AgentRecord>(),
  /** A copy under a free name, without the source's skills. */
  createAgentFromTemplateV1: operation(
    `POST ${WORKSPACE}/agents:from-template`,
    ...workspace,
    body(z.lazy(() => z.object({ sourceAgentId: uuid, sourceVersion: count }))),
  )
    .creates()
    .returns<AgentRecord>(),
  getAgentV1: agent.get,
  updateAgentV1: agent.update,
  archiveAgentV1: operation(`POST ${AGENT}:archive`, ...worker, entityTag).returns<AgentRecord>(),
  restoreAgentV1: agent.restore,
  cancelAgentExecutionsV1: agent.cancel,

  listDigitalEmployeesV1: operation(`GET ${EMPLOYEES}`, ...workspace, directoryQuery).returns<
    Page<{ readonly employee: AgentRecord }>
  >(),
  queryDigitalEmployeeDirectoryV1: operation(
    `GET ${WORKSPACE}/digital-employee-directory`,
    ...workspace,
    directoryQuery,
  ).returns<DirectoryPage<AgentRecord>>(),
  checkDigitalEmployeeNameV1: operation(
    `GET ${WORKSPACE}/digital-employee-names`,
    ...workspace,
    "name",
  ).returns<{
    readonly available: boolean;
  }>(),
  createDigitalEmployeeV1: operation(`POST ${EMPLOYEES}`, ...workspace, body(creationSchema))
    .creates()
    .returns<AgentRecord>(),
  getDigitalEmployeeV1: employee.get,
  updateDigitalEmployeeV1: employee.update,
  getDigitalEmployeeArchiveImpactV1: operation(
    `GET ${EMPLOYEE}/archive-impact`,
    ...worker,
  ).returns<DigitalEmployeeArchiveImpact>(),
  archiveDigitalEmployeeV1: operation(
    `POST ${EMPLOYEE}:archive`,
    ...worker,
    entityTag,
    body(z.lazy(() => z.object({ resolution: z.optional(resolutionSchema) }))),
  ).returns<AgentRecord>(),
  restoreDigitalEmployeeV1: employee.restore,
  cancelDigitalEmployeeExecutionsV1: employee.cancel,
  /** All or none. */
  archiveDigitalEmployeesV1: operation(`POST ${EMPLOYEES}:archive`, ...workspace, employeesBody),
  deleteDigitalEmployeesV1: operation(`POST ${EMPLOYEES}:delete`, ...workspace, employeesBody),

  getWorkerV1: operation(`GET ${WORKER}`, ...worker).returns<AgentRecord>(),
  listWorkerSummariesV1: operation(`GET ${WORKSPACE}/workers`, ...workspace).returns<
    readonly DescribedWorker[]
  >(),
  getWorkerDetailsV1: operation(`GET ${WORKER}/details`, ...worker).returns<
    Pick<WorkerDetails, "selectedHistory" | "selectedRuns" | "selectedStatistics" | "selectedEvaluations"> & {
      readonly team: readonly AgentRecord[];
    }
  >(),
  /** A worker anywhere below the root, or the root itself. The tag is the root's. */
  getWorkbenchDigitalEmployeeReportV1: operation(
    `GET ${EMPLOYEE}/workbench-reports/{reportId}`,
    ...worker,
    "reportId",
    entityTag,
  ).returns<AgentRecord>(),
  listWorkbenchDigitalEmployeeReportsV1: operation(
    `GET ${EMPLOYEE}/workbench-reports/{reportId}/reports`,
    ...worker,
    "reportId",
    entityTag,
  ).returns<readonly AgentRecord[]>(),
};

/**
 * One path for several kinds of resource. "kind" comes before "resourceId" in the calls, and
 * swapping them compiles, as both are strings.
 */
const PERMISSIONS = `${WORKSPACE}/ruduzoror-permissions/{kind}/{resourceId}` as const;
const CATEGORY = `${WORKSPACE}/agent-categories/{categoryId}` as const;
/**
 * Includes the tag, so a category operation adds at most a body: `updateAgentCategoryV1(tenantId,
 * workspaceId, categoryId, '"3"', change, accessToken)`. Creation uses `workspace` instead, having
 * neither an id nor a version yet.
 */
const category = [...workspace, "categoryId", entityTag] as const;

/**
 * Serves creation and the PUT that updates, so an update has to repeat everything but `parentId`.
 * Both viewer lists are required whatever the visibility is, but may be empty.
 */
const categorySchema = z.lazy(() =>
  z.object({
    name: trimmed(60),
    parentId: z.optional(normalizedUuid),
    visibility: z.enum(CATEGORY_VISIBILITIES),
    memberViewerIds: list(normalizedUuid, 512),
    workerViewerIds: list(normalizedUuid, 512),
  }),
);

/**
 * Publishing and restoring a release take no `entityTag`; the version that the caller expects is
 * `expectedWorkerVersion` in the body. Restoring needs a change summary too.
 */
const releaseBody = body(
  z.lazy(() => z.object({ changeSummary: filled(1000), expectedWorkerVersion: count })),
);

/**
 * All four fields are required, so a budget is replaced as a whole, and one currency applies to
 * both costs. The latency may be from 1,000 ms, one second, to 86,400,000 ms, which is 24 hours.
 */
const budgetSchema = z.lazy(() =>
  z.object({
    monthlyCostBudget: count,
    perRunCostBudget: count,
    currency: currencyCode,
    latencyBudgetMillis: integer(1000, 86_400_000),
  }),
);

/**
 * The permission grants have a type but no schema, so the handler receives `unknown` and must
 * check them itself. Only creating a category is marked `creates()`. Governance takes no tag: its
 * body states the wanted end state, so a repeated call asks for the same thing, and of two
 * competing calls neither is refused as a version conflict by this declaration.
 */
export const workerManagementOperations = {
  getRuduzororResourcePermissionsV1: operation(
    `GET ${PERMISSIONS}`,
    ...workspace,
    "kind",
    "resourceId",
  ).returns<PermissionPolicy>(),
  replaceRuduzororResourcePermissionsV1: operation(
    `PUT ${PERMISSIONS}`,
    ...workspace,
    "kind",
    "resourceId",
    entityTag,
    body<{ readonly grants: readonly PermissionGrant[] }>(),
  ).returns<PermissionPolicy>(),

  listAgentCategoriesV1: operation(`GET ${WORKSPACE}/agent-categories`, ...workspace).returns<
    readonly AgentCategory[]
  >(),
  createAgentCategoryV1: operation(`POST ${WORKSPACE}/agent-categories`, ...workspace, body(categorySchema))
    .creates()
    .returns<AgentCategory>(),
  updateAgentCategoryV1: operation(
    `PUT ${CATEGORY}`,
    ...category,
    body(categorySchema),
  ).returns<AgentCategory>(),
  archiveAgentCategoryV1: operation(`POST ${CATEGORY}:archive`, ...category).returns<AgentCategory>(),
  restoreAgentCategoryV1: operation(`POST ${CATEGORY}:restore`, ...category).returns<AgentCategory>(),

  publishAgentReleaseV1: operation(`POST ${WORKER}/releases`, ...worker, releaseBody).returns<AgentRelease>(),
  restoreAgentReleaseV1: operation(
    `POST ${WORKER}/releases/{releaseId}:restore`,
    ...worker,
    "releaseId",
    releaseBody,
  ).returns<AgentRelease>(),
  updateAgentBudgetV1: operation(
    `PUT ${WORKER}/budget`,
    ...worker,
    entityTag,
    body(budgetSchema),
  ).returns<AgentRecord>(),

  getDelegationCapabilityV1: operation(
    `GET ${EMPLOYEE}/delegation-capability`,
    ...worker,
  ).returns<DelegationCapability>(),
  /** The first configuration has an empty tag. */
  configureDelegationCapabilityV1: operation(
    `PUT ${EMPLOYEE}/delegation-capability`,
    ...worker,
    entityTag,
    body(delegationLimitsSchema),
  ).returns<DelegationCapability>(),

  setOstrelAgentGovernanceV1: operation(
    `PUT ${WORKER}/ostrel-governance`,
    ...worker,
    body(z.lazy(() => z.object({ register: z.boolean() }))),
  ).returns<{ readonly registered: boolean }>(),
};
