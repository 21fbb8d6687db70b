/*
 * Ties execution requests to the queue, the store and the background upkeep that moves executions
 * on without a request. Handlers first check what the caller may see or do, then read rows or hand
 * the attempt id to the queue service, which takes no part in those checks here. While the module
 * runs, one timer sweeps each second and a slower one looks for hindrances; an event subscription
 * feeds the sweep through a shared flag. The stop function must end both timers before downtime is
 * stored. Other modules reach the queue, downtime total, change observers and file rules through
 * the provided services.
 */
import {
  executionOperations,
  type RetryRequest,
} from "@corvane/client-sdk/controlPlane/operations/executions.ts";
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { MAX_OUTPUT_FILE_BYTES } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { executionRetryIntent } from "@corvane/client-sdk/workItems/intents.ts";
import { subscribeToEvents } from "../events/eventLog.ts";
import { fileOwnerKinds, fileReferences } from "../files/owners.ts";
import { requireNotFrozen } from "../governance/services.ts";
import { ApiError, controlPlaneModule, type Caller, type ControlPlane } from "../module.ts";
import { runPeriodically } from "../periodic.ts";
import { requestIntentDigest } from "../runtimeIdentity/digests.ts";
import { originAssertions, runtimeRegistry } from "../runtimeIdentity/services.ts";
import { provide, serviceKey } from "../services.ts";
import { fragment, type Row } from "../storage/fragments.ts";
import { pageByCursor, parseCount } from "../storage/paging.ts";
import { isVisible, requireOwn, requireVisible, visibleInTenant } from "./access.ts";
import { queueReasonOf } from "./computers.ts";
import { enqueueDirect } from "./directExecution.ts";
import { Downtime, downtimeMigrations } from "./downtime.ts";
import { forgetNoted, forgottenExecutionsMigration } from "./forgetting.ts";
import { listMessages } from "./messages.ts";
import { executionMigrations } from "./migrations.ts";
import { createExecutionQueue } from "./queue.ts";
import { judgeReplies, REPLY_HELD } from "./replyChecks.ts";
import { SANDBOX_RUNTIME_ID } from "./sandboxRuntime.ts";
import { downtime, executionObservers, executionQueue, OUTPUT_OWNER } from "./services.ts";
import {
  filterCondition,
  IS_UNFINISHED,
  isoTime,
  recordOf,
  requireExecution,
  selectExecutions,
} from "./store.ts";
import { stopForFormerMembers, timeOutOverdue } from "./transitions.ts";
import { createHindranceLooks, tellOfPause, tellRequester } from "./waitingNotices.ts";

const SWEEP_INTERVAL_MS = 1000;
const HINDRANCE_LOOK_MS = 60_000;
/**
 * This listing has no cursor, so rows past the cap are left out. Unfinished executions sort first,
 * which means finished ones are dropped before them.
 */
const MAX_LISTED = 1000;

/**
 * Not exported, so other modules can't get at the keeper itself; they get its total through the
 * downtime service.
 */
const downtimeKeeper = serviceKey<Downtime>("downtime keeper");

/**
 * Starts the timers and the event subscription, and returns the function that ends them.
 */
function startSweeping(plane: ControlPlane) {
  const keeper = plane.service(downtimeKeeper);
  const stopped = new AbortController();
  // One that left just before the last stop is found by the first sweep.
  let hasMemberLeft = true;
  // The listener does little itself: a departure just raises the flag, and the costlier search for
  // former members' executions waits for the next sweep. However many members leave between two
  // sweeps, one search covers them.
  const unsubscribe = subscribeToEvents(plane, ({ envelope }) => {
    hasMemberLeft ||= envelope.eventType === "WorkspaceMemberLeft";
    // Judging starts at once here instead of waiting up to a second. The sweep makes the same
    // call, so replies that were held without this listener hearing of it still get their turn.
    if (envelope.eventType === REPLY_HELD) judgeReplies(plane, stopped.signal);
  });
  const stop = runPeriodically(SWEEP_INTERVAL_MS, () => {
    keeper.total();
    judgeReplies(plane, stopped.signal);
    timeOutOverdue(plane);
    if (hasMemberLeft) stopForFormerMembers(plane);
    // Cleared after the search, so if the search throws, the flag stays up for a later sweep.
    hasMemberLeft = false;
    forgetNoted(plane);
  });
  const stopLooking = runPeriodically(HINDRANCE_LOOK_MS, createHindranceLooks(plane));
  return async () => {
    // The order matters: the signal tells running judgements to end, no new event can start
    // another, and both timers have finished before the keeper stores its state. Storing earlier
    // would let a last sweep touch the keeper afterwards.
    stopped.abort();
    unsubscribe();
    await Promise.all([stop(), stopLooking()]);
    keeper.store();
  };
}

/** What only the reader's own executions say. */
function computerNames(
  plane: ControlPlane,
  { actorId }: Pick<Caller, "actorId">,
  workspaceId: string,
): (execution: ExecutionRecord) => Pick<ExecutionRecord, "computer"> {
  // The registry is asked for the reader's own runtimes, so an execution on someone else's
  // computer finds no name in the map.
  const own = plane.service(runtimeRegistry).list(workspaceId, actorId);
  const names = new Map(own.map(({ logicalRuntimeId, displayName }) => [logicalRuntimeId, displayName]));
  return ({ runtimeId }) => {
    // A name helps just when there is a choice. With one runtime the result is {}, while with two,
    // an execution on the second gets that one's displayName.
    const computer = names.size > 1 ? names.get(runtimeId) : undefined;
    return computer === undefined ? {} : { computer };
  };
}

/**
 * Needs a row that includes due_at as well as the record. Records in other states come back
 * unchanged; a queued one is read again through requireExecution to work out its reason.
 */
function withQueueStatus(plane: ControlPlane, row: Row): ExecutionRecord {
  const record = recordOf(row);
  if (record.state !== "QUEUED") return record;
  // One that waits for its turn has no deadline yet.
  const dueAt = row["due_at"] as number | null;
  return {
    ...record,
    ...(dueAt !== null && { queueExpiresAt: isoTime(dueAt) }),
    queueReason: queueReasonOf(plane, requireExecution(plane, record.id)),
  };
}

/** A retry stays where its source ran; a re-execution moves between a desktop and the sandbox. */
function runAgain(
  plane: ControlPlane,
  caller: Caller,
  tenantId: string,
  attemptId: string,
  kind: "EXECUTION_RETRY" | "EXECUTION_REEXECUTE",
  body: RetryRequest,
): ExecutionRecord {
  // Using up the origin assertion and queueing the new attempt share one transaction, so a failed
  // retry doesn't leave one done without the other.
  return plane.transaction(() => {
    const { resultsReviewed, executionLocationOverride: override = "INHERIT", originAssertion } = body;
    const { record } = requireVisible(plane, caller, tenantId, attemptId, "MEMBER");
    const location = override === "INHERIT" ? record.executionBackend : override;
    // A retry must keep the location and a re-execution must change it. For example, INHERIT
    // yields the source's own location, which passes for EXECUTION_RETRY but is refused with a 400
    // for EXECUTION_REEXECUTE.
    if ((location === record.executionBackend) !== (kind === "EXECUTION_RETRY"))
      throw new ApiError(400, "REQUEST_INVALID", { field: "executionLocationOverride" });
    if (record.failureOperatorAction === "REVIEW_RESULTS" && !resultsReviewed) {
      throw new ApiError(409, "EXECUTION_RESULTS_REVIEW_REQUIRED");
    }
    // The digest covers the tenant, kind, attempt and body, and the assertion is consumed against
    // it.
    const digest = executionRetryIntent(requestIntentDigest, tenantId, kind, attemptId, body);
    const requester = { ...caller, tenantId, workspaceId: record.workspaceId };
    // The sandbox has a fixed runtime id and consumes no assertion. Otherwise the runtime comes
    // from the assertion, not from the source record.
    const runtimeId =
      location === "CLOUD_SANDBOX"
        ? SANDBOX_RUNTIME_ID
        : plane.service(originAssertions).consume(requester, originAssertion, digest).logicalRuntimeId;
    return plane.service(executionQueue).retry(requester, attemptId, runtimeId);
  });
}

export const executions = controlPlaneModule({
  name: "executions",
  operations: executionOperations,
  migrations: {
    ...executionMigrations,
    ...downtimeMigrations,
    "forget-executions": forgottenExecutionsMigration,
  },
  provides: [
    provide(downtimeKeeper, (plane) => new Downtime(plane)),
    provide(downtime, (plane) => () => plane.service(downtimeKeeper).total()),
    provide(executionQueue, createExecutionQueue),
    provide(
      executionObservers,
      (plane) =>
        (...changed) =>
          tellRequester(plane, ...changed),
    ),
    provide(fileOwnerKinds, (plane) => ({
      type: OUTPUT_OWNER,
      maxBytes: MAX_OUTPUT_FILE_BYTES,
      // The owner id of an output file is an execution id, so whoever may see the execution may
      // read its files.
      canRead: ({ actorId }, { ownerId }) =>
        isVisible(plane, requireExecution(plane, ownerId).record, actorId),
    })),
    provide(fileReferences, (plane) => ({
      // A file counts as in use while an unfinished execution has it as an input. One match
      // settles it, hence the LIMIT.
      isInUse: ({ id }) =>
        selectExecutions(
          plane,
          fragment`id IN (SELECT attempt_id FROM execution_inputs WHERE file_id = ${id}) AND ${IS_UNFINISHED} LIMIT 1`,
        ).length > 0,
    })),
  ],
  start: startSweeping,
  handlers: (plane) => {
    const queue = () => plane.service(executionQueue);
    return {
      enqueueExecutionV2: (caller, tenantId, body) => enqueueDirect(plane, caller, tenantId, body),

      listExecutionsV1: (caller, tenantId) =>
        selectExecutions(
          plane,
          fragment`${visibleInTenant(plane, caller, tenantId)} ORDER BY ${IS_UNFINISHED} DESC, position DESC LIMIT ${MAX_LISTED}`,
        ).map(({ record }) => record),

      // Access is enforced by the visibleTo condition in the query, not by a separate check.
      // States arrive as one comma-separated string, so "QUEUED,PAUSED" becomes a list of two.
      pageExecutionsV1: ({ actorId }, _tenantId, workspaceId, { cursor, limit, states, ...ids }) => {
        const { workItemId, workerId, runtimeId } = ids;
        const filter = { workspaceId, workItemId, workerId, runtimeId, visibleTo: actorId };
        const condition = filterCondition(plane, {
          ...filter,
          states: states ? states.split(",") : undefined,
        });
        const select = fragment`SELECT position, record, due_at FROM executions WHERE ${condition}`;
        // The select must keep position, which the cursor pages by, and due_at, which
        // withQueueStatus reads.
        const page = pageByCursor(plane, select, { keys: ["position"], descending: true }, { cursor, limit });
        const computerOf = computerNames(plane, { actorId }, workspaceId);
        const records = page.items.map((row) => withQueueStatus(plane, row));
        return { ...page, items: records.map((record) => ({ ...record, ...computerOf(record) })) };
      },

      // Unlike the paged listing, this asks for a queue reason whatever the state, and adds no
      // queueExpiresAt.
      getExecutionV1(caller, tenantId, attemptId) {
        const execution = requireVisible(plane, caller, tenantId, attemptId);
        const { record } = execution;
        const computer = computerNames(plane, caller, record.workspaceId)(record);
        return { ...record, ...computer, queueReason: queueReasonOf(plane, execution) };
      },

      listExecutionMessagesV1: (caller, tenantId, attemptId, afterSeq) => {
        const { record } = requireVisible(plane, caller, tenantId, attemptId);
        return listMessages(plane, record, parseCount(afterSeq, "afterSeq"), caller);
      },

      listExecutionFilesV1: (caller, tenantId, attemptId) => {
        // Called for its refusal alone: the queue's result lookup gets no caller and can't check
        // access.
        requireVisible(plane, caller, tenantId, attemptId);
        return queue().result(attemptId).files;
      },

      cancelExecutionV1: (caller, tenantId, attemptId, { reason }) => {
        requireVisible(plane, caller, tenantId, attemptId, "MEMBER");
        return queue().cancel(attemptId, reason, caller.actorId);
      },

      pauseExecutionV1: (caller, tenantId, attemptId) => {
        // Read before the pause, so the test below sees the earlier state. Pausing an execution
        // that is already paused, or asked to pause, sends no second notice.
        const { record } = requireVisible(plane, caller, tenantId, attemptId, "MEMBER");
        return plane.transaction(() => {
          const paused = queue().pause(attemptId);
          if (record.state !== "PAUSED" && !record.pauseRequested) tellOfPause(plane, paused, caller.actorId);
          return paused;
        });
      },

      resumeExecutionV1: (caller, tenantId, attemptId) => {
        // Resuming asks for the caller's own execution, where pausing and cancelling ask for
        // MEMBER access. A frozen workspace also blocks it.
        const { record } = requireOwn(plane, caller, tenantId, attemptId);
        requireNotFrozen(plane, record.workspaceId);
        return queue().resume(attemptId);
      },

      retryExecutionV1: (caller, tenantId, attemptId, body) =>
        runAgain(plane, caller, tenantId, attemptId, "EXECUTION_RETRY", body),

      reexecuteExecutionV1: (caller, tenantId, attemptId, body) =>
        runAgain(plane, caller, tenantId, attemptId, "EXECUTION_REEXECUTE", body),

      stopWorkItemExecutionsV1: (caller, tenantId, workItemId, { reason }) =>
        plane.transaction(() => ({
          cancelledAttemptIds: selectExecutions(
            plane,
            fragment`work_item_id = ${workItemId} AND ${IS_UNFINISHED} AND ${visibleInTenant(plane, caller, tenantId)}`,
          ).map(({ record }) => {
            // The query finds what the caller can see, which may be more than they can cancel. One
            // refusal throws and rolls back the whole transaction, so the work item's executions
            // are cancelled together or not at all.
            requireVisible(plane, caller, tenantId, record.id, "MEMBER");
            return queue().cancel(record.id, reason, caller.actorId).id;
          }),
        })),
    };
  },
});
