import type { ControlPlane } from "../module.ts";
import { addEntry, announceChange, callerActor } from "./activity.ts";
import { latestCommentText } from "./collaboration/commentStore.ts";
import { presenter } from "./presenter.ts";
import { startItem } from "./runs/start.ts";
import type { WorkItemRecords } from "./services.ts";
import { findItem, requireItem, requireWritable } from "./store.ts";
import { createItem, updateItem } from "./writes.ts";

export const createWorkItemRecords = (plane: ControlPlane): WorkItemRecords => ({
  find: (caller, id) => findItem(plane, caller, id),
  get: (caller, id) => requireItem(plane, caller, id),
  getForWrite: (caller, id, expectedVersion) => requireWritable(plane, caller, id, expectedVersion),
  create: (caller, fields) => plane.transaction(() => createItem(plane, caller, fields)),
  update: (caller, item, change) => plane.transaction(() => updateItem(plane, caller, item, change)),
  start: (caller, item, options) => plane.transaction(() => startItem(plane, caller, item, options)),
  log: (caller, item, type, summary) =>
    plane.transaction(() => {
      addEntry(plane, item, callerActor(plane, caller), type, summary);
      announceChange(plane, item);
    }),
  latestComment: (item, authorId) => latestCommentText(plane, item.id, authorId),
  detail: (caller, item) => presenter(plane, caller).detail(item),
});
