/*
 * Keeps the work actions of a moment through their three steps: createWorkAction stores a draft,
 * bindWorkAction ties it to one desktop execution and turn, and reportWorkResult ends it and adds
 * a comment to the post. An action is one JSON value that requireAction reads and save overwrites
 * whole, so binding and reporting do both within a transaction. A step repeated with the same data
 * gives back the stored action.
 */
import type { MomentsPage } from "@corvane/client-sdk/todayHome/moments/fields.ts";
import type {
  TodayMomentsWorkAction,
  TodayMomentsWorkResultStatus,
} from "@corvane/client-sdk/todayHome/moments/posts.ts";
import type {
  TodayMomentsDesktopWorkResult,
  TodayMomentsWorkActionBinding,
  TodayMomentsWorkActionDraft,
} from "@corvane/client-sdk/todayHome/moments/work.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { requireReadableFile } from "../../files/fileStore.ts";
import type { FileReferences } from "../../files/owners.ts";
import { newId } from "../../ids.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import { idempotent } from "../../storage/idempotency.ts";
import { pageByNumber, type NumberedPageRequest } from "../../storage/paging.ts";
import { announceTodayChange, memberAudience } from "../changes.ts";
import { addComment } from "./comments.ts";
import { iso, requireMoment } from "./store.ts";

/** Work that the companion does about a moment, in a conversation on the member's desktop. */

function requireAction(plane: ControlPlane, caller: WorkspaceCaller, postId: string, actionId: string) {
  // Ownership is checked on the post, and the action must belong to that post; an action id from
  // another post gives the same 404 as an unknown one.
  const { id } = requireMoment(plane, caller, postId);
  const row = plane.sql.get`SELECT action FROM today_moment_work WHERE id = ${actionId} AND post_id = ${id}`;
  if (!row) throw new ApiError(404, "TODAY_MOMENT_WORK_ACTION_NOT_FOUND");
  return JSON.parse(row["action"] as string) as TodayMomentsWorkAction;
}

/**
 * Inserts a new action or replaces the JSON of an existing one. The change is announced here, so
 * callers needn't do it themselves.
 */
function save(plane: ControlPlane, caller: WorkspaceCaller, action: TodayMomentsWorkAction) {
  plane.sql
    .run`INSERT INTO today_moment_work VALUES (${action.id}, ${action.postId}, ${JSON.stringify(action)})
    ON CONFLICT (id) DO UPDATE SET action = excluded.action`;
  announceTodayChange(plane, memberAudience(caller), "moments");
  return action;
}

export function createWorkAction(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  post: string,
  { clientRequestId, prompt, userText, locale }: TodayMomentsWorkActionDraft,
): TodayMomentsWorkAction {
  const { id: postId } = requireMoment(plane, caller, post);
  // The idempotent part yields only the id. The action is read afresh below, so a repeated request
  // sees its present state, which may be running or finished by then.
  const id = idempotent(
    plane,
    {
      actorId: caller.actorId,
      operation: "createTodayMomentWorkActionV1",
      key: clientRequestId,
      input: [postId, prompt, locale],
    },
    () => {
      const createdAt = iso(plane.now());
      const action = { id: newId(), postId, prompt, userText, locale, files: [] };
      return save(plane, caller, { ...action, createdAt, updatedAt: createdAt, status: "draft" }).id;
    },
  );
  return requireAction(plane, caller, postId, id);
}

export function listWorkActions(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  request: NumberedPageRequest,
): MomentsPage<TodayMomentsWorkAction> {
  // The select below filters by post id alone, so this check is what keeps other members' actions
  // out.
  const { id } = requireMoment(plane, caller, postId);
  const select = fragment`SELECT action FROM today_moment_work WHERE post_id = ${id} ORDER BY id DESC`;
  const { items, ...page } = pageByNumber(plane, select, request);
  return {
    ...page,
    items: items.map((row) => JSON.parse(row["action"] as string) as TodayMomentsWorkAction),
  };
}

/**
 * A draft has no origin yet and therefore is bound to nothing, which makes a result reported for a
 * draft a conflict.
 */
const isBoundTo = (
  { origin, executionRef, turnSequence }: TodayMomentsWorkAction,
  binding: Pick<TodayMomentsWorkActionBinding, "executionRef" | "turnSequence">,
) => origin === "desktop" && executionRef === binding.executionRef && turnSequence === binding.turnSequence;

const conflict = () => new ApiError(409, "TODAY_MOMENT_WORK_ACTION_BOUND");

/** An action is done once, in one conversation. */
export const bindWorkAction = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  actionId: string,
  binding: TodayMomentsWorkActionBinding,
): TodayMomentsWorkAction =>
  plane.transaction(() => {
    const action = requireAction(plane, caller, postId, actionId);
    // Any later status counts as bound, finished ones included. The same execution and turn get
    // the action back; another pair gets a 409.
    if (action.status !== "draft") {
      if (!isBoundTo(action, binding)) throw conflict();
      return action;
    }
    // Only desktops work on moments here.
    if (binding.origin !== "desktop") throw new ApiError(400, "TODAY_MOMENTS_REQUEST_INVALID");
    // Status and time stand after the spread binding, so they win over fields of the same name in
    // it.
    return save(plane, caller, { ...action, ...binding, status: "running", updatedAt: iso(plane.now()) });
  });

/**
 * The satisfies clause demands an entry for each state a desktop can report, so a new state fails
 * to compile until it is mapped here.
 */
const RESULTS = {
  completed: "succeeded",
  completed_degraded: "completed-degraded",
  failed: "failed",
  cancelled: "cancelled",
  usage_limited: "usage-limited",
  budget_limited: "budget-limited",
} as const satisfies Record<TodayMomentsDesktopWorkResult["state"], TodayMomentsWorkResultStatus>;

/** The first result stays, so a report whose response got lost can be repeated. */
export const reportWorkResult = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  actionId: string,
  result: TodayMomentsDesktopWorkResult,
): TodayMomentsWorkAction =>
  plane.transaction(() => {
    const action = requireAction(plane, caller, postId, actionId);
    // The binding is checked before the stored result, so another conversation gets a conflict
    // even when the action has already ended.
    if (!isBoundTo(action, result)) throw conflict();
    // resultSource is set only together with a result and so marks that one exists. Returning here
    // keeps a repeated report from adding a second comment.
    if (action.resultSource) return action;
    // Each file must be readable for the member, owned by them and still have the reported digest.
    // One that fails makes the whole report fail.
    const files = result.fileRefs.map(({ fileId, sha256 }) => {
      const file = requireReadableFile(plane, caller, fileId);
      if (file.sha256 !== sha256 || file.ownerAccountId !== caller.actorId)
        throw new ApiError(409, "TODAY_MOMENT_WORK_FILE_CHANGED");
      plane.sql.run`INSERT OR IGNORE INTO today_moment_work_files VALUES (${fileId}, ${actionId})`;
      return { fileId, sha256, fileName: file.fileName, mediaType: file.mediaType };
    });
    const ended = RESULTS[result.state];
    // Only full success is split by output: "completed" without files becomes
    // "succeeded-no-output", while "completed_degraded" without files stays "completed-degraded".
    const status = ended === "succeeded" && files.length === 0 ? "succeeded-no-output" : ended;
    // The comment is written in the language the action was created with, not in that of the
    // reporting request.
    const t = createTranslator(action.locale);
    const comment = {
      authorType: "companion",
      body: t(`todayMoments.result.${status}`, { count: files.length }),
      workActionId: action.id,
      resultStatus: status,
    } as const;
    // addComment runs while this object is being built, so the comment exists before the action
    // that refers to it is saved. Both lie in the same transaction.
    return save(plane, caller, {
      ...action,
      status,
      resultSource: "DESKTOP_HOST_RECORD",
      resultCommentId: addComment(plane, caller, action.postId, comment, "replied"),
      files,
      updatedAt: iso(plane.now()),
    });
  });

/**
 * Tells the file store that a file is still needed, going by the links that reportWorkResult
 * writes.
 */
export const resultReferences = ({ sql }: ControlPlane): FileReferences => ({
  isInUse: ({ id }) => sql.get`SELECT 1 FROM today_moment_work_files WHERE file_id = ${id}` !== undefined,
});
