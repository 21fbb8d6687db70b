/*
 * Keeps, for a work item, the start that waits for its files, and describes to a client what can
 * still be started. Each item has at most one preparation, stored as JSON, which creation writes
 * and finalizing writes again with a result. The description joins that record with the item's
 * present status, collaborators and files, so a stored preparation may no longer count as pending.
 * Workers that can be started singly are listed beside it, without those that the pending start
 * will cover.
 */
import { hash } from "node:crypto";
import type { WorkItemFinalization } from "@corvane/client-sdk/controlPlane/operations/workItemCreation.ts";
import type { WorkDevelopmentInput } from "@corvane/client-sdk/quickCreate/development.ts";
import type { PendingStart, WorkExecutionPreparation } from "@corvane/client-sdk/quickCreate/records.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { listFiles } from "../../files/fileStore.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { WORK_ITEM_FILE_OWNER, type WorkItem } from "../services.ts";
import { parseRecord } from "../store.ts";
import { unstartedWorkers } from "./unstarted.ts";

/** A start that waits until the item's creator has added its files. */
export interface Preparation extends Omit<PendingStart, "canFinalize"> {
  /** The assignee only stands for the item's collaborators. */
  readonly isCollaboration: boolean;
  /**
   * Unset until the start is finalized, as it refers to a file that the new item does not have
   * yet.
   */
  readonly development?: WorkDevelopmentInput | undefined;
  /**
   * Its presence marks the preparation as finished: `finalize` returns it to repeated requests,
   * and `describePreparation` stops showing the start as pending.
   */
  readonly result?: WorkItemFinalization;
}

/**
 * The item's id is the primary key, so a second preparation for an item replaces the first.
 * Deleting the item deletes its preparation.
 */
export const preparationsTable = `
  CREATE TABLE work_preparations (
    work_item_id TEXT PRIMARY KEY REFERENCES work_items (id) ON DELETE CASCADE,
    record TEXT NOT NULL
  ) STRICT`;

export function loadPreparation({ sql }: ControlPlane, { id }: WorkItem): Preparation | undefined {
  const row = sql.get`SELECT record FROM work_preparations WHERE work_item_id = ${id}`;
  return row && parseRecord<Preparation>(row);
}

export function savePreparation({ sql }: ControlPlane, { id }: WorkItem, preparation: Preparation): void {
  // Replaces the whole record, so a caller that changes one part must pass on the others, as
  // `finalize` does by spreading the loaded preparation.
  sql.run`INSERT OR REPLACE INTO work_preparations VALUES (${id}, ${JSON.stringify(preparation)})`;
}

export const ownFiles = (plane: ControlPlane, item: WorkItem) =>
  listFiles(plane, item, { type: WORK_ITEM_FILE_OWNER, id: item.id });

/**
 * Covers ids and contents in the order in which the files are listed, but not their names, so
 * renaming a file leaves the digest as it was. An item without files has the digest of `[]`, not
 * an empty value.
 */
export const attachmentDigest = (plane: ControlPlane, item: WorkItem): string =>
  hash("sha256", JSON.stringify(ownFiles(plane, item).map(({ id, sha256 }) => [id, sha256])));

export function describePreparation(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
): WorkExecutionPreparation {
  const preparation = loadPreparation(plane, item);
  const { workerIds = [], attachmentsPending = false } = item.taskCollaboration ?? {};
  const waits =
    preparation &&
    !preparation.result &&
    !isOneOf(item.status, ["DONE", "CANCELLED"]) &&
    // Somebody may have chosen other collaborators since.
    (!preparation.isCollaboration || attachmentsPending);
  // While a collaboration with workers `a` and `b` waits, these two are kept out of `unstarted`,
  // as finalizing starts them. A third worker `c` is still offered. Once the wait is over, `a` and
  // `b` appear there too if they have not begun.
  const startsLater = (id: string) => waits && preparation.isCollaboration && workerIds.includes(id);
  return {
    workItemId: item.id,
    expectedVersion: item.version,
    attachmentGenerationDigest: attachmentDigest(plane, item),
    development: preparation?.development,
    pending: waits
      ? {
          creationKey: preparation.creationKey,
          assignee: preparation.assignee,
          assigneeName: preparation.assigneeName,
          conversationExecution: preparation.conversationExecution,
          executionLocationOverride: preparation.executionLocationOverride,
          canFinalize: item.createdBy === caller.actorId && caller.role !== "VIEWER",
        }
      : undefined,
    unstarted: unstartedWorkers(plane, caller, item).filter(({ assignee }) => !startsLater(assignee.id)),
  };
}
