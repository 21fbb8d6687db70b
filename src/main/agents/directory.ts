/*
 * Serves the reads behind the directory of agents and digital employees: pages, runs, schedules,
 * usage, name checks and the status of workers. A call first resolves the workspace into a path
 * and a bearer, then asks the control plane, in many cases under a time limit with an error code
 * of its own. Calls about one worker check its id beforehand. Statuses are the exception in how
 * they fail, since a failed read comes back as a result and isn't thrown.
 */
import type { AgentRunQuery } from "@corvane/client-sdk/agents/activity.ts";
import type {
  DigitalEmployeeDirectoryQuery,
  DirectoryQuery,
  PageQuery,
} from "@corvane/client-sdk/agents/directory.ts";
import { DIGITAL_EMPLOYEE_READ_TIMEOUT_MS } from "@corvane/client-sdk/agents/limits.ts";
import { loadDigitalEmployeeDirectoryValues } from "@corvane/client-sdk/agents/loaders.ts";
import type {
  AgentStatus,
  AgentStatusResult,
  OrganizationTopology,
} from "@corvane/client-sdk/agents/pageData.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import { withTimeout } from "../../shared/async/withTimeout.ts";
import {
  desktopAgentReadTimeoutMs,
  requireUuid,
  type AgentServiceScope,
  type AgentsContext,
} from "./context.ts";
import { presentPage } from "./pageData.ts";
import { statusExecutionLocationPolicy, presenceOf, digitalEmployeePresenceProjection } from "./presence.ts";

/**
 * Only the id is certain, so statuses can also be worked out for workers of which the caller knows
 * little else.
 */
type LoadedWorker = Pick<Agent, "id"> & Partial<AgentStatus & Pick<Agent, "workerKind">>;

/**
 * Fills the gaps of a partly known worker. One with nothing but an id counts as an active agent
 * that is offline, has no executions and is at version 0. The defaults apply to undefined, not to
 * null.
 */
function statusOf(worker: LoadedWorker): AgentStatus {
  const {
    id,
    workerKind = "AGENT",
    lifecycle = "ACTIVE",
    onlineState = "OFFLINE",
    activeExecutions = 0,
  } = worker;
  // The state shown isn't the reported one as such: it is derived from the kind, the lifecycle,
  // the reported state and the number of executions together.
  return {
    id,
    lifecycle,
    onlineState: presenceOf({ workerKind, lifecycle, onlineState, activeExecutions }),
    activeExecutions,
    version: worker.version ?? 0,
    updatedAt: worker.updatedAt ?? "",
  };
}

export function agentDirectory(context: AgentsContext) {
  const { client, target } = context;

  // Takes a resolved scope and not a workspace id, so refreshStatuses can list agents and
  // employees with the same one.
  const listAllDigitalEmployees = ({ bearer, tenantId, workspaceId }: AgentServiceScope) =>
    loadDigitalEmployeeDirectoryValues(client, bearer, tenantId, workspaceId);

  /** The id is checked before the scope is resolved. */
  function workerTarget(workspaceId: string, workerId: string) {
    requireUuid(workerId);
    return target(workspaceId, workerId);
  }

  return {
    listAllDigitalEmployees,

    async loadOrganizationTopology(workspaceId: string): Promise<OrganizationTopology> {
      const { path, bearer } = await target(workspaceId);
      // Only the counts for the organization are used, so the smallest page will do and its single
      // record is ignored.
      const query = { page: 1, pageSize: 1 };
      // Both reads share one time limit, and the failure of either rejects the whole topology.
      // Resolving the scope before them isn't covered by it.
      const [squads, employees] = await withTimeout(
        Promise.all([
          client.querySquadDirectoryV1(...path, query, bearer),
          client.queryDigitalEmployeeDirectoryV1(...path, query, bearer),
        ]),
        desktopAgentReadTimeoutMs,
        "DESKTOP_ORGANIZATION_TOPOLOGY_LOAD_TIMEOUT",
      );
      // The lists stay empty on purpose of shape: the result carries counts, and records come from
      // the page reads.
      return {
        squads: [],
        squadCounts: squads.organizationCounts,
        digitalEmployees: [],
        digitalEmployeeCounts: employees.organizationCounts,
      };
    },

    async loadDirectoryPage(workspaceId: string, query: DirectoryQuery) {
      const scope = await target(workspaceId);
      // The projection depends on where executions may run, so that policy has to be known before
      // the page can be asked for.
      const projection = digitalEmployeePresenceProjection(
        context,
        workspaceId,
        await statusExecutionLocationPolicy(context, scope),
      );
      // The projection is written after the spread and so replaces one that came with the query.
      return presentPage(
        await client.queryAgentDirectoryV1(
          ...scope.path,
          { ...query, presenceProjection: projection },
          scope.bearer,
        ),
      );
    },

    async loadDigitalEmployeePage(workspaceId: string, query: DigitalEmployeeDirectoryQuery) {
      const { path, bearer } = await target(workspaceId);
      // Presence is always asked for as authoritative here, whatever the query says. The search
      // for employees by name uses this method as well.
      const read = client.queryDigitalEmployeeDirectoryV1(
        ...path,
        { ...query, presenceProjection: "AUTHORITATIVE" },
        bearer,
      );
      return presentPage(
        await withTimeout(
          read,
          DIGITAL_EMPLOYEE_READ_TIMEOUT_MS,
          "DESKTOP_DIGITAL_EMPLOYEE_PAGE_LOAD_TIMEOUT",
        ),
      );
    },

    async loadRunPage(workspaceId: string, workerId: string, query: AgentRunQuery) {
      // With a worker's id given, the path already leads to that worker, so the calls add only
      // their own arguments after it.
      const { path, bearer } = await workerTarget(workspaceId, workerId);
      const read = client.listWorkerRunsV1(...path, query, bearer);
      // The request is already running when it is handed over, so the time limit ends the wait for
      // it and not the request itself.
      return withTimeout(read, desktopAgentReadTimeoutMs, "DESKTOP_AGENT_RUN_PAGE_LOAD_TIMEOUT");
    },

    async loadDigitalEmployeeSchedulePage(workspaceId: string, employeeId: string, query: PageQuery) {
      const { path, bearer } = await workerTarget(workspaceId, employeeId);
      const read = client.listDigitalEmployeeSchedulesV1(...path, query, bearer);
      return withTimeout(
        read,
        DIGITAL_EMPLOYEE_READ_TIMEOUT_MS,
        "DESKTOP_DIGITAL_EMPLOYEE_SCHEDULE_LOAD_TIMEOUT",
      );
    },

    async digitalEmployeeModelHealth(workspaceId: string, employeeId: string, check: boolean) {
      const { path, bearer } = await workerTarget(workspaceId, employeeId);
      return client.digitalEmployeeModelHealth(...path, check, bearer);
    },

    async digitalEmployeeTokenUsage(
      workspaceId: string,
      employeeId: string,
      range: Readonly<Record<"from" | "to", string>>,
    ) {
      const { path, bearer } = await workerTarget(workspaceId, employeeId);
      return client.digitalEmployeeTokenUsage(...path, range, bearer);
    },

    async checkDigitalEmployeeName(workspaceId: string, name: string) {
      const { path, bearer } = await target(workspaceId);
      const read = client.checkDigitalEmployeeNameV1(...path, name, bearer);
      return withTimeout(read, desktopAgentReadTimeoutMs, "DESKTOP_AGENT_NAME_CHECK_TIMEOUT");
    },

    /** With `loadedWorkers` it reads nothing. */
    async refreshStatuses(
      workspaceId: string,
      includeDigitalEmployees = false,
      loadedWorkers?: readonly LoadedWorker[],
    ): Promise<AgentStatusResult> {
      // Stands outside the try block: a scope that can't be resolved rejects the call, while a
      // failed listing becomes a result with ok set to false.
      const scope = await target(workspaceId);
      // A function and not a promise, so that nothing is requested when the caller has brought the
      // workers along.
      const listAll = async () =>
        (
          await Promise.all([
            client.listAgentsV1(...scope.path, "false", scope.bearer),
            includeDigitalEmployees ? listAllDigitalEmployees(scope) : [],
          ])
        ).flat();
      try {
        // An empty list counts as loaded and gives an empty result. The flag for digital employees
        // matters only when the workers are listed here.
        const workers: readonly LoadedWorker[] = loadedWorkers ?? (await listAll());
        // Entries whose id isn't a UUID are dropped without an error, so the result can be shorter
        // than the input.
        return { ok: true, agents: workers.filter(({ id }) => isUuid(id)).map(statusOf) };
      } catch {
        return { ok: false, message: "DESKTOP_AGENT_STATUS_REFRESH_FAILED" };
      }
    },
  };
}
