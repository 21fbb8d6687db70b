/*
 * Carries out the administrative requests around agents. Each method first has the context resolve
 * the ids into a path and a bearer, then checks or reshapes its input, and then makes one client
 * call. Changes to something that exists send the version the caller last saw as an entity tag.
 * Most failures reject, but those of a model discovery request come back as a result with `ok:
 * false`, which a form can show.
 */
import type { ModelDiscoveryResult } from "@corvane/client-sdk/agents/pageData.ts";
import { delegationLimitsSchema, mcpServerSchema } from "@corvane/client-sdk/agents/schemas.ts";
import {
  runtimeProtocols,
  type AgentCategoryInput,
  type DelegationLimits,
  type McpServerInput,
  type WorkerKind,
} from "@corvane/client-sdk/agents/workers.ts";
import type { RuntimeLocalSkillRequest } from "@corvane/client-sdk/controlPlane/operations/runnerDevices.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { trimmed } from "@corvane/client-sdk/validation/schemas.ts";
import { isOneOf, isUuid } from "@corvane/client-sdk/validation/values.ts";
import { requireUuid, strongEtag, type AgentsContext } from "./context.ts";
import { preserveUpdateProblem } from "./mutations.ts";

const MAX_DISCOVERED_MODELS = 512;
const DISCOVERY_FAILED = "DESKTOP_AGENT_MODEL_DISCOVERY_FAILED";

/**
 * Viewer ids are checked even when they are about to be dropped: unless the visibility is
 * RESTRICTED, both lists go out empty. Repeats collapse, so [a, a, b] is sent as [a, b].
 */
function categoryMutation(input: AgentCategoryInput): AgentCategoryInput {
  const { parentId, visibility, memberViewerIds, workerViewerIds } = input;
  if (parentId !== undefined) requireUuid(parentId);
  if (![...memberViewerIds, ...workerViewerIds].every(isUuid))
    throw new Error("DESKTOP_AGENT_SKILL_IDS_INVALID");
  const viewers = (ids: readonly string[]) => (visibility === "RESTRICTED" ? [...new Set(ids)] : []);
  return {
    name: parse(trimmed(60), input.name, "DESKTOP_AGENT_CATEGORY_NAME_INVALID"),
    parentId,
    visibility,
    memberViewerIds: viewers(memberViewerIds),
    workerViewerIds: viewers(workerViewerIds),
  };
}

/**
 * The input's own transport picks the schema. `allowMask` is false for a new server and true for
 * an update.
 */
const registrationOf = (input: McpServerInput, allowMask: boolean) =>
  parse(mcpServerSchema(input.transport, allowMask), input, "DESKTOP_AGENT_MCP_COMMAND_INVALID");

function requireProtocol(value: string): void {
  if (!isOneOf(value, runtimeProtocols)) throw new Error("DESKTOP_AGENT_PROTOCOL_INVALID");
}

const validateDelegationCapabilityMutation = (mutation: DelegationLimits): DelegationLimits =>
  parse(delegationLimitsSchema, mutation, "DESKTOP_DELEGATION_CAPABILITY_INVALID");

/**
 * Takes the promise, not its answer, so that the request's rejection is caught here. What the
 * callers do beforehand, such as resolving the target, still rejects.
 */
async function modelDiscoveryResult(
  request: Promise<RuntimeLocalSkillRequest>,
): Promise<ModelDiscoveryResult> {
  try {
    const { id, status, errorMessage, models: names = [] } = await request;
    // Trimming comes before blanks and repeats are removed, so [" a", "a", " "] gives ["a"]. The
    // cap comes last and therefore counts distinct names.
    const models = [...new Set(names.map((name) => name.trim()).filter(Boolean))].slice(
      0,
      MAX_DISCOVERED_MODELS,
    );
    // Statuses outside these three count as failed. The message falls back to the general code
    // when it is absent or blank, and models that came with the failure are kept.
    return isOneOf(status, ["PENDING", "RUNNING", "COMPLETED"])
      ? { ok: true, requestId: id, status, models }
      : { ok: false, message: errorMessage?.trim() || DISCOVERY_FAILED, models };
  } catch {
    return { ok: false, message: DISCOVERY_FAILED, models: [] };
  }
}

/** Categories, MCP servers, delegation limits and model discovery. */
export const agentManagement = ({ client, target }: AgentsContext) => ({
  async createCategory(workspaceId: string, input: AgentCategoryInput) {
    const { path, bearer } = await target(workspaceId);
    await client.createAgentCategoryV1(...path, categoryMutation(input), bearer);
  },

  async updateCategory(
    workspaceId: string,
    categoryId: string,
    expectedVersion: number,
    input: AgentCategoryInput,
  ) {
    const { path, bearer } = await target(workspaceId, categoryId);
    // The tag names the state that the edit is based on, so it must be the version the user saw,
    // not one read just before the write.
    await client.updateAgentCategoryV1(...path, strongEtag(expectedVersion), categoryMutation(input), bearer);
  },

  async archiveCategory(workspaceId: string, categoryId: string, expectedVersion: number) {
    const { path, bearer } = await target(workspaceId, categoryId);
    await client.archiveAgentCategoryV1(...path, strongEtag(expectedVersion), bearer);
  },

  async restoreCategory(workspaceId: string, categoryId: string, expectedVersion: number) {
    const { path, bearer } = await target(workspaceId, categoryId);
    await client.restoreAgentCategoryV1(...path, strongEtag(expectedVersion), bearer);
  },

  async updateCategoryAssignment(
    workspaceId: string,
    agentId: string,
    expectedVersion: number,
    categoryId?: string,
    kind: WorkerKind = "AGENT",
  ) {
    const { path, bearer } = await target(workspaceId, agentId);
    const tag = strongEtag(expectedVersion);
    if (categoryId !== undefined) requireUuid(categoryId);
    // The chosen method is called without its client, so neither of the two may depend on `this`.
    const update = kind === "AGENT" ? client.updateAgentV1 : client.updateDigitalEmployeeV1;
    // JSON drops an undefined `categoryId`, so taking a worker out of its category needs a flag of
    // its own.
    const assignment = categoryId === undefined ? { clearCategory: true } : { categoryId };
    await preserveUpdateProblem(() => update(...path, tag, assignment, bearer));
  },

  async registerMcpServer(workspaceId: string, input: McpServerInput) {
    const { path, bearer } = await target(workspaceId);
    await client.registerMcpServerV1(...path, registrationOf(input, false), bearer);
  },

  async updateMcpServer(
    workspaceId: string,
    serverId: string,
    expectedVersion: number,
    input: McpServerInput,
  ) {
    const { path, bearer } = await target(workspaceId, serverId);
    await client.updateMcpServerV1(...path, strongEtag(expectedVersion), registrationOf(input, true), bearer);
  },

  async loadDelegationCapability(workspaceId: string, employeeId: string) {
    const { path, bearer } = await target(workspaceId, employeeId);
    return client.getDelegationCapabilityV1(...path, bearer);
  },

  async configureDelegationCapability(
    workspaceId: string,
    employeeId: string,
    expectedVersion: number | undefined,
    mutation: DelegationLimits,
  ) {
    const { path, bearer } = await target(workspaceId, employeeId);
    const tag = expectedVersion === undefined ? "" : strongEtag(expectedVersion);
    // Parsed before the call, so limits that break the schema are never sent.
    const limits = validateDelegationCapabilityMutation(mutation);
    return client.configureDelegationCapabilityV1(...path, tag, limits, bearer);
  },

  async startRuntimeModelDiscovery(workspaceId: string, runtimeId: string, protocolFamily: string) {
    const { path, bearer } = await target(workspaceId, runtimeId);
    // Stands outside `modelDiscoveryResult`, so an unknown protocol rejects with its own code
    // instead of becoming a failed discovery.
    requireProtocol(protocolFamily);
    return modelDiscoveryResult(client.requestRuntimeModelDiscoveryV1(...path, { protocolFamily }, bearer));
  },

  // Asks after a discovery by the `requestId` that a successful start returned. PENDING and
  // RUNNING are `ok` as well, so a caller must look at `status` before it takes the models as
  // final.
  async getRuntimeModelDiscovery(workspaceId: string, runtimeId: string, requestId: string) {
    const { path, bearer } = await target(workspaceId, runtimeId, requestId);
    return modelDiscoveryResult(client.getRuntimeLocalSkillRequestV1(...path, bearer));
  },
});
