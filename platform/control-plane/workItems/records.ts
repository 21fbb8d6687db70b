import { storedUserText } from "@corvane/client-sdk/text/namedAddresses.ts";
import { toParagraphBlocks } from "@corvane/client-sdk/workItems/commentBlocks.ts";
import type { ControlPlane } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import { pageByNumber } from "../storage/paging.ts";
import {
  addEntry,
  announceChange,
  callerActor,
  describedAt,
  latestChange,
  subscribeAutomatically,
  subscriberIds,
} from "./activity.ts";
import { addComment, commentTextsBy } from "./collaboration/commentStore.ts";
import { listCurrentFiles } from "./files/versions.ts";
import { containsWords } from "./lists/search.ts";
import { presenter } from "./presenter.ts";
import { deliverFiles } from "./runs/flows.ts";
import { describeReference } from "./runs/references.ts";
import { startItem } from "./runs/start.ts";
import type { WorkItemRecords } from "./services.ts";
import { findItem, isVisibleItem, parseRecord, requireItem, requireWritable } from "./store.ts";
import { createItem, updateItem, withdrawRequests } from "./writes.ts";

export const createWorkItemRecords = (plane: ControlPlane): WorkItemRecords => ({
  find: (caller, id) => findItem(plane, caller, id),
  get: (caller, id) => requireItem(plane, caller, id),
  getForWrite: (caller, id, expectedVersion) => requireWritable(plane, caller, id, expectedVersion),
  create: (caller, fields) => plane.transaction(() => createItem(plane, caller, fields)),
  update: (caller, item, change) => plane.transaction(() => updateItem(plane, caller, item, change)),
  withdraw: (run, ids) => plane.transaction(() => withdrawRequests(plane, run, ids)),
  start: (caller, item, options) => plane.transaction(() => startItem(plane, caller, item, options)),
  log: (caller, item, type, summary) =>
    plane.transaction(() => {
      addEntry(plane, item, callerActor(plane, caller), type, summary);
      announceChange(plane, item);
    }),
  comment: (caller, item, { text, userText }, fileIds = []) =>
    plane.transaction(() => {
      const author = callerActor(plane, caller);
      const comment = { blocks: toParagraphBlocks(text), mentions: [], author };
      addComment(plane, item, { ...comment, userText: storedUserText({ text, userText }) }, fileIds);
      subscribeAutomatically(plane, item, author.id, "COMMENTER");
    }),
  deliver: ({ actorId }, item, fileIds) =>
    plane.transaction(() => deliverFiles(plane, item, actorId, fileIds)),
  describedAt: (item) => describedAt(plane, item),
  changedBy(item, ofStatus) {
    const { actor, occurredAt } = latestChange(plane, item, ofStatus);
    return { id: actor.id, at: occurredAt };
  },
  files: (caller, item) => listCurrentFiles(plane, caller, item),
  subscribers: (item) => subscriberIds(plane, item),
  choices: (caller, text, request) => {
    const { workspaceId, actorId } = caller;
    const select = fragment`SELECT record FROM work_items AS item
      WHERE workspace_id = ${workspaceId} AND ${isVisibleItem(actorId)} AND ${containsWords(text)}
      ORDER BY updated_at DESC, position DESC`;
    const { items, ...page } = pageByNumber(plane, select, request);
    return { ...page, items: items.map((row) => parseRecord(row)) };
  },
  commentTexts: (item, authorId) => commentTextsBy(plane, item.id, authorId),
  describe: (caller, reference) => describeReference(plane, caller, reference),
  detail: (caller, item) => presenter(plane, caller).detail(item),
});
