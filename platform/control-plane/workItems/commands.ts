/*
 * Carries out three commands on a work item: patching it, recording a person's decision on it and
 * duplicating it. Each turns its input into a change and leaves the storing to createItem,
 * updateItem or writeItem. The functions open no transaction themselves, though each makes several
 * writes or calls that belong together. Checks that can refuse a patch's origin or a decision run
 * before the item is written.
 */
import type { WorkItemUpdateBody } from "@corvane/client-sdk/controlPlane/operations/workItems.ts";
import { updateStartsExecution, workItemUpdateIntent } from "@corvane/client-sdk/workItems/intents.ts";
import {
  MAX_WORK_TITLE,
  type HumanDecision,
  type WorkActor,
} from "@corvane/client-sdk/workItems/vocabulary.ts";
import { descriptionTextKind } from "@corvane/client-sdk/text/textKind.ts";
import { workspaceRedaction } from "../desensitization/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { requestIntentDigest } from "../runtimeIdentity/digests.ts";
import { originAssertions } from "../runtimeIdentity/services.ts";
import { addEntry, callerActor } from "./activity.ts";
import { copyAttachments } from "./files/versions.ts";
import { partInRequest } from "./requests.ts";
import { startItem } from "./runs/start.ts";
import type { WorkItem, WorkItemChange } from "./services.ts";
import { currentTime, findItem } from "./store.ts";
import { userTextsOf } from "./userTexts.ts";
import { createItem, requireAssignable, updateItem, writeItem } from "./writes.ts";

export function patchItem(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  current: WorkItem,
  body: WorkItemUpdateBody,
): WorkItem {
  const {
    assignee,
    assignees,
    clearAssignee,
    clearParent,
    clearStartDate,
    clearDueDate,
    originAssertion,
    ...fields
  } = body;
  // Judged against the item as it was before the update, since whether the change starts work
  // depends on the state it leaves.
  const starts = updateStartsExecution(current, body);
  // Includes the current version, so an intent computed for version 4 of the item does not match
  // one for version 5.
  const digest = workItemUpdateIntent(
    requestIntentDigest,
    caller.workspaceId,
    current.id,
    current.version,
    body,
  );
  const desktop =
    starts || originAssertion
      ? plane.service(originAssertions).consume(caller, originAssertion, digest)
      : undefined;
  // Clearing wins over both forms of assignment, and the list wins over the single assignee, which
  // is wrapped into a list. With none of them given, assignees is undefined. The other clear flags
  // become an explicit null that overrides a value in the same body.
  const item = updateItem(plane, caller, current, {
    ...fields,
    assignees: clearAssignee ? [] : (assignees ?? (assignee && [assignee])),
    ...(clearParent && { parentId: null }),
    ...(clearStartDate && { startDate: null }),
    ...(clearDueDate && { dueDate: null }),
  });
  // Comes after the update so that the start sees the new assignees and status.
  if (starts) startItem(plane, caller, item, { runtimeId: desktop?.logicalRuntimeId });
  return item;
}

export function decide(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  current: WorkItem,
  decision: HumanDecision,
  comment: string | undefined,
): WorkItem {
  const part = partInRequest(caller, current);
  // Whoever has no part in the request gets the same 409 as for a decision that is no longer
  // pending. Those with a part other than "asked" get 403.
  if (!part || current.humanDecision?.status !== "PENDING")
    throw new ApiError(409, "WORK_HUMAN_DECISION_NOT_PENDING");
  if (part !== "asked") throw new ApiError(403, "WORK_AUTHORIZATION_DENIED");
  addEntry(plane, current, callerActor(plane, caller), "HUMAN_DECISION_RECORDED", decision);
  // The item is done whichever decision was taken; the decision itself is kept in
  // humanDecision.status. Spreading the old value first keeps the question's other fields.
  return writeItem(plane, caller, current, {
    status: "DONE",
    awaitedActorIds: null,
    answeredBy: caller.actorId,
    humanDecision: {
      ...current.humanDecision,
      status: decision,
      comment,
      decidedBy: caller.actorId,
      decidedAt: currentTime(plane),
    },
  });
}

function mayAssign(plane: ControlPlane, caller: WorkspaceCaller, assignee: WorkActor): boolean {
  try {
    requireAssignable(plane, caller, assignee);
    return true;
  } catch (failure) {
    // Only a refusal means "may not assign". Any other failure is passed on, so a broken lookup
    // cannot silently strip the copy of its assignees.
    if (failure instanceof ApiError) return false;
    throw failure;
  }
}

/** The copy waits in the backlog, so its agents start when somebody moves it on. */
export function duplicateItem(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  source: WorkItem,
  suffix: string,
): WorkItem {
  const { description, priority, acceptanceCriteria, parentId, startDate, dueDate, isConfidential } = source;
  // The title is cut to leave room for a space and the suffix: with a limit of 100 and the suffix
  // "copy", at most 95 units of it remain. toWellFormed replaces half a surrogate pair left by the
  // cut. The parent is kept only if the caller can find it, and assignees only if the caller may
  // assign them, so a copy can have fewer than its source.
  const copied: WorkItemChange & Pick<WorkItem, "title"> = {
    title: `${source.title.slice(0, MAX_WORK_TITLE - suffix.length - 1).toWellFormed()} ${suffix}`,
    status: "BACKLOG",
    description,
    descriptionKind: descriptionTextKind(source),
    priority,
    acceptanceCriteria,
    userTexts: userTextsOf(plane, caller, source),
    parentId: parentId && findItem(plane, caller, parentId)?.id,
    startDate,
    dueDate,
    isConfidential,
    // Files that are added to the copy are to be redacted, too.
    desensitizationEnabled: source.desensitizationEnabled && plane.service(workspaceRedaction)(caller),
    assignees: source.assignees.filter((assignee) => mayAssign(plane, caller, assignee)),
  };
  const copy = createItem(plane, caller, copied, source);
  // Labels and attachments need the copy's id, so they follow its creation.
  plane.sql
    .run`INSERT INTO work_item_labels SELECT ${copy.id}, label_id FROM work_item_labels WHERE work_item_id = ${source.id}`;
  copyAttachments(plane, caller, source, copy);
  return copy;
}
