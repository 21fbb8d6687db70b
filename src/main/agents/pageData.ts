/*
 * Gathers what the agents pages and their editor show. A load resolves the scope, then reads the
 * workers, the form choices and the execution location policy side by side and joins them into one
 * object. The workers part is either the first directory page or one selected worker with its
 * details. Identical loads share a read through the cache, which also lays recent skill writes
 * over the listed skills. Page loads and the editor's reads both run under a time limit.
 */
import type { DirectoryPage } from "@corvane/client-sdk/agents/directory.ts";
import {
  DEFAULT_DIGITAL_EMPLOYEE_PAGE_SIZE,
  DIGITAL_EMPLOYEE_READ_TIMEOUT_MS,
} from "@corvane/client-sdk/agents/limits.ts";
import type { AgentEditorOptions, AgentsData, AgentSurface } from "@corvane/client-sdk/agents/pageData.ts";
import type { AgentRecord } from "@corvane/client-sdk/agents/workers.ts";
import { isSameId } from "@corvane/client-sdk/validation/values.ts";
import { withTimeout } from "../../shared/async/withTimeout.ts";
import {
  desktopAgentReadTimeoutMs,
  requireUuid,
  type AgentServiceScope,
  type AgentsContext,
} from "./context.ts";
import { statusExecutionLocationPolicy, presentWorker, withAvatarUrl } from "./presence.ts";

const FIRST_AGENT_PAGE_SIZE = 20;

const NO_CHOICES = {
  runtimeDevices: [],
  modelProviders: [],
  categories: [],
  mcpServers: [],
  organizations: [],
};
/**
 * Fills the detail fields for loads that read no details, so the result has the same lists either
 * way.
 */
const NO_DETAILS = { directoryWorkers: [], skills: [], selectedHistory: [] };

export const presentPage = (page: DirectoryPage<AgentRecord>): DirectoryPage => ({
  ...page,
  items: page.items.map(presentWorker),
});

/** The state of the agents pages, and the choices of their forms. */
export function agentPageData(context: AgentsContext) {
  const { client, cache } = context;

  /** A refresh of executions leaves out what the page keeps from its previous load. */
  async function loadChoices(
    { tenantId, workspaceId, actorId, bearer }: AgentServiceScope,
    executionRefresh: boolean,
  ) {
    // The reads run together, and the first failure fails them all. On an execution refresh the
    // providers are an empty list that was never asked for, which doesn't mean that there are
    // none.
    const [providers, categories, mcpServers, organizations, runtimeDevices] = await Promise.all([
      executionRefresh ? [] : client.listAvailableModelsV1(tenantId, workspaceId, bearer),
      client.listAgentCategoriesV1(tenantId, workspaceId, bearer),
      client.listMcpServersV1(tenantId, workspaceId, "false", bearer),
      client.listOrganizationsV1(workspaceId, bearer),
      client.listRunnerDevicesV1(tenantId, workspaceId, bearer),
    ]);
    const modelProviders = providers.map((provider) => ({ ...provider, enabled: true }));
    return {
      actorId,
      modelProviders,
      categories,
      mcpServers,
      organizations,
      runtimeDevices,
    };
  }

  async function loadDirectory({ tenantId, workspaceId, bearer }: AgentServiceScope, ofEmployees: boolean) {
    // Both queries are called without their client, so they mustn't depend on `this`.
    const [query, pageSize] = ofEmployees
      ? [client.queryDigitalEmployeeDirectoryV1, DEFAULT_DIGITAL_EMPLOYEE_PAGE_SIZE]
      : [client.queryAgentDirectoryV1, FIRST_AGENT_PAGE_SIZE];
    const page = presentPage(await query(tenantId, workspaceId, { page: 1, pageSize }, bearer));
    // `agents` and the employee page share the same presented items; the page adds the paging data
    // around them.
    return { ...NO_DETAILS, agents: page.items, ...(ofEmployees && { digitalEmployeePage: page }) };
  }

  async function loadWorker(
    { tenantId, workspaceId, bearer }: AgentServiceScope,
    id: string,
    selectionOnly: boolean,
  ) {
    const worker = [tenantId, workspaceId, id, bearer] as const;
    // Must come before the other reads, because the worker's kind and allowed actions decide which
    // of them are made.
    const selectedAgent = presentWorker(await client.getWorkerV1(...worker));
    const selection = { agents: [selectedAgent], selectedAgent };
    if (selectionOnly) return { ...NO_DETAILS, ...selection };
    const isEmployee = selectedAgent.workerKind === "DIGITAL_EMPLOYEE";
    const may = new Set(selectedAgent.allowedActions);
    // `team` is split off so that its raw records aren't spread into the result; they go out as
    // presented `directoryWorkers`. Memory is requested just for an employee whose permissions the
    // user may manage.
    const [{ team, ...details }, listed, selectedMemory] = await Promise.all([
      client.getWorkerDetailsV1(...worker),
      (isEmployee ? client.listDigitalEmployeeSkillsV1 : client.listOwnedAgentSkillsV1)(...worker),
      isEmployee && may.has("MANAGE_PERMISSIONS") ? client.getDigitalEmployeeMemoryV1(...worker) : undefined,
    ]);
    // An employee's skills are passed on as listed when the user may not update it. In the other
    // cases this desktop's writes are merged in, which also sorts the list.
    return {
      ...selection,
      ...details,
      directoryWorkers: team.map(presentWorker),
      skills:
        isEmployee && !may.has("UPDATE")
          ? listed
          : cache.mergeOwnedSkillWriteThrough(workspaceId, id, listed),
      ...(selectedMemory && { selectedMemory }),
    };
  }

  async function loadUncached(
    workspaceId: string,
    selectedId: string | undefined,
    ofEmployees: boolean,
    selectionOnly: boolean,
    executionRefresh: boolean,
  ): Promise<AgentsData> {
    const scope = await context.scope(workspaceId);
    if (selectedId !== undefined) requireUuid(selectedId);
    // A bare selection makes sense for one digital employee, so it needs both the employee flag
    // and an id.
    if (selectionOnly && (!ofEmployees || selectedId === undefined))
      throw new Error("DESKTOP_AGENT_SELECTION_INVALID");
    const [workers, choices, policy] = await Promise.all([
      selectedId === undefined
        ? loadDirectory(scope, ofEmployees)
        : loadWorker(scope, selectedId, selectionOnly),
      selectionOnly ? NO_CHOICES : loadChoices(scope, executionRefresh),
      selectionOnly ? undefined : statusExecutionLocationPolicy(context, scope, true),
    ]);
    const { tenantId, actorId, currentRole } = scope;
    // The policy key is left out when the policy couldn't be read, so a page can't take an
    // undefined value for a setting.
    return {
      tenantId,
      workspaceId,
      actorId,
      currentRole,
      ...workers,
      ...choices,
      ...(policy && { executionLocationPolicy: policy }),
    };
  }

  return {
    /** `includeArchived` is what the digital-employees pages set. */
    load(
      workspaceId: string,
      selectedAgentId?: string,
      includeArchived = false,
      selectionOnly = false,
      executionRefresh = false,
    ): Promise<AgentsData> {
      // The workspace id has to stay first, since `invalidateLoads` matches on it. An absent agent
      // id joins as nothing: `load("w")` gets the key "w::false:false:false".
      const request = [
        workspaceId,
        selectedAgentId,
        includeArchived,
        selectionOnly,
        executionRefresh,
      ] as const;
      const timeoutMs = includeArchived ? DIGITAL_EMPLOYEE_READ_TIMEOUT_MS : desktopAgentReadTimeoutMs;
      // The limit lies inside the shared read and runs from the first caller, so one who joins
      // after two seconds has two seconds less.
      return cache.singleFlight(request.join(":"), () =>
        withTimeout(loadUncached(...request), timeoutMs, "DESKTOP_AGENT_LOAD_TIMEOUT"),
      );
    },

    async loadEditorOptions(
      workspaceId: string,
      surface: AgentSurface,
      employeeId?: string,
    ): Promise<AgentEditorOptions> {
      // Resolved before the clock starts; the limit below covers just the reads.
      const scope = await context.scope(workspaceId);
      const reads = Promise.all([
        loadChoices(scope, false),
        surface === "agents" ? [] : client.listWorkerSummariesV1(scope.tenantId, workspaceId, scope.bearer),
        statusExecutionLocationPolicy(context, scope, true),
      ]);
      const [choices, workers, policy] = await withTimeout(
        reads,
        desktopAgentReadTimeoutMs,
        "DESKTOP_AGENT_EDITOR_OPTIONS_TIMEOUT",
      );
      // The edited employee is removed from the workers on offer, so a form can't pick it for
      // itself.
      return {
        ...choices,
        ...(policy && { executionLocationPolicy: policy }),
        workers: workers
          .filter(({ id }) => !isSameId(employeeId, id))
          .map((each) => withAvatarUrl(workspaceId, each)),
      };
    },
  };
}
