/*
 * Starts orchestrations from workbench messages and keeps a row for each run, which ties it to a
 * member, a session and a message. `launch` writes the question into the conversation, starts the
 * runs and inserts the rows; when a run finishes, `answer` finds its session through the row and
 * adds the result. Pages, history, summaries and cancelling read the same rows. Starting on behalf
 * of an employee goes another way: it inserts no row, so it shows up in none of these.
 */
import { orchestrationLaunchOperations } from "@corvane/client-sdk/controlPlane/operations/orchestrationLaunches.ts";
import { employeeOrchestrationIntent } from "@corvane/client-sdk/workbench/employeeOrchestrations.ts";
import {
  workbenchLaunchIntent,
  type WorkbenchLaunchHistory,
  type WorkbenchLaunchHistoryRequest,
  type WorkbenchLaunchSummary,
  type WorkbenchOrchestrationLaunch,
  type WorkbenchOrchestrationMessage,
} from "@corvane/client-sdk/orchestrations/launches.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import { withoutSteps } from "@corvane/client-sdk/results/omissions.ts";
import type { OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { readableAnswer } from "../../executions/omissions.ts";
import { agentDirectory } from "../../agents/services.ts";
import { controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { requestIntentDigest } from "../../runtimeIdentity/digests.ts";
import { originAssertions } from "../../runtimeIdentity/services.ts";
import { provide } from "../../services.ts";
import { allRows, fragment, type Fragment } from "../../storage/fragments.ts";
import { idempotent } from "../../storage/idempotency.ts";
import {
  filesForStarter,
  orchestrationRunObservers,
  orchestrationRunsOfSource,
  requireLauncher,
  type FinishedRun,
} from "../services.ts";
import { recordLaunch, recordResult } from "./conversation.ts";

const DEFAULT_LIMIT = 20;
const MAX_LIMIT = 100;

/**
 * `sequence` counts over the whole table, so the numbers within one session rise but may have
 * gaps. `record` is JSON that is parsed where it is needed.
 */
interface Row {
  readonly sequence: number;
  readonly sessionId: string;
  readonly runId: string;
  readonly record: string;
}

/**
 * Limits rows to the caller's own in the workspace. `rest` must begin with a condition and may end
 * with ORDER BY and LIMIT. It isn't put in parentheses, so an OR in it needs its own, or it would
 * reach past the owner's rows.
 */
const selectLaunches = (plane: ControlPlane, { workspaceId, actorId }: WorkspaceCaller, rest: Fragment) =>
  allRows(
    plane,
    fragment`SELECT sequence, session_id AS sessionId, run_id AS runId, record FROM orchestration_launches
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND ${rest}`,
  ) as unknown as Row[];

function present(plane: ControlPlane, caller: WorkspaceCaller, rows: readonly Row[]) {
  return rows.map(({ sequence, runId, record }): WorkbenchOrchestrationLaunch => {
    const launch = JSON.parse(record) as Omit<WorkbenchOrchestrationLaunch, "sequence" | "runId">;
    // One message can start several runs, so the message finds the candidates and the run id picks
    // one. If none matches, the launch is still listed, without `run`.
    const run = plane
      .service(orchestrationRunsOfSource)(caller, launch.messageId)
      .find((each) => each.runId === runId);
    return { ...launch, sequence, runId, ...(run && { run }) };
  });
}

/**
 * Must run inside a transaction, as its handler does: if a later target fails, the rows of the
 * earlier ones must not stay. The assertion is split off because the intent is computed from the
 * message without it.
 */
function launch(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  sessionId: string,
  {
    originAssertion,
    ...message
  }: WorkbenchOrchestrationMessage & { readonly originAssertion?: OriginAssertion | undefined },
) {
  const { messageId, prompt, userText, attachmentIds, targets } = message;
  const { workspaceId, actorId } = caller;
  const earlier = selectLaunches(
    plane,
    caller,
    fragment`session_id = ${sessionId} AND message_id = ${messageId}`,
  );
  // A message that was sent before gets the runs it already has. This comes before the assertion
  // is consumed and the question recorded, so a repeat does neither again.
  if (earlier.length > 0)
    return present(plane, caller, earlier).map(({ orchestrationId, runId }) => ({ orchestrationId, runId }));
  // Without an assertion this is undefined, and the runs start without a runtime id.
  const desktop =
    originAssertion &&
    plane
      .service(originAssertions)
      .consume(
        caller,
        originAssertion,
        workbenchLaunchIntent(requestIntentDigest, workspaceId, sessionId, message),
      );
  const launcher = requireLauncher(plane);
  const names = new Map(launcher.list(caller).map(({ id, name }) => [id, name]));
  const addressed = targets.map(({ id }) => names.get(id) ?? "");
  // The question goes in before any run starts, so that it stands ahead of the answers.
  recordLaunch(plane, caller, sessionId, message, addressed);
  return targets.map(({ id: orchestrationId, bodyFileReferences, ...entry }) => {
    // File references become positions in the message's attachments: with attachments a and b, a
    // reference to b is passed as `message-file:1`.
    const { runId } = launcher.start(caller, {
      orchestrationId,
      entryInput: {
        ...entry,
        bodyFileReferences: bodyFileReferences?.map((id) => `message-file:${attachmentIds.indexOf(id)}`),
      },
      fileIds: attachmentIds,
      userText,
      source: { type: "MANUAL", id: messageId },
      runtimeId: desktop?.logicalRuntimeId,
      workbenchSessionId: sessionId,
    });
    // The name is stored as it is at launch, so the history keeps it even if the orchestration is
    // renamed or deleted.
    const record = {
      messageId,
      prompt,
      orchestrationId,
      orchestrationName: names.get(orchestrationId) ?? "",
      createdAt: new Date(plane.now()).toISOString(),
    };
    // The row needs the run's id, so it can only follow the start.
    plane.sql
      .run`INSERT INTO orchestration_launches (workspace_id, actor_id, session_id, message_id, run_id, record)
      VALUES (${workspaceId}, ${actorId}, ${sessionId}, ${messageId}, ${runId}, ${JSON.stringify(record)})`;
    return { orchestrationId, runId };
  });
}

/**
 * Gives one window of launches, oldest first. If several positions are given, `afterSequence` wins
 * over `aroundSequence`, and that over `beforeSequence`; with none, the window holds the latest
 * launches.
 */
function history(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  sessionId: string,
  request: { readonly [Name in keyof WorkbenchLaunchHistoryRequest]?: string | undefined },
): WorkbenchLaunchHistory {
  // Values arrive as text: "500" is cut to 100, and a missing limit means 20.
  const limit = Math.min(MAX_LIMIT, Number(request.limit ?? DEFAULT_LIMIT));
  const own = fragment`session_id = ${sessionId}`;
  const read = (condition: Fragment, order: Fragment, count: number) =>
    selectLaunches(plane, caller, fragment`${own} AND ${condition} ORDER BY ${order} LIMIT ${count}`);
  // Descending order makes LIMIT keep the nearest rows, which are then turned round. Of 1 to 10,
  // three before 8 are read as 7, 6, 5 and returned as 5, 6, 7.
  const before = (sequence: number, count: number) =>
    read(fragment`sequence < ${sequence}`, fragment`sequence DESC`, count).toReversed();
  // Includes the given sequence itself, which is why `afterSequence` is passed with one added.
  const from = (sequence: number, count: number) =>
    read(fragment`sequence >= ${sequence}`, fragment`sequence`, count);
  const { beforeSequence, afterSequence, aroundSequence } = request;
  // An odd limit gives the extra row to the later part, which holds the launch asked for. With 5
  // around 10 and no gaps, that is 8 and 9, then 10, 11 and 12.
  const half = Math.floor(limit / 2);
  const rows = afterSequence
    ? from(Number(afterSequence) + 1, limit)
    : aroundSequence
      ? [...before(Number(aroundSequence), half), ...from(Number(aroundSequence), limit - half)]
      : before(beforeSequence ? Number(beforeSequence) : Number.MAX_SAFE_INTEGER, limit);
  // An empty window reports nothing earlier. Navigation, if asked for, lists the whole session
  // whatever the limit.
  const [first] = rows;
  return {
    items: present(plane, caller, rows),
    hasEarlier: first !== undefined && before(first.sequence, 1).length > 0,
    ...(request.includeNavigation === "true" && {
      navigation: selectLaunches(plane, caller, fragment`${own} ORDER BY sequence`).map(
        ({ sequence, record }) => {
          const { messageId, prompt } = JSON.parse(record) as WorkbenchOrchestrationLaunch;
          return { sequence, messageId, prompt };
        },
      ),
    }),
  };
}

function summarize(plane: ControlPlane, caller: WorkspaceCaller, sessionIds: readonly string[]) {
  // The ids travel as one JSON parameter, so their number doesn't change the statement. The order
  // matters below, where the last status has to be that of the latest launch.
  const among = fragment`session_id IN (SELECT value FROM json_each(${JSON.stringify(sessionIds)})) ORDER BY sequence`;
  // Sessions without launches get no group, and so are missing from the result instead of having
  // zero counts.
  const rows = Map.groupBy(selectLaunches(plane, caller, among), ({ sessionId }) => sessionId);
  // A run whose row is gone counts as COMPLETED, so its launch stays in the total.
  const statusOf = (runId: string) =>
    String(
      plane.sql.get`SELECT status FROM orchestration_runs WHERE id = ${runId}`?.["status"] ?? "COMPLETED",
    );
  return Object.fromEntries(
    [...rows].map(([sessionId, launches]): [string, WorkbenchLaunchSummary] => {
      const statuses = launches.map(({ runId }) => statusOf(runId));
      const running = statuses.filter((status) => !isFinishedRunStatus(status)).length;
      return [sessionId, { total: launches.length, running, latestStatus: statuses.at(-1) ?? "" }];
    }),
  );
}

/**
 * Called for finished runs of whatever source. The conversation belongs to the member who started
 * the run, so `startedBy` becomes the owner's actor.
 */
function answer(plane: ControlPlane, run: FinishedRun): void {
  const { id, tenantId, workspaceId, startedBy: actorId, sourceId = "" } = run;
  const sessionId = plane.sql.get`SELECT session_id FROM orchestration_launches
    WHERE run_id = ${id}`?.["session_id"] as string | undefined;
  // No row means that the run wasn't launched from a conversation, so there is nowhere to answer.
  if (sessionId === undefined) return;
  const runs = plane.service(orchestrationRunsOfSource)({ tenantId, workspaceId }, sourceId);
  const text = runs.find(({ runId }) => runId === id)?.outputPayload;
  const owner = { tenantId, workspaceId, actorId };
  const result = readableAnswer(text ?? "", withoutSteps(run.omissions), run.locale);
  // If nothing readable comes out, no answer is written, even if the run has files.
  if (result) recordResult(plane, owner, sessionId, result, filesForStarter(plane, run));
}

/** What workbench conversations start, each for the member whose conversation it is. */
export const orchestrationLaunches = controlPlaneModule({
  name: "orchestration-launches",
  dependsOn: ["orchestration-runs", "cloudSessions"],
  operations: orchestrationLaunchOperations,
  migrations: {
    "create-orchestration-launches": `
      CREATE TABLE orchestration_launches (
        sequence INTEGER PRIMARY KEY AUTOINCREMENT,
        workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
        actor_id TEXT NOT NULL,
        session_id TEXT NOT NULL,
        message_id TEXT NOT NULL,
        run_id TEXT NOT NULL,
        record TEXT NOT NULL
      ) STRICT;
      CREATE INDEX orchestration_launches_of_session
        ON orchestration_launches (workspace_id, actor_id, session_id, sequence)`,
    "index-orchestration-launches":
      "CREATE INDEX orchestration_launches_of_run ON orchestration_launches (run_id)",
  },
  provides: [provide(orchestrationRunObservers, (plane) => (run) => answer(plane, run))],
  handlers: (plane) => ({
    // The transaction also covers the look for an earlier launch, so that check and the new rows
    // belong together.
    launchWorkbenchOrchestrationsV1: (caller, _tenant, _workspace, sessionId, message) =>
      plane.transaction(() => ({ launches: launch(plane, caller, sessionId, message) })),
    pageWorkbenchOrchestrationsV1(caller, _tenant, _workspace, sessionId, { page: given, pageSize: size }) {
      // Pages count from 1: page 2 of 20 skips the first 20 rows, newest first. The rows are read
      // without a LIMIT because `total` is their number.
      const [page, pageSize] = [Number(given ?? 1), Math.min(MAX_LIMIT, Number(size ?? DEFAULT_LIMIT))];
      const own = fragment`session_id = ${sessionId} ORDER BY sequence DESC`;
      const rows = selectLaunches(plane, caller, own);
      const first = (page - 1) * pageSize;
      return {
        items: present(plane, caller, rows.slice(first, first + pageSize)),
        total: rows.length,
        page,
        pageSize,
      };
    },
    getWorkbenchOrchestrationHistoryV1: (caller, _tenant, _workspace, sessionId, request) =>
      history(plane, caller, sessionId, request),
    summarizeWorkbenchOrchestrationsV1: (caller, _tenant, _workspace, { sessionIds }) =>
      summarize(plane, caller, sessionIds),
    cancelWorkbenchOrchestrationsV1(caller, _tenant, _workspace, sessionId, { runId }) {
      // Without a run id the condition is true for each row, so the whole session's runs are
      // cancelled.
      const chosen = runId ? fragment`run_id = ${runId}` : fragment`1`;
      const rows = selectLaunches(plane, caller, fragment`session_id = ${sessionId} AND ${chosen}`);
      for (const { record, runId: id } of rows) {
        const { messageId } = JSON.parse(record) as WorkbenchOrchestrationLaunch;
        // Both ids are passed: the message is the run's source, and the run id singles out one of
        // its runs.
        requireLauncher(plane).cancel(caller, messageId, undefined, id);
      }
    },
    startEmployeeOrchestrationV1: (
      caller,
      _tenant,
      _workspace,
      employeeId,
      { originAssertion, isReadByOthers, ...request },
    ) => {
      const { sessionId, messageId, orchestrationId, snapshotId: seen, input, fields = {} } = request;
      const { tenantId: _tenantId, workspaceId, actorId } = caller;
      // The permission check, the assertion and the start are handed to `idempotent` as one
      // function. A repeat that it answers without calling this must not consume an assertion or
      // start a second run.
      const start = () => {
        plane.service(agentDirectory).require(caller, employeeId, "USE");
        // The digest covers what remains of the request plus the employee. A field added to the
        // request enters it too, unless it is split off above like `originAssertion` and
        // `isReadByOthers`.
        const intent = employeeOrchestrationIntent(requestIntentDigest, workspaceId, {
          ...request,
          employeeId,
        });
        const desktop =
          originAssertion && plane.service(originAssertions).consume(caller, originAssertion, intent);
        const launcher = requireLauncher(plane);
        // The run starts with the snapshot that `entryForm` returns for the one the caller saw,
        // not directly with the caller's.
        const { snapshotId } = launcher.entryForm(caller, orchestrationId, seen);
        return launcher.start(caller, {
          orchestrationId,
          entryInput: { snapshotId, input, fields },
          inputKind: "markdown",
          fileIds: [],
          isReadByOthers,
          source: { type: "API", id: employeeId },
          runtimeId: desktop?.logicalRuntimeId,
        });
      };
      // One message may ask for several runs, each with an input of its own.
      const given = JSON.stringify([input, fields]);
      // The same message with inputs "a" and "b" gives two keys, ending in ["a",{}] and ["b",{}].
      // Missing fields default to {}, so leaving them out or sending them empty makes the same
      // key.
      const key = [workspaceId, sessionId, messageId, employeeId, orchestrationId, given].join(":");
      const asked = { actorId, operation: "startEmployeeOrchestrationV1", key, input: given };
      return idempotent(plane, asked, start);
    },
  }),
});
