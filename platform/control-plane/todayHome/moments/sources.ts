/*
 * Reads a work item, project, meeting or document as one member may see it and boils it down to a
 * SubjectState. readSubject picks the reader by type, and each reader returns undefined when its
 * lookup finds nothing. The publisher then compares the milestone and the fingerprint of the facts
 * with the last post, has a text written from the facts, and falls back on the fixed sentence.
 * Subjects are stored as strings, which subjectKey makes and parseSubject takes apart. Nothing is
 * written to the database here.
 */
import { hash } from "node:crypto";
import { MOMENT_IMAGE_TYPES } from "@corvane/client-sdk/todayHome/moments/images.ts";
import { shortenText } from "@corvane/client-sdk/text/shorten.ts";
import type {
  TodayMomentKind,
  TodayMomentsImage,
  TodayMomentsSource,
} from "@corvane/client-sdk/todayHome/moments/posts.ts";
import { isOneOf, present, toPlainText } from "@corvane/client-sdk/validation/values.ts";
import type { MessageKey } from "@corvane/localization";
import type { Translate } from "@corvane/localization/translator.ts";
import { readableAnswer } from "../../executions/omissions.ts";
import { executionQueue } from "../../executions/services.ts";
import { documentReviews } from "../../knowledge/services.ts";
import { isOwnMeeting, meetingMinutes } from "../../meetings/services.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { findProject } from "../../projects/services.ts";
import { toldStatus, workItemRecords, type WorkItem } from "../../workItems/services.ts";

/** What moments are written about, as one member sees it now. */

export const SUBJECT_TYPES = ["WORK_ITEM", "PROJECT", "MEETING", "DOCUMENT"] as const;

export interface Subject {
  readonly type: (typeof SUBJECT_TYPES)[number];
  readonly id: string;
}

/**
 * The publisher also builds this form in SQL, as 'WORK_ITEM:' || id, and the runner uses it in its
 * job keys. A change of the format has to be made there too, and stored subjects would no longer
 * match.
 */
export const subjectKey = ({ type, id }: Subject): string => `${type}:${id}`;

/**
 * Expects a key made by subjectKey, since the type is cast and not checked. "PROJECT:p1" gives
 * type PROJECT and id p1. The split drops whatever follows a second colon, so ids must not contain
 * one.
 */
export function parseSubject(key: string): Subject {
  const [type, id = ""] = key.split(":", 2);
  return { type: type as Subject["type"], id };
}

/** A fixed sentence. It is stored with its values, so that it can be read in every language. */
export interface Sentence {
  readonly key: MessageKey;
  readonly values: Readonly<Record<string, string | number>>;
  /** A work item's status, which fills the value `status`. */
  readonly status?: string;
}

export interface SubjectState {
  /** What the member can open and follow. There is none for meetings and documents. */
  readonly source?: TodayMomentsSource;
  /**
   * This and occurredAt are stored as part of a post's evidence, which is written just for states
   * with a source.
   */
  readonly version?: string;
  readonly occurredAt?: string;
  /**
   * Serves both as material for the written text and as the basis of the fingerprint. A field
   * added here makes the facts of followed subjects differ from their last post, so that the next
   * change of each brings a new one.
   */
  readonly facts: Readonly<Record<string, unknown>>;
  /** A new one is worth a moment, also to those who don't follow the source. */
  readonly milestone: string;
  readonly kind: TodayMomentKind;
  /**
   * What the member reads when no text was written or the written one was rejected.
   */
  readonly sentence: Sentence;
  /**
   * Who has made the latest change, unless an agent or the system has. They are told no news of their own. What they have
   * changed after somebody else has reached a milestone doesn't count for that.
   */
  readonly changedBy: (isMilestone: boolean) => string | undefined;
  readonly images: readonly (TodayMomentsImage & { readonly sha256: string })[];
  /** How many work items have each status, for the picture. */
  readonly progress?: Readonly<Record<string, number>>;
}

const MAX_TITLE = 300;
const MAX_RESULT = 4000;
/** Those of a long meeting, with all that was agreed. */
const MAX_MINUTES = 20_000;
const MAX_IMAGES = 8;

/**
 * The cut may split a surrogate pair, so toWellFormed comes after it. A title with nothing left
 * becomes an ellipsis and is never empty.
 */
const titleOf = (text: string) => toPlainText(text).slice(0, MAX_TITLE).toWellFormed().trim() || "…";

/**
 * Depends on the order of the keys as well as on their values, so reordering the facts of a reader
 * counts as a change.
 */
export const fingerprintOf = ({ facts }: Pick<SubjectState, "facts">): string =>
  hash("sha256", JSON.stringify(facts));

/**
 * The status is translated when the sentence is read, not when it is stored, so it follows the
 * reader's language like the rest.
 */
export const saySentence = (t: Translate, { key, values, status }: Sentence): string =>
  t(key, {
    ...values,
    ...(status !== undefined && { status: t(`workItems.status.${status}` as MessageKey) }),
  });

/**
 * A status that no work item has is absent from the result, not zero.
 */
const progressOf = ({ sql }: ControlPlane, projectId: string): Record<string, number> =>
  Object.fromEntries(
    sql.all`SELECT status, count(*) AS total FROM work_items WHERE project_id = ${projectId} GROUP BY status`.map(
      ({ status, total }) => [status as string, total as number],
    ),
  );

/** What an agent has delivered last, with its pictures. */
function deliveryOf(plane: ControlPlane, { workspaceId, actorId }: WorkspaceCaller, item: WorkItem) {
  const queue = plane.service(executionQueue);
  // Asks for a single successful execution that the member may see. Without one there is no
  // delivery, and the work item is described by its own fields alone.
  const [execution] = queue.list(
    { workspaceId, workItemId: item.id, states: ["SUCCEEDED"], visibleTo: actorId },
    1,
  );
  if (!execution) return undefined;
  const { response: answer, omissions, files } = queue.result(execution.id);
  const response = readableAnswer(answer, omissions, queue.localeOf(execution.id), {
    maximum: MAX_RESULT,
  });
  return { execution, response, files };
}

/**
 * Also decides which statuses are milestones: a status added here makes work items that reach it
 * worth a post, even for members who don't follow them.
 */
const SENTENCES: Readonly<Record<string, MessageKey>> = {
  DONE: "todayMoments.body.done",
  IN_REVIEW: "todayMoments.body.review",
  BLOCKED: "todayMoments.body.blocked",
};

function workItemState(plane: ControlPlane, caller: WorkspaceCaller, id: string): SubjectState | undefined {
  const item = plane.service(workItemRecords).find(caller, id);
  if (!item) return undefined;
  const { identifier, status, priority, dueDate, version, updatedAt } = item;
  const title = titleOf(item.title);
  const delivery = deliveryOf(plane, caller, item);
  const files = delivery?.files ?? [];
  // Other statuses give an empty milestone, which isWorthPosting doesn't count as new. Followers
  // still hear of them through the facts.
  const milestone = Object.hasOwn(SENTENCES, status) ? status : "";
  const names = { item: `${identifier} ${title}` };
  // Files delivered for review replace the plain IN_REVIEW milestone with one that holds the
  // execution's id. A second delivery thus is a new milestone although the status is the same,
  // while further edits under the same delivery are not.
  const hasNewFiles = files.length > 0 && status === "IN_REVIEW";
  // An empty string sorts before every timestamp, so without a finished delivery the comparison in
  // changedBy always names the person.
  const deliveredAt = delivery?.execution.finishedAt ?? "";
  // A rejected item that is done keeps the milestone DONE and differs just in its sentence.
  const isRefused = status === "DONE" && item.humanDecision?.status === "REJECTED";
  const sentence = isRefused ? "todayMoments.body.refused" : SENTENCES[status];
  return {
    source: { type: "WORK_ITEM", sourceId: id, title: `${identifier} ${title}` },
    version: String(version),
    occurredAt: updatedAt,
    facts: present({
      identifier,
      title,
      status: toldStatus(item),
      priority,
      dueDate,
      assignees: item.assignees.map(({ id: assignee }) => assignee),
      delivery: delivery && {
        id: delivery.execution.id,
        by: delivery.execution.workerName,
        files: files.map(({ fileName }) => fileName).slice(0, 20),
        result: toPlainText(delivery.response).slice(0, MAX_RESULT).toWellFormed(),
      },
    }),
    milestone: hasNewFiles ? `FILES:${delivery?.execution.id}` : milestone,
    kind: hasNewFiles ? "artifact" : "work-update",
    sentence: hasNewFiles
      ? {
          key: "todayMoments.body.delivered",
          values: { ...names, count: files.length, name: delivery?.execution.workerName ?? "" },
        }
      : { key: sentence ?? "todayMoments.body.changed", values: names, status },
    changedBy(isMilestone) {
      const change = plane.service(workItemRecords).changedBy(item, isMilestone);
      // When the delivery is newer than the person's change, the news is the agent's work. Nobody
      // is named then, so the member who last touched the item is still told of it.
      return change.at < deliveredAt ? undefined : change.id;
    },
    images: files
      .flatMap(({ id: fileId, fileName, mediaType, sha256 }) =>
        isOneOf(mediaType, MOMENT_IMAGE_TYPES) && !/[/\\]/.test(fileName)
          ? [{ fileId, fileName, mediaType, sha256 }]
          : [],
      )
      .slice(0, MAX_IMAGES),
  };
}

/** From this many work items on, a project's half-way mark is worth a word. */
const MIN_HALF = 4;

function projectState(plane: ControlPlane, caller: WorkspaceCaller, id: string): SubjectState | undefined {
  const project = findProject(plane, caller, id);
  if (!project) return undefined;
  const progress = progressOf(plane, id);
  // Cancelled items are left out of the totals, so they can't keep a project from being done. The
  // facts and the picture still include them.
  const { CANCELLED: _cancelled, ...counted } = progress;
  const total = Object.values(counted).reduce((sum, each) => sum + each, 0);
  const done = progress["DONE"] ?? 0;
  // A single finished work item doesn't complete a project, two out of two do. Below that, half is
  // reached when done * 2 >= total and at least MIN_HALF items count: 3 of 5 gives 6 >= 5 and so
  // HALF, 2 of 5 gives an empty milestone, and so does 1 of 2.
  const isDone = project.status === "COMPLETED" || (total > 1 && done === total);
  const name = titleOf(project.name);
  return {
    source: { type: "PROJECT", sourceId: id, title: name },
    version: String(project.version),
    occurredAt: project.updatedAt,
    facts: { name, status: project.status, workItems: progress, total, done },
    milestone: isDone ? "DONE" : total >= MIN_HALF && done * 2 >= total ? "HALF" : "",
    kind: "discovery",
    sentence: {
      key: isDone ? "todayMoments.body.projectDone" : "todayMoments.body.projectProgress",
      values: { name, done, total },
    },
    changedBy(isMilestone) {
      // A project's news often comes from its work items. If the latest of them changed at the
      // same time as the project or after it, whoever changed that item is named; otherwise it is
      // whoever updated the project.
      const latest = plane.sql.get`SELECT id, updated_at FROM work_items WHERE project_id = ${id}
        ORDER BY updated_at DESC LIMIT 1` as { id: string; updated_at: string } | undefined;
      return latest && latest.updated_at >= project.updatedAt
        ? plane.service(workItemRecords).changedBy(latest, isMilestone).id
        : project.updatedBy;
    },
    images: [],
    progress,
  };
}

/**
 * The milestone is the same for all minutes, so a member who has a post about a meeting gets no
 * second one when its minutes change.
 */
function meetingState(plane: ControlPlane, caller: WorkspaceCaller, id: string): SubjectState | undefined {
  const minutes = plane.service(meetingMinutes)(caller, id);
  if (!minutes) return undefined;
  const title = titleOf(minutes.title);
  return {
    facts: { title, minutes: shortenText(toPlainText(minutes.text), MAX_MINUTES, { locale: "en-US" }) },
    milestone: "MINUTES",
    kind: "discovery",
    sentence: { key: "todayMoments.body.meeting", values: { title } },
    // Nobody counts as the author of minutes, so the post isn't taken for the member's own change.
    changedBy: () => undefined,
    images: [],
  };
}

/**
 * The milestone switches between PUBLISHED and RETURNED. A document that is returned, then
 * published, gives two posts; one returned twice in a row gives one, even if the note differs.
 */
function documentState(plane: ControlPlane, caller: WorkspaceCaller, id: string): SubjectState | undefined {
  const review = plane.service(documentReviews).find(caller, id);
  if (!review) return undefined;
  const title = titleOf(review.title);
  const { published, note, decidedBy } = review;
  return {
    facts: { title, published, note },
    milestone: published ? "PUBLISHED" : "RETURNED",
    kind: "work-update",
    sentence: {
      key: published ? "todayMoments.body.documentPublished" : "todayMoments.body.documentReturned",
      values: { title },
    },
    // An author who decides on their own document is thereby recognised as the one who made the
    // change.
    changedBy: () => decidedBy,
    images: [],
  };
}

/** Whether it is deleted, or hidden from the member. Meetings and documents may also be there without news. */
export function isSubjectGone(plane: ControlPlane, caller: WorkspaceCaller, { type, id }: Subject): boolean {
  // Asks for access to the thing itself, not for news about it. A document without a review or a
  // meeting without minutes makes readSubject return undefined, yet isn't gone.
  if (type === "PROJECT") return !findProject(plane, caller, id);
  if (type === "DOCUMENT") return !plane.service(documentReviews).isReadable(caller, id);
  return type === "MEETING"
    ? !plane.service(isOwnMeeting)(caller, id)
    : !plane.service(workItemRecords).find(caller, id);
}

/** Undefined for what is gone, and where there is nothing to tell. */
export function readSubject(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { type, id }: Subject,
): SubjectState | undefined {
  if (type === "PROJECT") return projectState(plane, caller, id);
  if (type === "DOCUMENT") return documentState(plane, caller, id);
  // Work items are the last case, so a new subject type without a branch of its own would be
  // looked up as a work item.
  return type === "MEETING" ? meetingState(plane, caller, id) : workItemState(plane, caller, id);
}
