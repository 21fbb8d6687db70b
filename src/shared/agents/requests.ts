/*
 * Declares the requests about agents: the arguments of each in call order, the check each argument
 * must pass and the type of the result. Field descriptions and tuples used by several requests are
 * built once and spread into them, so a change to one reaches every request that uses it. Where
 * the page's form differs from what is sent, sentAs converts the value first and the matching
 * reader then takes it apart. The groups are merged into one contract at the end, together with
 * the memory and knowledge requests.
 */
import type {
  AgentRunPage,
  AgentRunStart,
  EmployeeSchedule,
  ModelHealth,
  WorkerTokenUsage,
} from "@corvane/client-sdk/agents/activity.ts";
import { parseDirectoryQuery, type DirectoryPage, type Page } from "@corvane/client-sdk/agents/directory.ts";
import type { AgentMutation } from "@corvane/client-sdk/agents/inputs.ts";
import {
  LIBRARY_SOURCES,
  type OwnedSkill,
  type OwnedSkillDetail,
  type SelectableSkill,
  type SkillSelectionQuery,
} from "@corvane/client-sdk/agents/ownedSkills.ts";
import {
  AGENT_SURFACES,
  type AgentEditorOptions,
  type AgentsData,
  type AgentStatusResult,
  type AgentTestSnapshot,
  type LifecycleResult,
  type ModelDiscoveryResult,
  type OrganizationTopology,
} from "@corvane/client-sdk/agents/pageData.ts";
import {
  parseRuduzororPermissionGrants,
  type PermissionPolicy,
} from "@corvane/client-sdk/agents/permissions.ts";
import {
  LIFECYCLE_OPERATIONS,
  WORKER_KINDS,
  type DelegationCapability,
  type DigitalEmployeeArchiveImpact,
} from "@corvane/client-sdk/agents/workers.ts";
import type { ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import { isBoolean, isOneOf, isUuid } from "@corvane/client-sdk/validation/values.ts";
import {
  argument,
  byDefault,
  first,
  flag,
  integer,
  namedRequest,
  oneOf,
  orNone,
  orNull,
  parsed,
  request,
  requestGroup,
  sentAs,
  spread,
  text,
} from "../ipc/contract.ts";
import { readString, refusePayload } from "../ipc/payload.ts";
import { knowledgeRequests, memoryRequests } from "./knowledgeRequests.ts";
import {
  omittable,
  orEmpty,
  readAgentBudgetMutation,
  readAgentCategoryInput,
  readAgentMutation,
  readAgentResourceKind,
  readAgentSkillFiles,
  readAgentVersions,
  readDelegationCapabilityMutation,
  readDigitalEmployeeArchiveResolution,
  readDigitalEmployeeDirectoryQuery,
  readMcpServerInput,
  readRuduzororKind,
} from "./payloadFields.ts";
import { agentCategoryPayload, agentMutationPayload } from "./payloads.ts";

const workspace = text("workspaceId");
/**
 * Travels as expectedVersion, whatever place it has among a request's arguments.
 */
const version = integer("expectedVersion");
/**
 * The const assertion keeps this a tuple, so that spreading it into request gives each position
 * its own type instead of a union of both.
 */
const agent = [workspace, text("agentId")] as const;
const employee = [workspace, text("employeeId")] as const;
const resource = [workspace, argument("kind", readRuduzororKind), text("resourceId")] as const;
const page = [integer("page"), integer("pageSize")] as const;
/**
 * The later `take` replaces the one from orNull. A kind left out is sent as null and then read as
 * "AGENT", so archive("id", 1) reaches the service with "AGENT" as its kind.
 */
const kind = { ...orNull(oneOf("resourceKind", WORKER_KINDS)), take: readAgentResourceKind };
/**
 * Sent under `agents`, as a list of ids with the version of each.
 */
const versions = argument("agents", readAgentVersions);

/**
 * Conversion comes first and fills in the missing keys, dropping unknown ones; readAgentMutation
 * then turns "" and null back into undefined. The double cast is needed because the converted
 * record holds those placeholders, which AgentMutation does not describe.
 */
const mutation = sentAs(
  (input: AgentMutation) => agentMutationPayload(input) as unknown as AgentMutation,
  parsed("mutation", readAgentMutation),
);

/**
 * Checked by hand rather than with oneOf so that an unknown surface gets its own error code.
 */
const surface = argument("surface", (payload, key) => {
  const value = readString(payload, key);
  if (!isOneOf(value, AGENT_SURFACES)) throw new Error("DESKTOP_AGENT_SURFACE_INVALID");
  return value;
});

/**
 * Uses || and not ??, so that an empty id counts as no employee, just like null. Otherwise ""
 * would reach the UUID check and be refused; any other text that is not a UUID still is.
 */
const editedEmployee = sentAs(
  (id: string | null | undefined) => id || undefined,
  omittable(parsed("employeeId", (id) => (isUuid(id) ? id : refusePayload()))),
);

/**
 * A plain flag would not give this error code: passing "yes" has to end in
 * OSTREL_AGENT_UNAVAILABLE.
 */
const register = parsed("register", (value) => {
  if (!isBoolean(value)) throw new Error("OSTREL_AGENT_UNAVAILABLE");
  return value;
});

/**
 * Calling `load` with the workspace alone gives the service undefined for the selected agent and
 * false for the three switches. In loadEditorOptions both arguments are marked `first`, and the
 * surface is declared ahead of the employee, so its error wins when both are wrong.
 */
const directoryRequests = {
  load: request(
    workspace,
    first(orEmpty(text("selectedAgentId"))),
    byDefault(false, flag("includeArchived")),
    byDefault(false, orNone(flag("selectionOnly"))),
    byDefault(false, orNone(flag("executionRefresh"))),
  ).returns<AgentsData>(),
  loadOrganizationTopology: request(workspace).returns<OrganizationTopology>(),
  loadDirectoryPage: request(workspace, parsed("query", parseDirectoryQuery)).returns<DirectoryPage>(),
  loadDigitalEmployeePage: request(
    workspace,
    parsed("query", readDigitalEmployeeDirectoryQuery),
  ).returns<DirectoryPage>(),
  loadEditorOptions: request(workspace, first(surface), first(editedEmployee)).returns<AgentEditorOptions>(),
  loadDigitalEmployeeSchedulePage: request(...employee, spread(...page)).returns<Page<EmployeeSchedule>>(),
  digitalEmployeeModelHealth: request(...employee, first(flag("check"))).returns<ModelHealth>(),
  /** The range is two timestamps, the second excluded. */
  digitalEmployeeTokenUsage: request(
    ...employee,
    spread(text("from"), text("to")),
  ).returns<WorkerTokenUsage>(),
  loadRunPage: request(
    workspace,
    text("workerId"),
    first(spread(...page, oneOf("filter", ["all", "fail"]))),
  ).returns<AgentRunPage>(),
  refreshStatuses: request(workspace).returns<AgentStatusResult>(),
  checkDigitalEmployeeName: request(workspace, text("name")).returns<{ readonly available: boolean }>(),
};

/**
 * Edits of an existing agent carry the version the page expects, and the bulk requests carry one
 * for each agent in `versions`. The archive resolution may be null or left out; it is marked
 * `first`, so its error is thrown before those of unmarked arguments, although it stands last in
 * the call.
 */
const workerRequests = {
  loadPermissions: request(...resource).returns<PermissionPolicy>(),
  savePermissions: request(
    ...resource,
    version,
    parsed("grants", parseRuduzororPermissionGrants),
  ).returns<PermissionPolicy>(),
  create: request(workspace, mutation).returns<string>(),
  duplicate: request(...agent).returns<string>(),
  update: request(...agent, version, mutation).returns<{ readonly version: number }>(),
  updateCategoryAssignment: request(...agent, version, first(orNull(text("categoryId"))), kind),
  loadArchiveImpact: request(...employee)
    .as("archive-impact")
    .returns<DigitalEmployeeArchiveImpact>(),
  changeDigitalEmployeeLifecycle: request(
    workspace,
    first(oneOf("operation", LIFECYCLE_OPERATIONS)),
    versions,
  )
    .as("change-employee-lifecycle")
    .returns<LifecycleResult>(),
  archive: request(
    ...agent,
    version,
    kind,
    first(orNull(orNone(parsed("resolution", readDigitalEmployeeArchiveResolution)))),
  ),
  restore: request(...agent, version, kind),
  archiveMany: request(workspace, versions),
  restoreMany: request(workspace, versions),
  ostrelGovernance: request(...agent, first(register)).returns<{ readonly registered: boolean }>(),
  publishRelease: request(...agent, version, text("changeSummary")),
  restoreRelease: request(...agent, text("releaseId"), version, text("changeSummary")),
  updateBudget: request(...agent, version, parsed("mutation", readAgentBudgetMutation)),
};

/**
 * A missing work item is sent as "" and read as undefined, so loadExecutionMessages can be called
 * with an attempt alone. cancelExecutions falls back to "AGENT" when no kind is given.
 */
const runRequests = {
  startTest: request(...agent, version, text("prompt"), text("userText")).returns<AgentRunStart>(),
  loadTest: request(workspace, text("attemptId"), integer("afterSeq")).returns<AgentTestSnapshot>(),
  cancelTest: request(workspace, text("attemptId")),
  cancelExecutions: request(...agent, kind).returns<number>(),
  loadExecutionMessages: request(
    workspace,
    first(orEmpty(text("workItemId"))),
    text("attemptId"),
    integer("afterSeq"),
  ).returns<readonly ExecutionMessage[]>(),
};

/**
 * The version follows the skill id, so `...agent, ...skill` means workspace, agent, skill,
 * version. Reordering the tuple would shift the positional arguments of every request that spreads
 * it.
 */
const skill = [text("skillId"), version] as const;
const files = argument("files", readAgentSkillFiles);
/**
 * Shared by the agent and the employee upload, which therefore accept the same files under the
 * same rules.
 */
const upload = [text("name"), text("description"), files] as const;
/**
 * May be left out or given without a value; a source that is given must be one of LIBRARY_SOURCES.
 */
const source = first(omittable(oneOf("source", LIBRARY_SOURCES)));

/**
 * The two requests made with namedRequest hand the service one object keyed by field name, while
 * the others pass their values by position. Turning one into the other changes what the service
 * receives. In replaceOwnedSkillFiles the name and description may have no value, whereas
 * updateOwnedSkill requires both.
 */
const skillRequests = {
  loadOwnedSkill: request(...agent, text("skillId"), kind).returns<OwnedSkillDetail>(),
  uploadOwnedSkill: request(...agent, ...upload).returns<OwnedSkill>(),
  uploadDigitalEmployeeSkill: request(...employee, ...upload),
  loadPersonalSkillPage: request(
    workspace,
    // The service validates it.
    parsed("query", (query) => query as SkillSelectionQuery),
  ).returns<Page<SelectableSkill>>(),
  addPersonalSkillToDigitalEmployee: request(...employee, ...skill, source).as("add-personal-skill"),
  importAgentLibrarySkill: request(...agent, ...skill, source).as("import-library-skill"),
  linkPersonalSkillToAgent: request(...agent, ...skill).as("link-personal-skill"),
  updateOwnedSkill: request(...agent, ...skill, text("name"), text("description"), kind),
  replaceOwnedSkillFiles: namedRequest(
    ...agent,
    ...skill,
    files,
    orNone(text("name")),
    orNone(text("description")),
    kind,
  ),
  setOwnedSkillEnabled: request(...agent, ...skill, flag("enabled"), kind),
  upsertOwnedSkillFile: namedRequest(
    ...agent,
    ...skill,
    text("path"),
    text("content"),
    text("mediaType"),
    kind,
  ),
  deleteOwnedSkill: request(...agent, ...skill, kind),
};

const category = [workspace, text("categoryId"), version] as const;
/**
 * The conversion copies the known keys and writes a missing parentId as ""; the reader then gives
 * undefined for it. Creating and updating share this field, so they cannot drift apart.
 */
const categoryInput = sentAs(agentCategoryPayload, parsed("input", readAgentCategoryInput));
const mcpServerInput = parsed("input", readMcpServerInput);

/**
 * Configuring a delegation capability accepts null as the version, unlike the other requests here
 * that take one. Registering and updating an MCP server read the same input, so an update has to
 * send the full description and not just the changed keys.
 */
const managementRequests = {
  createCategory: request(workspace, categoryInput),
  updateCategory: request(...category, categoryInput),
  archiveCategory: request(...category),
  restoreCategory: request(...category),
  registerMcpServer: request(workspace, mcpServerInput),
  updateMcpServer: request(workspace, text("serverId"), version, mcpServerInput),
  loadDelegationCapability: request(...employee).returns<DelegationCapability>(),
  configureDelegationCapability: request(
    ...employee,
    orNull(version),
    parsed("mutation", readDelegationCapabilityMutation),
  ).returns<DelegationCapability>(),
  startRuntimeModelDiscovery: request(workspace, text("runtimeId"), text("protocolFamily"))
    .as("start-model-discovery")
    .returns<ModelDiscoveryResult>(),
  getRuntimeModelDiscovery: request(workspace, text("runtimeId"), text("requestId"))
    .as("get-model-discovery")
    .returns<ModelDiscoveryResult>(),
};

/**
 * Names must be unique across the groups: with two spreads holding the same key, the later one
 * silently replaces the earlier.
 */
export const agentsRequests = requestGroup("agents", {
  ...directoryRequests,
  ...workerRequests,
  ...runRequests,
  ...skillRequests,
  ...managementRequests,
  ...memoryRequests,
  ...knowledgeRequests,
});
