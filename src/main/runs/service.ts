/*
 * Reads and changes the runs of a workspace through the control plane, on behalf of one identity.
 * Arguments are checked first, then `#scope` supplies the tenant and token or rejects the
 * workspace, and only then is the client called. A view joins the unfinished runs, gathered over
 * several pages, with the first page of finished ones, and `loadEarlier` continues from the cursor
 * of that page.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import {
  EXECUTION_STATES,
  isTerminalExecutionState,
  TERMINAL_EXECUTION_STATES,
  type ExecutionRecord,
  type ExecutionState,
} from "@corvane/client-sdk/executions/records.ts";
import { loadAgentExecutionSnapshotWithClient } from "@corvane/client-sdk/executions/snapshot.ts";
import {
  MAX_CANCEL_REASON_LENGTH,
  RUN_COMMANDS,
  type EarlierRuns,
  type ExecutionDetail,
  type RunCommand,
  type RunsView,
} from "@corvane/client-sdk/runs/runs.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { uuid } from "@corvane/client-sdk/validation/schemas.ts";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";

const EXECUTION_ID_INVALID = "DESKTOP_EXECUTION_ID_INVALID";
const UNFINISHED_STATES = EXECUTION_STATES.filter((state) => !isTerminalExecutionState(state));
const PAGE_SIZE = 100;
/**
 * Compared after a whole page is added, so the list can pass it: 950 runs and a page of 100 give
 * 1050.
 */
const MAX_RUNS = 1000;

export class DesktopRunsService {
  readonly #client: ControlPlaneClient;
  readonly #scope: ReturnType<typeof workspaceScope>;

  constructor(client: ControlPlaneClient, identity: ScopeIdentity) {
    this.#client = client;
    this.#scope = workspaceScope(identity, {
      invalid: "DESKTOP_RUNS_WORKSPACE_ID_INVALID",
      denied: "DESKTOP_RUNS_WORKSPACE_SCOPE_DENIED",
    });
  }

  async load(workspaceId: string): Promise<RunsView> {
    const runs: ExecutionRecord[] = [];
    let cursor: string | undefined;
    do {
      const page = await this.#page(workspaceId, UNFINISHED_STATES, cursor);
      runs.push(...page.items);
      cursor = page.nextCursor;
    } while (cursor && runs.length < MAX_RUNS);
    // In this order, a run that finishes in between is in both lists rather than in neither.
    const { items: executions, nextCursor } = await this.#page(workspaceId, TERMINAL_EXECUTION_STATES);
    // Drops a run that finished between the two reads from the unfinished list: with A and B
    // unfinished and then B finished, only A stays there.
    const finished = new Set(executions.map(({ id }) => id));
    return { runs: runs.filter(({ id }) => !finished.has(id)), executions, nextCursor };
  }

  loadEarlier(workspaceId: string, cursor: string): Promise<EarlierRuns> {
    return this.#page(workspaceId, TERMINAL_EXECUTION_STATES, cursor);
  }

  async #page(workspaceId: string, states: readonly ExecutionState[], cursor?: string): Promise<EarlierRuns> {
    const { tenantId, bearer } = await this.#scope(workspaceId);
    // Without a cursor the key is left out, and the listing starts at its first page.
    const query = { states, limit: PAGE_SIZE, ...(cursor && { cursor }) };
    return this.#client.pageExecutionsV1(tenantId, workspaceId, query, bearer);
  }

  async detail(workspaceId: string, attemptId: string): Promise<ExecutionDetail> {
    parse(uuid, attemptId, EXECUTION_ID_INVALID);
    const { tenantId, bearer } = await this.#scope(workspaceId);
    const snapshot = await loadAgentExecutionSnapshotWithClient(this.#client, tenantId, attemptId, 0, bearer);
    // The operation names only the tenant.
    if (snapshot.execution.workspaceId !== workspaceId) throw new Error("EXECUTION_NOT_FOUND");
    // Read only once the workspace matches, so the files of another workspace's run are not
    // fetched.
    return { ...snapshot, files: await this.#client.listExecutionFilesV1(tenantId, attemptId, bearer) };
  }

  async changeRunState(workspaceId: string, command: RunCommand, runId: string): Promise<void> {
    parse(uuid, runId, "DESKTOP_RUN_ID_INVALID");
    // The type is not enforced at run time, and any command but pause would otherwise resume the
    // run.
    if (!RUN_COMMANDS.includes(command)) throw new Error("DESKTOP_RUN_COMMAND_INVALID");
    const { tenantId, bearer } = await this.#scope(workspaceId);
    // Called without the client as `this`, so these client methods must work detached.
    const change = command === "pause" ? this.#client.pauseExecutionV1 : this.#client.resumeExecutionV1;
    await change(tenantId, runId, bearer);
  }

  async cancelExecution(workspaceId: string, attemptId: string, untrimmedReason: string): Promise<void> {
    parse(uuid, attemptId, EXECUTION_ID_INVALID);
    const reason = untrimmedReason.trim();
    // Measured after trimming, so blanks around the reason do not count and blanks alone are
    // refused.
    if (reason === "" || reason.length > MAX_CANCEL_REASON_LENGTH)
      throw new Error("DESKTOP_EXECUTION_REASON_INVALID");
    const { tenantId, bearer } = await this.#scope(workspaceId);
    await this.#client.cancelExecutionV1(tenantId, attemptId, { reason }, bearer);
  }
}
