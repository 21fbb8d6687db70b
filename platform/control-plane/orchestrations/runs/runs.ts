/*
 * Registers orchestration runs with the control plane: their migrations, the services that other
 * modules reach through keys, and a handler for each client operation listed here. Little is
 * decided in this module itself. A handler usually resolves the run for its caller, then presents
 * it, pages it or passes the request to steering, while the providers work from bare ids or a
 * workspace scope and often have no caller at all. Waking, cancelling and steering go through the
 * engine behind one service key, so the scheduler that other code asks for and the handlers act on
 * the same runs.
 */
import { createTranslator } from "@corvane/localization";
import { orchestrationRunOperations } from "@corvane/client-sdk/controlPlane/operations/orchestrationRuns.ts";
import type { DebugRunPolicy } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import { sourceOfFlow } from "../../audiences/services.ts";
import { executionObservers, flowNotices, standstillObservers } from "../../executions/services.ts";
import { authorizeUpload } from "../../files/fileStore.ts";
import { fileOwnerKinds } from "../../files/owners.ts";
import { controlPlaneModule, type WorkspaceCaller } from "../../module.ts";
import { strandedWork } from "../../memberships/services.ts";
import { provide } from "../../services.ts";
import { modelCostObservers } from "../../usage/services.ts";
import { fragment } from "../../storage/fragments.ts";
import { requireEditor, requirePresent } from "../access.ts";
import { requireUsable } from "../governance/access.ts";
import { expiredDataCleanup } from "../governance/policy.ts";
import { publishedVersionUse } from "../governance/versionRetention.ts";
import {
  filesForStarter,
  orchestrationLauncher,
  orchestrationRunFiles,
  orchestrationRunObservers,
  jointApprovals,
  orchestrationRunsOfSource,
} from "../services.ts";
import { unattendedWorkers } from "../stepWorkers.ts";
import { entryForm, unattendedForm } from "../versions.ts";
import { evaluateAssertions, saveTestCase, testCaseTable } from "./assertions.ts";
import { awaitedMembers } from "./awaited.ts";
import { MAX_RUN_FILE_BYTES } from "./components/files.ts";
import { approvalsBeside, closeSubtasks, noteAskedMembers } from "./components/members.ts";
import { RUN_EXECUTION_SOURCE } from "./component.ts";
import { CREATE_RUN_COSTS, recordRunCost } from "./costs.ts";
import { RunEngine, runEngine } from "./engine.ts";
import { notifyOfAgent, notifyOfEnd, strandedApprovals, whyFailed } from "./notifications.ts";
import { filesOfResult } from "./outputs.ts";
import { actingAgain, canRetryUnattended, hasActed, retryUnattended } from "./repeats.ts";
import { deleteExpiredRuns } from "./retention.ts";
import { canReadRunFile, CREATE_RUN_FILES } from "./runFiles.ts";
import { runScheduler } from "./scheduling.ts";
import { runsOfSource } from "./sourceRuns.ts";
import {
  launch,
  listExecutable,
  recordMissed,
  requireDefaults,
  requireDetails,
  requireVisible,
  requireRun,
  runOfRequest,
  startRequestedRun,
} from "./start.ts";
import { createSteering } from "./steering.ts";
import { CREATE_TOOL_CONSENTS } from "./toolCalls.ts";
import {
  findRun,
  NOTE_PARTIAL_RUNS,
  NOTE_RUNS_OF_ROOMS,
  RUN_FILE_OWNER,
  runMigrations,
  selectRuns,
  type StoredRun,
} from "./store.ts";
import { debugView, listEvents, pageIterations, pageRuns, presentRun, presentStarted } from "./views.ts";

/**
 * The last migration writes a downtimeMs of 0 into the record of live runs alone; the records of
 * finished runs are left as they are.
 */
export const orchestrationRuns = controlPlaneModule({
  name: "orchestration-runs",
  dependsOn: ["orchestrations", "executions", "work-items"],
  operations: orchestrationRunOperations,
  migrations: {
    ...runMigrations,
    "create-orchestration-test-cases": testCaseTable.createTable(),
    "create-orchestration-run-costs": CREATE_RUN_COSTS,
    "create-orchestration-tool-consents": CREATE_TOOL_CONSENTS,
    "note-orchestration-runs-of-rooms": NOTE_RUNS_OF_ROOMS,
    "note-members-asked-by-orchestrations": noteAskedMembers,
    "close-subtasks-of-what-orchestrations-ask": closeSubtasks,
    "create-orchestration-run-files": CREATE_RUN_FILES,
    "note-partial-orchestration-runs": NOTE_PARTIAL_RUNS,
    "give-back-downtime-to-orchestration-runs": `
      UPDATE orchestration_runs SET record = json_set(record, '$.downtimeMs', 0) WHERE is_live = 1`,
  },
  provides: [
    provide(runEngine, (plane) => new RunEngine(plane)),
    provide(runScheduler, (plane) => plane.service(runEngine)),
    provide(modelCostObservers, (plane) => (caller, cost) => recordRunCost(plane, caller, cost)),
    provide(orchestrationLauncher, (plane) => ({
      list: (caller) => listExecutable(plane, caller),
      entryForm: (caller, ...version) => entryForm(plane, caller, ...version),
      unattendedForm: (caller, id) => unattendedForm(plane, caller, id),
      unattendedWorkers: (caller, id) => unattendedWorkers(plane, caller, id),
      requireDefaults: (caller, ...start) => requireDefaults(plane, caller, ...start),
      // Launching yields the whole stored run, but callers in other modules get just its id, so
      // the record's shape stays private to this domain. Retrying below does the same.
      start: (caller, start) => ({ runId: launch(plane, caller, start).id }),
      canRetry: (scope, runId) => canRetryUnattended(plane, scope, runId),
      retry: (caller, runId) => ({ runId: retryUnattended(plane, caller, runId).id }),
      // The failure text is written in the locale stored with the run, not in that of whoever
      // reads it.
      whyFailed: (run) => whyFailed(plane, run)(createTranslator(run.locale)),
      // An id without a run gives an empty list rather than an error, so a caller can't tell a
      // missing run from one that awaits nobody.
      awaitedMembers(runId) {
        const run = findRun(plane, runId);
        return run ? awaitedMembers(plane, run) : [];
      },
      recordMissed: (start) => recordMissed(plane, start),
      // A run that can't be found counts as not having acted.
      hasActed(runId) {
        const run = findRun(plane, runId);
        return run !== undefined && hasActed(plane, run);
      },
      // Cancels what was started unattended for one orchestration and hasn't acted yet; runs that
      // have already acted are left to go on. The code travels with the cancellation, so the run
      // can tell why it ended without anybody having stopped it.
      endWaiting({ workspaceId, orchestrationId, of, code }) {
        const runs = selectRuns(
          plane,
          fragment`workspace_id = ${workspaceId} AND orchestration_id = ${orchestrationId} AND is_live = 1`,
        );
        // Without `of`, each run qualifies. With "calls" it takes trigger deliveries that came in
        // as webhooks, and with { scheduleId: "s1" } those whose sourceId is "s1". A run with
        // another kind of source matches neither of these two.
        const isMeant = ({ source, sourceId, isWebhook }: StoredRun) =>
          of === undefined ||
          (source === "TRIGGER_DELIVERY" &&
            (of === "calls" ? isWebhook === true : sourceId === of.scheduleId));
        // Runs with a parent are passed over here, since this ends only those at the top. hasActed
        // stands last because it needs the plane, whereas the other conditions just read the
        // record already loaded.
        for (const run of runs)
          if (run.isUnattended && !run.parentRunId && isMeant(run) && !hasActed(plane, run))
            plane.service(runEngine).cancel(run.id, "", code);
      },
      // Ends the unfinished runs of one source, whether or not they have acted, unlike endWaiting.
      // It passes no failure code, which the scheduler's contract reads as somebody having stopped
      // the run.
      cancel({ workspaceId }, sourceId, orchestrationId, runId) {
        const runs = selectRuns(
          plane,
          fragment`source_id = ${sourceId} AND workspace_id = ${workspaceId} AND record ->> 'endedAt' IS NULL`,
        );
        // An id that is left out falls back to the run's own and so matches itself. With no
        // orchestrationId and a runId of "r2", just the run "r2" is cancelled; with neither, all
        // unfinished runs of the source are.
        for (const run of runs)
          if (
            (orchestrationId ?? run.orchestrationId) === run.orchestrationId &&
            (runId ?? run.id) === run.id
          )
            plane.service(runEngine).cancel(run.id, "");
      },
    })),
    provide(flowNotices, notifyOfAgent),
    provide(executionObservers, (plane) => ({ source: { type, id } }) => {
      // Executions from other sources are reported here too, and their ids don't name runs, so the
      // type has to be checked before the id is used.
      if (type !== RUN_EXECUTION_SOURCE || !id) return;
      // Waking waits for the commit, because the engine must see the execution's new state as
      // stored, and a change that is rolled back must not move the run on.
      plane.afterCommit(() => plane.service(runEngine).wake(id));
    }),
    provide(standstillObservers, (plane) => ({ source: { type, id } }) => {
      // The same rule holds when an execution comes to a standstill: check the source first, wake
      // after the commit.
      if (type === RUN_EXECUTION_SOURCE && id) plane.afterCommit(() => plane.service(runEngine).wake(id));
    }),
    provide(jointApprovals, (plane) => (item) => approvalsBeside(plane, item)),
    provide(orchestrationRunsOfSource, (plane) => (scope, id) => runsOfSource(plane, scope, id)),
    provide(orchestrationRunFiles, (plane) => ({ id }) => {
      const run = findRun(plane, id);
      return run ? filesOfResult(plane, run) : [];
    }),
    provide(sourceOfFlow, (plane) => (id) => {
      // A run started by another run names that parent as its source, so following the sources
      // step by step climbs to the outermost run. Only there do the original source and its
      // isReadByOthers flag come out.
      const run = findRun(plane, id);
      if (!run) return undefined;
      const { parentRunId, source, sourceId, isReadByOthers } = run;
      return parentRunId
        ? { type: RUN_EXECUTION_SOURCE, id: parentRunId }
        : { type: source, id: sourceId, isReadByOthers };
    }),
    provide(strandedWork, (plane) => () => strandedApprovals(plane)),
    provide(orchestrationRunObservers, (plane) => (run) => notifyOfEnd(plane, run)),
    provide(expiredDataCleanup, (plane) => (scope, policy) => deleteExpiredRuns(plane, scope, policy)),
    provide(
      publishedVersionUse,
      ({ sql }) =>
        (_scope, snapshotId) =>
          sql.get`SELECT 1 FROM orchestration_runs WHERE record ->> 'graphId' = ${snapshotId} LIMIT 1` !==
          undefined,
    ),
    provide(fileOwnerKinds, (plane) => ({
      type: RUN_FILE_OWNER,
      maxBytes: MAX_RUN_FILE_BYTES,
      canRead: (caller, file) => canReadRunFile(plane, caller, file),
    })),
  ],
  start: (plane) => plane.service(runEngine).start(),
  handlers(plane) {
    // Handlers use the result without a null check, so a run that the caller may not see has to
    // stop the request inside this call.
    const visible = (caller: WorkspaceCaller, runId: string) => requireVisible(plane, caller, runId);
    const steering = createSteering(plane, plane.service(runEngine));
    return {
      listExecutableOrchestrationsV1: (caller) => listExecutable(plane, caller),
      authorizeOrchestrationFileUploadV1(caller, _tenant, _workspace, id, request) {
        // Both the orchestration's presence and the caller's right to use it are settled before an
        // upload is authorized. The owner id passed on is that of the orchestration, as no run is
        // named in this request.
        requireUsable(plane, caller, requirePresent(plane, caller, id));
        return authorizeUpload(plane, caller, { type: RUN_FILE_OWNER, id }, request);
      },
      startOrchestrationRunV1: (caller, _tenant, _workspace, id, body) =>
        presentStarted(plane, caller, startRequestedRun(plane, caller, id, body)),
      // nodeId is spread in last, so the node from the path wins over any nodeId that the body
      // carries.
      startOrchestrationNodeRunV1: (caller, _tenant, _workspace, id, nodeId, body) =>
        presentStarted(plane, caller, startRequestedRun(plane, caller, id, { ...body, nodeId })),
      // Takes the same way as an ordinary start; whatever makes it a debug run has to come in the
      // body.
      startOrchestrationDebugRunV1: (caller, _tenant, _workspace, id, body) =>
        presentStarted(plane, caller, startRequestedRun(plane, caller, id, body)),

      loadOrchestrationWorkspaceRunPage: (caller, _tenant, _workspace, request) =>
        pageRuns(plane, caller, request),
      getOrchestrationRunV1(caller, _tenant, _workspace, runId) {
        const run = visible(caller, runId);
        // Result files are listed for nobody but the person who started the run, and not before it
        // has completed. Other readers get the run without a `files` key, not with an empty list.
        const hasFiles = run.status === "COMPLETED" && run.startedBy === caller.actorId;
        return { ...presentRun(plane, caller, run), ...(hasFiles && { files: filesForStarter(plane, run) }) };
      },
      // A request that led to no run is answered with an empty object, so a client can ask about
      // it without handling an error.
      loadOrchestrationRunForRequest: (caller, _tenant, _workspace, { requestId = "" }) => {
        const run = runOfRequest(plane, caller, requestId);
        return run ? { runId: run.id } : {};
      },
      loadOrchestrationRunSource(caller, _tenant, _workspace, runId) {
        const { source, sourceId } = requireRun(plane, caller, runId);
        return { type: source, ...(sourceId && { id: sourceId }) };
      },
      listOrchestrationRunEvents: (caller, _tenant, _workspace, runId, request) =>
        listEvents(plane, visible(caller, runId), request),
      // Lets a client poll cheaply. With a sequence of 7, a knownRevision of "7" returns UNCHANGED
      // before the debug view is built, while "6" or none returns a full snapshot. A change that
      // should reach the debugger must therefore also change the run's sequence.
      loadOrchestrationRunDebugUpdate(caller, _tenant, _workspace, runId, { knownRevision }) {
        const run = visible(caller, runId);
        // Turned into a string because the comparison is strict and the client sends back the
        // revision it was given as text.
        const revision = String(run.sequence);
        if (knownRevision === revision) return { kind: "UNCHANGED", runId, revision };
        return { kind: "SNAPSHOT", revision, debug: debugView(plane, caller, run) };
      },
      debugOrchestrationRunV1(caller, _tenant, _workspace, runId) {
        const { run, bindings, nodes } = debugView(plane, caller, visible(caller, runId));
        // The default comes before the spread, so a node's own endedAt replaces it. A node without
        // that key shows the time of the run's last update instead.
        return { run, bindings, nodes: nodes.map((node) => ({ endedAt: run.updatedAt, ...node })) };
      },
      loadOrchestrationLoopRuns: (caller, _tenant, _workspace, runId, nodeId, request) =>
        pageIterations(plane, caller, visible(caller, runId), nodeId, request),

      pauseOrchestrationRunV1: (caller, _tenant, _workspace, runId) =>
        presentRun(plane, caller, steering.pause(caller, runId)),
      resumeOrchestrationRunV1: (caller, _tenant, _workspace, runId) =>
        presentRun(plane, caller, steering.resume(caller, runId)),
      cancelOrchestrationRunV1: (caller, _tenant, _workspace, runId, { reason }) =>
        presentRun(plane, caller, steering.cancel(caller, runId, reason)),
      stepOrchestrationRun: (caller, _tenant, _workspace, runId) =>
        presentRun(plane, caller, steering.step(caller, runId)),
      skipOrchestrationRunNode: (caller, _tenant, _workspace, runId, nodeId) =>
        presentRun(plane, caller, steering.skip(caller, runId, nodeId)),
      loadOrchestrationRetryV1(caller, _tenant, _workspace, runId, nodeId) {
        // The right to edit is checked before the run is looked up. The answer names the nodes
        // that would act again, so that it can be shown before anything is retried.
        requireEditor(plane, caller);
        return { actingNodeIds: actingAgain(plane, requireRun(plane, caller, runId), nodeId) };
      },
      retryOrchestrationRunNode: (caller, _tenant, _workspace, runId, nodeId, request) =>
        presentRun(plane, caller, steering.retry(caller, runId, nodeId, request)),
      // The cast serves the type checker alone and validates nothing when it runs.
      configureOrchestrationRunDebug: (caller, _tenant, _workspace, runId, policy) =>
        steering.configure(caller, runId, policy as DebugRunPolicy & typeof policy),
      saveOrchestrationDebugTestCase: (caller, _tenant, _workspace, id, draft) =>
        saveTestCase(plane, caller, id, draft),
      // Asks for the caller's access to the run's details, not merely for a visible run as the
      // reading handlers do.
      evaluateOrchestrationDebugAssertions: (caller, _tenant, _workspace, runId, { assertions }) =>
        evaluateAssertions(plane, requireDetails(plane, caller, runId), assertions),

      issueOrchestrationCallback: (caller, _tenant, _workspace, runId, nodeId, { expiresInSeconds }) =>
        steering.issueCallback(caller, runId, nodeId, expiresInSeconds),
      // The caller is ignored and no workspace is given, so steering has just the authorization
      // value to judge the answer by, next to the run and node ids.
      deliverOrchestrationCallbackV1: (_caller, runId, nodeId, authorization, answer) =>
        steering.receiveCallback(runId, nodeId, authorization, answer),
      // The task is addressed by its work item, so steering has to find the run that belongs to
      // it.
      answerOrchestrationTaskV1: (caller, _tenant, _workspace, workItemId, { response }) =>
        steering.answerTask(caller, workItemId, response),

      listLocalMcpRunsV1: (caller) => ({ runIds: steering.runsWithCalls(caller) }),
      declineLocalMcpCallV1: (caller, _tenant, _workspace, runId, call) =>
        steering.decline(caller, runId, call),
      listHeldLocalMcpCallsV1: (caller, _tenant, _workspace, runId) => ({
        calls: steering.heldCalls(caller, runId),
      }),
      decideLocalMcpCallV1: (caller, _tenant, _workspace, runId, decision) =>
        steering.decideCall(caller, runId, decision),
      listPendingLocalMcpCallsV1: (caller, _tenant, _workspace, runId) =>
        steering.pendingCalls(caller, runId),
      deliverLocalMcpResultV1: (caller, _tenant, _workspace, runId, result) =>
        steering.deliver(caller, runId, result),
    };
  },
});
