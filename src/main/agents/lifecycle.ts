/*
 * Archives, restores and deletes agents and digital employees, and handles agent releases, budgets
 * and governance registration. Methods resolve their ids through target, attach the expected
 * version as a tag or body field, and make the client call. Agents and digital employees use
 * different client operations, and the single archive and restore pick one by worker kind. Most
 * methods throw on failure, but the digital employee batch turns a failed request into a result
 * value.
 */
import type { LifecycleResult } from "@corvane/client-sdk/agents/pageData.ts";
import type {
  AgentBudget,
  DigitalEmployeeArchiveResolution,
  LifecycleOperation,
  WorkerKind,
  WorkerVersion,
} from "@corvane/client-sdk/agents/workers.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { filled } from "@corvane/client-sdk/validation/schemas.ts";
import {
  problemCode,
  requireUuid,
  requireVersion,
  strongEtag,
  withProblemCode,
  type AgentsContext,
} from "./context.ts";
import { withAvatarUrl } from "./presence.ts";

const MAX_BATCH_SIZE = 100;

/**
 * The codes that may be kept from a failed archive or restore. The search below takes the first
 * match in this order, so an entry contained in a longer one would have to stand after it.
 */
const ARCHIVE_PROBLEMS = [
  "DIGITAL_EMPLOYEE_HAS_ACTIVE_DIRECT_REPORTS",
  "DIGITAL_EMPLOYEE_ARCHIVE_REPORTS_CHANGED",
  "DIGITAL_EMPLOYEE_ARCHIVE_REPORTS_FORBIDDEN",
  "DIGITAL_EMPLOYEE_ARCHIVE_RESOLUTION_INVALID",
  "DIGITAL_EMPLOYEE_SUPERVISOR_INVALID",
  "DIGITAL_EMPLOYEE_SUPERVISOR_CYCLE",
  "WORKER_HAS_ACTIVE_EXECUTIONS",
  "RUDUZOROR_VERSION_CONFLICT",
  "WORKER_OWNER_REQUIRED",
  "RUDUZOROR_ACCESS_DENIED",
  "DIGITAL_EMPLOYEE_MANAGEMENT_FORBIDDEN",
];

/**
 * Looks for a code anywhere in the failure text, so it is found even with other words around it;
 * undefined means none matched.
 */
const digitalEmployeeArchiveProblemCode = (failure: unknown) =>
  ARCHIVE_PROBLEMS.find((code) => failureText(failure).includes(code));

const preserveArchiveProblem = <Result>(operation: () => Promise<Result>) =>
  withProblemCode(digitalEmployeeArchiveProblemCode, "DIGITAL_EMPLOYEE_ARCHIVE_FAILED", operation);

/**
 * Releases carry the version in the body instead of a tag, so it is checked here with
 * requireVersion. Both checks run while the arguments are built, before the client is called.
 */
function releaseRequest(expectedWorkerVersion: number, summary: string) {
  requireVersion(expectedWorkerVersion);
  return {
    changeSummary: parse(filled(1000), summary, "DESKTOP_AGENT_RELEASE_SUMMARY_INVALID"),
    expectedWorkerVersion,
  };
}

/** Archiving and restoring, releases and budgets. */
export function agentLifecycle({ client, target }: AgentsContext) {
  /** Stops at the first failure; the entries before it stay changed. */
  async function changeMany(
    workspaceId: string,
    agents: readonly WorkerVersion[],
    change: typeof client.archiveAgentV1,
  ) {
    // Accepts 1 to 100 entries; an empty batch is an error, not a silent success.
    if (agents.length < 1 || agents.length > MAX_BATCH_SIZE) throw new Error("DESKTOP_AGENT_BATCH_INVALID");
    const { path, bearer } = await target(workspaceId);
    const seen = new Set<string>();
    // Entries are checked and changed one at a time, each awaited before the next. A bad id or
    // version in third place is thus found after the first two have been changed.
    for (const { id, version } of agents) {
      requireUuid(id);
      const tag = strongEtag(version);
      // For a, b, a the first two are changed and the third throws, so a repeated id is not sent a
      // second time with a version that is already out of date.
      if (seen.has(id)) throw new Error("DESKTOP_AGENT_BATCH_DUPLICATE");
      seen.add(id);
      await change(...path, id, tag, bearer);
    }
  }

  return {
    archiveMany: (workspaceId: string, agents: readonly WorkerVersion[]) =>
      changeMany(workspaceId, agents, client.archiveAgentV1),
    restoreMany: (workspaceId: string, agents: readonly WorkerVersion[]) =>
      changeMany(workspaceId, agents, client.restoreAgentV1),

    async loadArchiveImpact(workspaceId: string, employeeId: string) {
      const { path, bearer } = await target(workspaceId, employeeId);
      const impact = await preserveArchiveProblem(() =>
        client.getDigitalEmployeeArchiveImpactV1(...path, bearer),
      );
      // Adds the avatar address to each report in a copy, leaving the client's answer as it was.
      return { ...impact, reports: impact.reports.map((report) => withAvatarUrl(workspaceId, report)) };
    },

    async archive(
      workspaceId: string,
      workerId: string,
      expectedVersion: number,
      kind: WorkerKind = "AGENT",
      resolution?: DigitalEmployeeArchiveResolution,
    ): Promise<void> {
      const { path, bearer } = await target(workspaceId, workerId);
      const tag = strongEtag(expectedVersion);
      // Failures for an agent are passed on unchanged, and resolution is not used for that kind.
      // Other kinds send the resolution, possibly undefined, and go through the archive problem
      // mapping.
      if (kind === "AGENT") await client.archiveAgentV1(...path, tag, bearer);
      else
        await preserveArchiveProblem(() =>
          client.archiveDigitalEmployeeV1(...path, tag, { resolution }, bearer),
        );
    },

    async restore(
      workspaceId: string,
      workerId: string,
      expectedVersion: number,
      kind: WorkerKind = "AGENT",
    ) {
      const { path, bearer } = await target(workspaceId, workerId);
      const tag = strongEtag(expectedVersion);
      // Digital employees share the archive code list here, so an unlisted failure is treated as
      // it would be when archiving.
      if (kind === "AGENT") await client.restoreAgentV1(...path, tag, bearer);
      else await preserveArchiveProblem(() => client.restoreDigitalEmployeeV1(...path, tag, bearer));
    },

    async changeDigitalEmployeeLifecycle(
      workspaceId: string,
      operation: LifecycleOperation,
      employees: readonly WorkerVersion[],
    ): Promise<LifecycleResult> {
      // Stands outside the try, so a failure to resolve the workspace is thrown rather than
      // returned as a result.
      const { path, bearer } = await target(workspaceId);
      // Everything other than "batch-archive" selects deletion, so a new operation needs its own
      // branch here before it is allowed in the type.
      const change =
        operation === "batch-archive" ? client.archiveDigitalEmployeesV1 : client.deleteDigitalEmployeesV1;
      try {
        await change(...path, { employees }, bearer);
        return { ok: true };
      } catch (failure) {
        const code = problemCode(failure);
        // Spreading undefined adds nothing, so the code key is absent, not undefined, when
        // problemCode finds none.
        return { ok: false, ...(code !== undefined && { code }) };
      }
    },

    async publishRelease(
      workspaceId: string,
      agentId: string,
      expectedVersion: number,
      changeSummary: string,
    ) {
      const { path, bearer } = await target(workspaceId, agentId);
      await client.publishAgentReleaseV1(...path, releaseRequest(expectedVersion, changeSummary), bearer);
    },

    async restoreRelease(
      workspaceId: string,
      agentId: string,
      releaseId: string,
      expectedVersion: number,
      changeSummary: string,
    ) {
      // The release id joins the path after the agent id, while expectedVersion refers to the
      // agent and not to the release.
      const { path, bearer } = await target(workspaceId, agentId, releaseId);
      await client.restoreAgentReleaseV1(...path, releaseRequest(expectedVersion, changeSummary), bearer);
    },

    async updateBudget(workspaceId: string, agentId: string, expectedVersion: number, budget: AgentBudget) {
      const { path, bearer } = await target(workspaceId, agentId);
      // Unlike releases, a budget change sends its version as a tag and the budget itself as the
      // whole body.
      await client.updateAgentBudgetV1(...path, strongEtag(expectedVersion), budget, bearer);
    },

    async ostrelGovernance(workspaceId: string, agentId: string, register: boolean) {
      const { path, bearer } = await target(workspaceId, agentId);
      return client.setOstrelAgentGovernanceV1(...path, { register }, bearer);
    },
  };
}
