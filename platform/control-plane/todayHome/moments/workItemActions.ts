/*
 * Lets a member create a work item from a moment, or continue an existing one, and hand it to an
 * executor. The choice functions supply pages to pick from. previewAction resolves a draft and
 * puts a digest on the outcome; submitAction resolves the draft again and lets carryOut write only
 * if both digests agree. A carried-out submission leaves a row that links post and work item, and
 * the history, execution and file reads start from it. Work items are looked up for the caller on
 * each read, so the row holds just their id.
 */
import { hash } from "node:crypto";
import { TERMINAL_EXECUTION_STATES, type ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import type { OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import type { MomentsPage } from "@corvane/client-sdk/todayHome/moments/fields.ts";
import type {
  MomentExecutorType,
  TodayMomentAttachmentChoice,
  TodayMomentExecutorChoice,
  TodayMomentWorkItemAction,
  TodayMomentWorkItemActionDraft,
  TodayMomentWorkItemActionHistory,
  TodayMomentWorkItemActionPreview,
  TodayMomentWorkItemActionSubmission,
  TodayMomentWorkItemChoice,
  TodayMomentWorkItemExecution,
  TodayMomentWorkItemFiles,
} from "@corvane/client-sdk/todayHome/moments/workItemActions.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { isInactiveWorkStatus } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { holdsWords, nameMatchesQuery } from "@corvane/localization/nameSearch.ts";
import { agentDirectory, squadAccess } from "../../agents/services.ts";
import { executionQueue } from "../../executions/services.ts";
import { newId } from "../../ids.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { requestIntentDigest } from "../../runtimeIdentity/digests.ts";
import { originAssertions } from "../../runtimeIdentity/services.ts";
import { fragment, type Row } from "../../storage/fragments.ts";
import { idempotent } from "../../storage/idempotency.ts";
import { pageByNumber, parseCount, parsePageSize, type NumberedPageRequest } from "../../storage/paging.ts";
import { workItemRecords, type WorkItem } from "../../workItems/services.ts";
import { listMemberNames } from "../../workspaces/membership.ts";
import { announceTodayChange, memberAudience } from "../changes.ts";
import { iso, momentDigest, requireMoment } from "./store.ts";

/** Work items that come of a moment. The member confirms exactly what the preview has shown. */

type Search = NumberedPageRequest & { readonly search?: string | undefined };

/**
 * Pages a list that is already in memory. A page of 0 becomes 1; page 3 with size 20 takes the
 * entries 40 to 59. A page past the end is empty but still carries the right total.
 */
function slicePage<Item>(all: readonly Item[], request: NumberedPageRequest): MomentsPage<Item> {
  const page = parseCount(request.page, "page") || 1;
  const pageSize = parsePageSize(request.pageSize);
  return { items: all.slice((page - 1) * pageSize, page * pageSize), total: all.length, page, pageSize };
}

/**
 * Copies just these four fields, so versions and assignees stay out of responses. The result also
 * enters the preview digest: a field added here changes the digest of previews already handed out
 * for continued items.
 */
const toChoice = ({ id, identifier, title, status }: WorkItem): TodayMomentWorkItemChoice => ({
  id,
  identifier,
  title,
  status,
});

export function workItemChoices(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  { search = "", ...request }: Search,
): MomentsPage<TodayMomentWorkItemChoice> {
  // Called for its 404 alone: without the moment there are no choices to show.
  requireMoment(plane, caller, postId);
  const { items, ...page } = plane.service(workItemRecords).choices(caller, search, request);
  return { ...page, items: items.map(toChoice) };
}

/** Whoever the member may hand work to: agents first. */
function executorsOf(plane: ControlPlane, caller: WorkspaceCaller): TodayMomentExecutorChoice[] {
  // previewAction searches this same list, so an executor who isn't offered to the member can't be
  // submitted either. Agents are limited to those the caller may run; squads and members are taken
  // as listed.
  const directory = plane.service(agentDirectory);
  const choice = (
    type: MomentExecutorType,
    { id, name }: { readonly id: string; readonly name: string },
  ) => ({
    type,
    id,
    name,
  });
  return [
    ...directory
      .list(caller)
      .filter(({ id }) => directory.mayRun(caller, id))
      .map((worker) => choice(worker.workerKind, worker)),
    ...plane
      .service(squadAccess)
      .list(caller)
      .map((squad) => choice("SQUAD", squad)),
    ...listMemberNames(plane, caller.workspaceId).map((member) => choice("MEMBER", member)),
  ];
}

export function executorChoices(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  { search = "", ...request }: Search,
): MomentsPage<TodayMomentExecutorChoice> {
  requireMoment(plane, caller, postId);
  // Filtering comes before paging, so the total counts the matches and not all executors. An empty
  // search keeps everybody.
  const matching = executorsOf(plane, caller).filter(
    ({ name }) => search === "" || nameMatchesQuery(name, search),
  );
  return slicePage(matching, request);
}

/**
 * These fields go both to the picker and into the preview digest, so a renamed file makes an
 * earlier preview outdated.
 */
const attachmentsOf = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
): TodayMomentAttachmentChoice[] =>
  plane
    .service(workItemRecords)
    .files(caller, item)
    .map(({ id, fileName, mediaType, length }) => ({ id, fileName, mediaType, length }));

export function attachmentChoices(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  targetId: string,
  { search = "", ...request }: Search,
): MomentsPage<TodayMomentAttachmentChoice> {
  requireMoment(plane, caller, postId);
  const item = plane.service(workItemRecords).get(caller, targetId);
  const matching = attachmentsOf(plane, caller, item).filter(({ fileName }) => holdsWords(fileName, search));
  return slicePage(matching, request);
}

export function previewAction(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  draft: TodayMomentWorkItemActionDraft,
): TodayMomentWorkItemActionPreview {
  const moment = requireMoment(plane, caller, postId);
  const wanted = draft.executor;
  // The executor is taken from the list and not from the draft, so the name shown and digested is
  // the current one and not what the client sent. A draft without an executor is fine.
  const executor =
    wanted && executorsOf(plane, caller).find(({ type, id }) => type === wanted.type && id === wanted.id);
  if (wanted && !executor) throw new ApiError(404, "TODAY_MOMENT_EXECUTOR_NOT_FOUND");
  // carryOut makes the same getForWrite call, so an item the member may not change is refused at
  // the preview already.
  const item =
    draft.type === "CONTINUE"
      ? plane.service(workItemRecords).getForWrite(caller, draft.targetId)
      : undefined;
  const chosen = draft.type === "CONTINUE" ? draft.attachmentIds : [];
  const attachments = item ? attachmentsOf(plane, caller, item).filter(({ id }) => chosen.includes(id)) : [];
  // An id that isn't among the item's files leaves fewer attachments than ids. The same holds for
  // an id given twice: two ids find one file, which also ends as a 404.
  if (attachments.length !== chosen.length) throw new ApiError(404, "FILE_NOT_FOUND");
  // startsWork is true for agents and squads; a member is assigned but nothing is run for them.
  const shown = present({
    type: draft.type,
    title: draft.type === "CREATE" ? draft.title : (item?.title ?? ""),
    text: draft.type === "CREATE" ? draft.description : draft.comment,
    target: item && toChoice(item),
    executor,
    startsWork: executor !== undefined && executor.type !== "MEMBER",
    attachments,
  });
  // The item's version and the moment's digest are included though the preview doesn't show them,
  // so a change to either between preview and submission is noticed. Likes and saves aren't part
  // of the moment's digest and don't disturb it.
  const seen = [shown, item?.version, momentDigest(plane, moment)];
  return { previewDigest: hash("sha256", JSON.stringify(seen)), ...shown };
}

/**
 * What the row keeps as JSON. The work item is absent because toAction adds it on each read.
 */
type StoredAction = Pick<TodayMomentWorkItemAction, "id" | "postId" | "type" | "executor" | "createdAt">;

function toAction(plane: ControlPlane, caller: WorkspaceCaller, row: Row): TodayMomentWorkItemAction {
  // If the caller can't find the item any more, the action is still returned, only without
  // workItem.
  const item = plane.service(workItemRecords).find(caller, row["work_item_id"] as string);
  const action = JSON.parse(row["action"] as string) as StoredAction;
  return { ...action, ...(item && { workItem: toChoice(item) }) };
}

/** The work item that the draft makes or continues; agents start at once. */
function carryOut(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  draft: TodayMomentWorkItemActionDraft,
  startsWork: boolean,
  runtimeId: string | undefined,
): WorkItem {
  const records = plane.service(workItemRecords);
  const { executor } = draft;
  if (draft.type === "CREATE") {
    const { title, description, userTexts } = draft;
    // A new item has the executor as its sole assignee, or none at all.
    const assignees = executor ? [executor] : [];
    const item = records.create(caller, { title, description, userTexts, assignees });
    if (startsWork) records.start(caller, item, { runtimeId });
    return item;
  }
  const { targetId, comment, userText, attachmentIds } = draft;
  const target = records.getForWrite(caller, targetId);
  // The comment is added whether or not there is an executor; without one, continuing an item
  // consists of just this comment and its attachments.
  records.comment(caller, target, { text: comment, userText }, attachmentIds);
  if (!executor) return target;
  // Existing assignees stay. With A assigned and B chosen the item gets A and B; with A chosen the
  // list isn't touched.
  const isAssigned = target.assignees.some(({ id }) => id === executor.id);
  const item = records.update(caller, target, {
    ...(!isAssigned && { assignees: [...target.assignees, executor] }),
    ...(startsWork && isInactiveWorkStatus(target.status) && { status: "TODO" as const }),
  });
  // Starts from the updated item, not from the earlier target, with the comment as the instruction
  // and the same attachments as input.
  if (startsWork)
    records.start(caller, item, { runtimeId, instruction: comment, inputFileIds: attachmentIds });
  return item;
}

export function submitAction(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  post: string,
  { draft, clientRequestId, previewDigest }: TodayMomentWorkItemActionSubmission,
  assertion: OriginAssertion | undefined,
): TodayMomentWorkItemAction {
  const { id: postId } = requireMoment(plane, caller, post);
  const id = idempotent(
    plane,
    {
      actorId: caller.actorId,
      operation: "submitTodayMomentWorkItemActionV1",
      key: clientRequestId,
      input: [postId, draft, previewDigest],
    },
    () => {
      // The draft is resolved anew because item, files, executors or moment may have changed since
      // the member looked. A difference ends here, before anything is written.
      const preview = previewAction(plane, caller, postId, draft);
      if (preview.previewDigest !== previewDigest)
        throw new ApiError(409, "TODAY_MOMENT_WORK_ITEM_PREVIEW_CHANGED");
      const { type, executor, startsWork } = preview;
      // The order of these entries is part of the digest, so whoever produces the assertion has to
      // list the same values in the same order.
      const intent = [
        "TODAY_MOMENT_WORK_ITEM_SUBMIT",
        caller.workspaceId,
        postId,
        clientRequestId,
        previewDigest,
      ];
      // consume is also called without an assertion when work is to start, which leaves it to that
      // service to decide. An assertion that was sent is consumed even if nothing starts. If
      // neither applies, no runtime is passed on.
      const desktop =
        startsWork || assertion
          ? plane.service(originAssertions).consume(caller, assertion, requestIntentDigest(intent))
          : undefined;
      // Its executions are those that were created from here on.
      const time = plane.now();
      const item = carryOut(plane, caller, draft, startsWork, desktop?.logicalRuntimeId);
      const action: StoredAction = present({ id: newId(), postId, type, executor, createdAt: iso(time) });
      // The time is stored twice: as ISO text within the JSON for display and as a number in its
      // own column, which executionsOf uses as its lower bound.
      plane.sql.run`INSERT INTO today_moment_item_actions
        VALUES (${action.id}, ${postId}, ${item.id}, ${JSON.stringify(action)}, ${time})`;
      announceTodayChange(plane, memberAudience(caller), "moments");
      return action.id;
    },
  );
  // Read outside the idempotent part, so a repeated submission returns the first action with its
  // work item as it is now.
  return readAction(plane, caller, postId, id);
}

/**
 * The row is matched by action and by post, after the post has been found to be the caller's. Both
 * readAction and executionsOf rely on this check.
 */
function requireActionRow(plane: ControlPlane, caller: WorkspaceCaller, post: string, id: string): Row {
  const { id: postId } = requireMoment(plane, caller, post);
  const row = plane.sql.get`SELECT * FROM today_moment_item_actions WHERE id = ${id} AND post_id = ${postId}`;
  if (!row) throw new ApiError(404, "TODAY_MOMENT_WORK_ITEM_ACTION_NOT_FOUND");
  return row;
}

export const readAction = (plane: ControlPlane, caller: WorkspaceCaller, postId: string, id: string) =>
  toAction(plane, caller, requireActionRow(plane, caller, postId, id));

export function listActions(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  post: string,
  request: NumberedPageRequest,
): TodayMomentWorkItemActionHistory {
  // The history query knows only the post id, so this has to come first.
  const { id } = requireMoment(plane, caller, post);
  const select = fragment`SELECT * FROM today_moment_item_actions WHERE post_id = ${id} ORDER BY id DESC`;
  const { items, ...page } = pageByNumber(plane, select, request);
  return { ...page, items: items.map((row) => toAction(plane, caller, row)) };
}

function executionsOf(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  id: string,
): ExecutionRecord[] {
  // An action that doesn't exist is a 404, while a known action whose item is hidden gives an
  // empty list.
  const row = requireActionRow(plane, caller, postId, id);
  const { workspaceId, actorId } = caller;
  const workItemId = row["work_item_id"] as string;
  // The item may have been hidden from the member since.
  if (!plane.service(workItemRecords).find(caller, workItemId)) return [];
  // Executions are matched by item and time, not by action id. Those that a later action starts on
  // the same item therefore appear here too, up to 50 in all.
  const createdSince = row["created_at"] as number;
  return plane
    .service(executionQueue)
    .list({ workspaceId, workItemId, visibleTo: actorId, createdSince }, 50);
}

export const readExecution = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  actionId: string,
): TodayMomentWorkItemExecution => ({ actionId, executions: executionsOf(plane, caller, postId, actionId) });

export const listActionFiles = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  actionId: string,
  request: NumberedPageRequest,
): TodayMomentWorkItemFiles => {
  // Only executions that have ended contribute files; those still running are left out until they
  // reach a terminal state.
  const ids = executionsOf(plane, caller, postId, actionId)
    .filter(({ state }) => (TERMINAL_EXECUTION_STATES as readonly string[]).includes(state))
    .map(({ id }) => id);
  const { files } = plane.service(executionQueue).results(ids.toReversed());
  // Files are regrouped in the order of the executions. With ids e2, e1 and files a of e1 and b of
  // e2, the result is b, a; within one execution the order of the files is kept.
  const latestFirst = ids.flatMap((id) => files.filter(({ ownerId }) => ownerId === id));
  return slicePage(latestFirst, request);
};
