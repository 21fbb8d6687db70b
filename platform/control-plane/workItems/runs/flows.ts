import { executionQueue, OUTPUT_OWNER } from "../../executions/services.ts";
import { findFile } from "../../files/fileStore.ts";
import { newId } from "../../ids.ts";
import type { ControlPlane } from "../../module.ts";
import { filesForStarter, type FinishedRun } from "../../orchestrations/services.ts";
import { addComment, loadComment, type StoredComment } from "../collaboration/commentStore.ts";
import type { NamedActor } from "../presenter.ts";
import type { WorkItem } from "../services.ts";
import { loadItem } from "../store.ts";
import { followExecution, withdrawRequests } from "../writes.ts";
import { workerOf } from "./status.ts";

/** Each agent delivers what it has made in an orchestration; other files come from whoever started that. */
export function deliverFiles(
  plane: ControlPlane,
  item: WorkItem,
  starterId: string,
  fileIds: readonly string[],
  parent?: StoredComment,
): void {
  const files = fileIds.flatMap((id) => {
    const file = findFile(plane, id);
    const execution =
      file?.ownerType === OUTPUT_OWNER ? plane.service(executionQueue).find(file.ownerId) : undefined;
    return file
      ? [{ id, author: execution ? workerOf(execution) : { type: "MEMBER" as const, id: starterId } }]
      : [];
  });
  const delivery = { blocks: [], mentions: [], isDelivery: true, deliveryId: newId() };
  for (const made of Map.groupBy(files, ({ author }) => author.id).values()) {
    const author = made[0]?.author;
    const ids = made.map(({ id }) => id);
    if (author) addComment(plane, item, { ...delivery, author }, ids, parent);
  }
}

/** The orchestration that does an item's work. One that an automation starts has its creator as the assignee. */
const flowAtWork = (
  { assignees, originType }: WorkItem,
  { source, orchestrationId: id, orchestrationName: name }: FinishedRun,
): NamedActor | undefined =>
  assignees.find((each) => each.type === "ORCHESTRATION" && each.id === id) ??
  (originType === "AUTOMATION" && source === "WORK_ITEM" ? { type: "ORCHESTRATION", id, name } : undefined);

/** What a run has made stands where it was asked for, and the item that it works on goes on with it. */
export function followRun(plane: ControlPlane, run: FinishedRun): void {
  // However it came to its end, it waits for nobody any more.
  withdrawRequests(plane, run);
  const { source, sourceId, startedBy, status } = run;
  const comment = source === "TASK_COMMENT" ? loadComment(plane, sourceId) : undefined;
  const itemId = comment?.workItemId ?? (source === "WORK_ITEM" ? sourceId : undefined);
  const item = itemId === undefined ? undefined : loadItem(plane, itemId);
  if (!item) return;
  if (status === "COMPLETED") {
    const fileIds = filesForStarter(plane, run).map((file) => file.id);
    deliverFiles(plane, item, startedBy, fileIds, comment);
  }
  const flow = flowAtWork(item, run);
  if (comment || !flow || item.status === "DONE" || item.status === "CANCELLED") return;
  const next = status === "COMPLETED" ? "IN_REVIEW" : status === "CANCELLED" ? "TODO" : "BLOCKED";
  if (item.status !== next) followExecution(plane, item, flow, next, startedBy);
}
