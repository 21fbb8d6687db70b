/*
 * Creates work items and starts the work on them, either at once or after the creator has added
 * files. A create request that defers its execution, or whose collaborators wait for attachments,
 * leaves a preparation under its creation key instead of starting. A later finalize request
 * repeats that key, is checked against the item as it then is, starts the work and stores its
 * result in the preparation. The same finalize operation also starts a single worker that has not
 * begun, whose key is derived from the item rather than stored. Both paths look for an earlier
 * start before they check the version, so that a repeated request does not start the work twice.
 */
import {
  workItemCreationOperations,
  type WorkItemCreateRequest,
  type WorkItemFinalization,
  type WorkItemFinalizeRequest,
} from "@corvane/client-sdk/controlPlane/operations/workItemCreation.ts";
import {
  requestedAssignees,
  requiresExecutionOrigin,
  workItemCreateIntent,
  workItemFinalizeIntent,
} from "@corvane/client-sdk/quickCreate/intents.ts";
import { CREATION_KEY_PATTERN } from "@corvane/client-sdk/quickCreate/preparation.ts";
import { isInactiveWorkStatus, type WorkActor } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { newId } from "../../ids.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { requestIntentDigest } from "../../runtimeIdentity/digests.ts";
import { originAssertions } from "../../runtimeIdentity/services.ts";
import { idempotent } from "../../storage/idempotency.ts";
import { isWorker } from "../presenter.ts";
import { requireChangeable } from "../requests.ts";
import { workItemRecords, type WorkItem, type WorkItemChange } from "../services.ts";
import { requireAssignable } from "../writes.ts";
import {
  attachmentDigest,
  describePreparation,
  loadPreparation,
  ownFiles,
  preparationsTable,
  savePreparation,
} from "./preparations.ts";
import { hasBegun, workerToStart } from "./unstarted.ts";

/**
 * Thrown when a finalize request does not fit: its key or assignee differs from the preparation's,
 * the attachments have changed, or a single worker is to start on an inactive item.
 */
const intentConflict = () => new ApiError(409, "WORK_EXECUTION_INTENT_CONFLICT");
const developmentInvalid = () => new ApiError(422, "WORK_DEVELOPMENT_INPUT_INVALID");

/** In a conversation the one agent works for the people, or else for the caller. */
function assignment(
  caller: WorkspaceCaller,
  assignees: readonly WorkActor[],
  isConversation = false,
): WorkItemChange {
  // Outside a conversation the assignees are taken as they are, and no executor is set.
  if (!isConversation) return { assignees };
  const people = assignees.filter(({ type }) => type === "MEMBER");
  const executor = assignees.find(isWorker);
  // Exactly one assignee may be something other than a member. A member and an agent pass (1
  // person, 2 - 1 = 1), and so does an agent alone (0 = 0), which makes the caller the assignee.
  // Two agents fail, since 0 is not 1.
  if (!executor || people.length !== assignees.length - 1)
    throw new ApiError(422, "WORK_CONVERSATION_EXECUTOR_REQUIRED");
  return {
    assignees: people.length > 0 ? people : [{ type: "MEMBER", id: caller.actorId }],
    conversationExecutorId: executor.id,
  };
}

/**
 * Makes the item first and then takes one of three ways: it saves a preparation, starts the work,
 * or leaves the item unstarted. The handler wraps the call, since a refusal after `records.create`
 * has to undo the new item too.
 */
function create(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  request: WorkItemCreateRequest,
  creationKey: string,
): WorkItem {
  // What is taken out here does not belong in the record. The assignee reaches it through
  // `assignment`, and the rest only steers the start.
  const {
    assignee: _assignee,
    conversationExecution,
    deferredExecution,
    development,
    executionLocationOverride: location,
    orchestrationEntryInput,
    originAssertion,
    ...fields
  } = request;
  const records = plane.service(workItemRecords);
  // The package is one of the item's files, and a new item has none.
  if (development) throw developmentInvalid();
  // The digest covers the whole request, so an assertion is consumed against exactly what is being
  // asked for. An assertion that is sent along is consumed even if the request doesn't require
  // one.
  const digest = workItemCreateIntent(requestIntentDigest, caller.workspaceId, request);
  const desktop =
    originAssertion || requiresExecutionOrigin(request)
      ? plane.service(originAssertions).consume(caller, originAssertion, digest)
      : undefined;
  const item = records.create(caller, {
    ...fields,
    ...assignment(caller, requestedAssignees(request) ?? [], conversationExecution),
  });

  const { workerIds = [], immediateExecution, attachmentsPending } = item.taskCollaboration ?? {};
  // The first collaborator stands for all of them: workers `a` and `b` give `a`. If either flag is
  // off or there are no workers, nobody is waited for on this account.
  const collaborator = immediateExecution && attachmentsPending ? workerIds[0] : undefined;
  const waiting =
    deferredExecution?.assignee ?? (collaborator && ({ type: "AGENT", id: collaborator } as const));
  // Waiting takes precedence over an immediate start, even if a desktop has signed the request.
  // Otherwise the work would begin without the files that are still to come.
  if (waiting) {
    savePreparation(plane, item, {
      creationKey,
      assignee: waiting,
      assigneeName: requireAssignable(plane, caller, waiting).name ?? "",
      conversationExecution: deferredExecution?.conversationExecution ?? false,
      executionLocationOverride: location,
      isCollaboration: !deferredExecution,
    });
  } else if (!isInactiveWorkStatus(item.status) && (desktop || location === "CLOUD_SANDBOX")) {
    // Reached only for an active item that has a desktop or the cloud sandbox to run in. Without
    // either, the item is created and stays unstarted.
    records.start(caller, item, { runtimeId: desktop?.logicalRuntimeId, location, orchestrationEntryInput });
  }
  return item;
}

/** Checks that the request fits the item as it is, and finds the desktop that has signed it. */
function admitStart(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  request: WorkItemFinalizeRequest,
) {
  const { development, originAssertion, executionLocationOverride: location } = request;
  const attachmentGenerationDigest = attachmentDigest(plane, item);
  // A request that names no digest accepts the attachments as they are. One that names a digest is
  // refused once a file was added, removed or replaced since the client read it.
  if ((request.attachmentGenerationDigest ?? attachmentGenerationDigest) !== attachmentGenerationDigest)
    throw intentConflict();
  if (development && !ownFiles(plane, item).some((file) => file.id === development.inputFileId))
    throw developmentInvalid();
  // An inactive item may still be finalized but gets no `start`. `finalize` then records the
  // result without starting anything, whereas `startWorker` refuses.
  const starts = !isInactiveWorkStatus(item.status);
  if (starts && !originAssertion && location !== "CLOUD_SANDBOX")
    throw new ApiError(403, "WORK_EXECUTION_ORIGIN_REQUIRED");
  const digest = workItemFinalizeIntent(requestIntentDigest, caller.tenantId, item.id, request);
  const desktop = originAssertion && plane.service(originAssertions).consume(caller, originAssertion, digest);
  const { orchestrationEntryInput } = request;
  const start = { runtimeId: desktop?.logicalRuntimeId, location, orchestrationEntryInput };
  return { attachmentGenerationDigest, start: starts ? start : undefined };
}

/** One that has not begun since it was put on the item. Repeating it starts nothing more. */
function startWorker(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  found: WorkItem,
  worker: WorkActor,
  request: WorkItemFinalizeRequest,
): WorkItemFinalization {
  const records = plane.service(workItemRecords);
  // This comes before the shortcut below, so that even a repeated request is answered only for a
  // caller who may change the item.
  requireChangeable(caller, found);
  // The key itself serves as the fact's id, so a repeat gets the same id although nothing is
  // stored for it.
  const begun = { workItemId: found.id, executionEntryFactId: request.creationKey };
  if (hasBegun(plane, found, worker))
    return { ...begun, attachmentGenerationDigest: attachmentDigest(plane, found) };
  // The version is passed on only now. A repeat still carries the version from before the first
  // start and has to reach the answer above.
  const item = records.getForWrite(caller, found.id, request.expectedVersion);
  const { attachmentGenerationDigest, start } = admitStart(plane, caller, item, request);
  if (!start) throw intentConflict();
  // `onlyId` keeps the start to this worker, as others on the item may be at work already or be
  // started by requests of their own.
  records.start(caller, item, { ...start, onlyId: worker.id });
  return { ...begun, attachmentGenerationDigest };
}

function finalize(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  request: WorkItemFinalizeRequest,
): WorkItemFinalization {
  const { creationKey, assignee, development } = request;
  const records = plane.service(workItemRecords);
  // Read without the expected version, because a repeat that is answered from the stored result
  // may carry an outdated one.
  const found = records.getForWrite(caller, id);
  const worker = workerToStart(found, creationKey);
  // A worker's key names that worker, but the assignee must agree as well. If it doesn't, the
  // request goes on to the preparation, whose key and assignee must both match.
  if (worker?.id === assignee.id) return startWorker(plane, caller, found, worker, request);
  const preparation = loadPreparation(plane, found);
  if (preparation?.creationKey !== creationKey || preparation.assignee.id !== assignee.id)
    throw intentConflict();
  if (found.createdBy !== caller.actorId) throw new ApiError(403, "WORK_AUTHORIZATION_DENIED");
  // A finished preparation answers with what it stored, before an assertion is consumed or the
  // item is changed again.
  if (preparation.result) return preparation.result;

  const current = records.getForWrite(caller, id, request.expectedVersion);
  const { attachmentGenerationDigest, start } = admitStart(plane, caller, current, request);
  const { taskCollaboration } = current;
  // The assignee is moved to the front and not listed twice: `[m, a]` finalized for `a` becomes
  // `[a, m]`.
  const others = current.assignees.filter((each) => each.id !== assignee.id);
  // For a collaboration the assignees stay untouched, since the preparation's assignee merely
  // stands for the collaborators. Clearing `attachmentsPending` ends their wait and must precede
  // the start, which is given the updated item.
  const item = records.update(caller, current, {
    ...(!preparation.isCollaboration &&
      assignment(caller, [assignee, ...others], request.conversationExecution)),
    taskCollaboration: taskCollaboration && { ...taskCollaboration, attachmentsPending: false },
  });
  if (start) records.start(caller, item, start);
  const result = { workItemId: item.id, executionEntryFactId: newId(), attachmentGenerationDigest };
  // The stored result is what turns a later request with this key into a mere repeat.
  savePreparation(plane, item, { ...preparation, development, result });
  return result;
}

export const workItemCreation = controlPlaneModule({
  name: "work-item-creation",
  dependsOn: ["work-items"],
  operations: workItemCreationOperations,
  migrations: { "create-work-preparations": preparationsTable },
  // An empty key counts as none: it skips the pattern and the idempotency record, and a new id
  // becomes the creation key. The client can still learn that id from the item's pending
  // preparation.
  handlers: (plane) => ({
    createWorkItem: (caller, request, key) => {
      if (key && !CREATION_KEY_PATTERN.test(key)) throw new ApiError(400, "REQUEST_INVALID");
      const action = () =>
        plane.service(workItemRecords).detail(caller, create(plane, caller, request, key || newId()));
      // The assertion is left out, so that a repeat which carries another one still has the same
      // input.
      const input = [caller.workspaceId, { ...request, originAssertion: undefined }];
      return key
        ? idempotent(plane, { actorId: caller.actorId, operation: "createWorkItem", key, input }, action)
        : plane.transaction(action);
    },
    getWorkItemExecutionPreparationV1: (caller, id) =>
      describePreparation(plane, caller, plane.service(workItemRecords).get(caller, id)),
    // One transaction holds the update, the start and the stored result, so a failure between them
    // doesn't leave an item that is half finalized.
    finalizeWorkItemExecutionV1: (caller, id, request) =>
      plane.transaction(() => finalize(plane, caller, id, request)),
  }),
});
