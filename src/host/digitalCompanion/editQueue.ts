/*
 * Keeps memory edits on disk until they are submitted, in one JSON file per owner scope. Staging
 * merges an edit into the list, and draining submits items from the front, taking one off only
 * after its submit has succeeded. Refused items stay as conflicts, which later drains pass over.
 * No list is held in memory between operations: each step reads the file, works out a new list and
 * saves it in one turn for that file. A drain submits between such turns, so the list can change
 * under it.
 */
import { randomUUID } from "node:crypto";
import { readFile, rm } from "node:fs/promises";
import path from "node:path";
import {
  parseCompanionMemoryRequest,
  type CompanionMemoryEdit,
} from "@corvane/client-sdk/digitalCompanion/memory/requests.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import type {
  CompanionMemoryQueue,
  CompanionMemoryQueueStatus,
} from "../../main/digitalCompanion/memory/queue.ts";
import { createKeyedQueue } from "../../shared/async/keyedQueue.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { sha256Bytes } from "../files/digests.ts";
import { hasCode } from "../files/durable.ts";

interface QueuedEdit {
  /**
   * Stays the same when later edits are merged in, so a drain can find the item again after
   * submitting it.
   */
  readonly key: string;
  /** The control plane refused it, because the memory has changed since. */
  readonly conflict: boolean;
  readonly request: CompanionMemoryEdit;
}

type Save = (items: readonly QueuedEdit[]) => Promise<void>;

const FORGET_PENDING = "COMPANION_MEMORY_FORGET_PENDING";
/**
 * Statuses that turn an item into a conflict. After any other failure the item stays as it is and
 * the drain ends.
 */
const REFUSALS: readonly unknown[] = [404, 409, 412];

const invalid = () => new Error("COMPANION_MEMORY_QUEUE_INVALID");

/**
 * One invalid item fails the whole read, so no step can save a list that has silently lost it.
 */
function readItem(value: unknown): QueuedEdit {
  if (!isRecord(value)) throw invalid();
  const { key, conflict } = value;
  const request = parseCompanionMemoryRequest(value["request"]);
  if (request.operation !== "edit" || typeof key !== "string" || typeof conflict !== "boolean")
    throw invalid();
  return { key, conflict, request };
}

async function readItems(file: string): Promise<readonly QueuedEdit[]> {
  let text: string;
  try {
    text = await readFile(file, "utf8");
  } catch (failure) {
    // No file means an empty queue, as saving an empty list removes it. Other failures must not
    // pass for empty, or the next save would replace edits that are still there.
    if (hasCode(failure, "ENOENT")) return [];
    throw failure;
  }
  const items: unknown = JSON.parse(text);
  if (!Array.isArray(items)) throw invalid();
  return items.map(readItem);
}

const withoutEdits = (item: QueuedEdit, ids: ReadonlySet<string>): QueuedEdit => ({
  ...item,
  request: { ...item.request, edits: item.request.edits.filter(({ id }) => !ids.has(id)) },
});

/** One request for all edits of the same version; a fact that is forgotten takes its corrections along. */
function merge(items: readonly QueuedEdit[], edit: CompanionMemoryEdit): readonly QueuedEdit[] {
  // A conflict is never merged into, so a new edit of the same version gets an item of its own and
  // can still be sent.
  const batch = items.find(({ conflict, request }) => !conflict && request.version === edit.version);
  const forgetIds = [...new Set([...(batch?.request.forgetIds ?? []), ...edit.forgetIds])];
  const tombstones = new Set([...items.flatMap(({ request }) => request.forgetIds), ...forgetIds]);
  // The later content wins but keeps the earlier place: a "old", b "kept" and then a "new" give a
  // "new", b "kept". Facts that any item is about to forget are left out, even if that item is a
  // conflict.
  const edits = new Map(
    [...(batch?.request.edits ?? []), ...edit.edits]
      .filter(({ id }) => !tombstones.has(id))
      .map((each) => [each.id, each]),
  );
  // Thrown before anything is saved, so the stored list stays as it was.
  if (edits.size === 0 && forgetIds.length === 0) throw new Error(FORGET_PENDING);
  const merged: QueuedEdit = {
    key: batch?.key ?? randomUUID(),
    conflict: false,
    request: { operation: "edit", version: edit.version, edits: [...edits.values()], forgetIds },
  };
  const forgotten = new Set(edit.forgetIds);
  const all = batch ? items.map((item) => (item === batch ? merged : item)) : [...items, merged];
  // Corrections in other items go too, conflicts included, and an item left with nothing is
  // dropped. The merged item has been filtered above already.
  return all
    .map((item) => (item === merged || forgotten.size === 0 ? item : withoutEdits(item, forgotten)))
    .filter(({ request }) => request.edits.length + request.forgetIds.length > 0);
}

const nextOf = (items: readonly QueuedEdit[]) => items.find(({ conflict }) => !conflict);

/** Corrections that came too late are for the user to look at. What was to be forgotten must still be. */
function refused(item: QueuedEdit): readonly QueuedEdit[] {
  const { edits, forgetIds } = item.request;
  // With only one kind of change there is nothing to split, so the item becomes a conflict as a
  // whole. Each refusal thus leaves fewer changes to send, and a drain comes to an end.
  if (edits.length === 0 || forgetIds.length === 0) return [{ ...item, conflict: true }];
  return [
    { ...item, conflict: true, request: { ...item.request, forgetIds: [] } },
    { key: randomUUID(), conflict: false, request: { ...item.request, edits: [] } },
  ];
}

/** What has joined it while it was being sent. */
function unsent(item: QueuedEdit, { request: sent }: QueuedEdit): readonly QueuedEdit[] {
  // Compares content as well as id: if a went out as "old" and is "new" by now, it stays queued,
  // while an unchanged b is dropped.
  const known = new Set(sent.edits.map((edit) => JSON.stringify(edit)));
  const edits = item.request.edits.filter((edit) => !known.has(JSON.stringify(edit)));
  const forgetIds = item.request.forgetIds.filter((id) => !sent.forgetIds.includes(id));
  const request = { ...item.request, edits, forgetIds };
  return edits.length + forgetIds.length > 0 ? [{ ...item, request }] : [];
}

/**
 * Hashing a JSON array keeps the ids apart, so "ab", "c" and "a", "bc" give different names.
 * Another order of the ids would no longer find files already written.
 */
export const pendingEditsFile = (
  directory: string,
  { tenantId, actorId, workspaceId }: WorkbenchOwnerScope,
): string => path.join(directory, `${sha256Bytes(JSON.stringify([tenantId, actorId, workspaceId]))}.json`);

export function createCompanionMemoryEditQueue(directory: string): CompanionMemoryQueue {
  // Both queues use the file path as key but must stay separate: a drain awaits steps on the same
  // file during its own turn, and in a shared queue it would wait for itself.
  const inOrder = createKeyedQueue();
  const drains = createKeyedQueue();

  function step<Result>(
    owner: WorkbenchOwnerScope,
    run: (items: readonly QueuedEdit[], save: Save) => Promise<Result> | Result,
  ): Promise<Result> {
    const file = pendingEditsFile(directory, owner);
    return inOrder(file, async () =>
      run(await readItems(file), (items) =>
        items.length === 0 ? rm(file, { force: true }) : writeFileAtomically(file, JSON.stringify(items)),
      ),
    );
  }

  return {
    stage: (scope, edit) =>
      step(scope, async (items, save) => {
        await save(merge(items, edit));
        return { offlineEdit: "queued" };
      }),

    status: (scope) =>
      step(scope, (items): CompanionMemoryQueueStatus => {
        // Forgotten facts come first in factIds, and a fact found in several items is listed once.
        const forgotten = items.flatMap(({ request }) => request.forgetIds);
        const edited = items.flatMap(({ request }) => request.edits.map(({ id }) => id));
        return {
          conflicts: items.filter(({ conflict }) => conflict).map(({ key }) => key),
          forgotten,
          factIds: [...new Set([...forgotten, ...edited])],
        };
      }),

    // Keys of items that aren't in conflict are ignored, so edits still to be sent can't be
    // dropped this way.
    discard: (scope, keys) =>
      step(scope, (items, save) =>
        save(items.filter(({ conflict, key }) => !conflict || !keys.includes(key))),
      ),

    // Whoever makes another edit meanwhile doesn't wait for the network.
    drain: (scope, submit) =>
      drains(pendingEditsFile(directory, scope), async () => {
        for (;;) {
          // Read afresh each round, so edits staged during the last submit are sent by this drain
          // too. The item stays on disk meanwhile, and is sent again if the process stops before
          // it is taken off.
          const item = await step(scope, nextOf);
          if (!item) return;
          let isRefused = false;
          try {
            await submit(item.request);
          } catch (failure) {
            if (!REFUSALS.includes(failureField(failure, "status"))) throw failure;
            isRefused = true;
          }
          // Works on the item as stored now, not on the copy that was sent. After a refusal,
          // corrections that joined it meanwhile become part of the conflict. If the item has gone
          // meanwhile, no key matches and nothing changes.
          const leftOf = (each: QueuedEdit) => (isRefused ? refused(each) : unsent(each, item));
          await step(scope, (items, save) =>
            save(items.flatMap((each) => (each.key === item.key ? leftOf(each) : [each]))),
          );
        }
      }),
  };
}
