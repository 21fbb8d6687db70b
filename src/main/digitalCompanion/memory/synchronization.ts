import {
  parseDigitalCompanionMemory,
  type DigitalCompanionMemory,
} from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import {
  canonicalCompanionMemories,
  MAX_MEMORIES,
  sameValue,
  withRoomFor,
} from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import { memoryVisibleToScope, type MemoryScope } from "@corvane/client-sdk/digitalCompanion/memory/rules.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { isRecord, ownValue } from "@corvane/client-sdk/validation/values.ts";
import { factFingerprint } from "./fingerprint.ts";
import { mapInTurns } from "../inTurns.ts";
import type { CompanionPreferencesPort, CompanionScope } from "../ports.ts";
import type { FactCursor, StoredDigitalCompanion } from "../record.ts";

/** How the record's facts and those of the control plane, which has the last word, become the same. */

type Memories = readonly DigitalCompanionMemory[];
type FactsPort = Pick<
  CompanionPreferencesPort,
  "getTodayCompanionMemories" | "syncTodayCompanionFacts" | "updateTodayCompanionMemories"
>;

const SYNC_INVALID = "DIGITAL_COMPANION_MEMORY_SYNC_INVALID";
const VERSION_CONFLICT = "DIGITAL_COMPANION_MEMORY_VERSION_CONFLICT";
const REVISION = /^[0-9a-f]{64}$/;
const MAX_ATTEMPTS = 5;

const invalid = () => new Error(SYNC_INVALID);

export async function parseSynchronizedMemories(
  text: string,
  scope: MemoryScope,
): Promise<DigitalCompanionMemory[]> {
  const items: unknown = JSON.parse(text);
  if (!Array.isArray(items) || items.length > MAX_MEMORIES) throw invalid();
  const memories = await mapInTurns(items, parseDigitalCompanionMemory);
  if (!memories.every((memory) => memoryVisibleToScope(memory, scope))) throw invalid();
  return canonicalCompanionMemories(memories);
}

export const visibleMemories = (
  { memories }: { readonly memories: Memories },
  scope: MemoryScope,
): Memories => memories.filter((memory) => memoryVisibleToScope(memory, scope));

/**
 * Puts the workspace's list in place of what the record had of it. Where the file would get too long for
 * its reader, copies for other workspaces go first: they are downloaded again there.
 */
export function withVisibleMemories(
  record: StoredDigitalCompanion,
  scope: MemoryScope,
  visible: Memories,
): Memories {
  const others = record.memories.filter((memory) => !memoryVisibleToScope(memory, scope));
  return [...others.slice(0, Math.max(0, MAX_MEMORIES - visible.length)), ...visible];
}

interface CloudFacts {
  readonly memories: Memories;
  readonly cursor: FactCursor;
}

/** Downloads only the facts that aren't known in their present revision. */
async function downloadFacts(
  port: FactsPort,
  scope: CompanionScope,
  local: Memories,
  cursor: FactCursor | undefined,
): Promise<CloudFacts> {
  const { workspaceId, actorId } = scope;
  const records = cursor?.workspaceId === workspaceId ? cursor.records : {};
  const known = new Map<string, string>();
  await mapInTurns(local, (memory) => {
    const stored = ownValue(records, memory.id);
    if (stored?.fingerprint === factFingerprint(memory)) known.set(memory.id, stored.revision);
  });
  const text = JSON.stringify(Object.fromEntries(known));
  const delta = await port.syncTodayCompanionFacts(workspaceId, actorId, text);
  const manifest: unknown = JSON.parse(delta.manifest);
  if (!isRecord(manifest) || !Number.isSafeInteger(delta.version)) throw invalid();
  const changed = new Map(
    (await parseSynchronizedMemories(delta.changed, scope)).map((memory) => [memory.id, memory]),
  );
  const kept = new Map(local.map((memory) => [memory.id, memory]));
  const facts = await mapInTurns(Object.entries(manifest), ([id, revision]) => {
    const memory = changed.get(id) ?? (known.get(id) === revision ? kept.get(id) : undefined);
    if (!memory || typeof revision !== "string" || !REVISION.test(revision)) throw invalid();
    return { memory, revision, fingerprint: factFingerprint(memory) };
  });
  return {
    memories: facts.map(({ memory }) => memory),
    cursor: {
      workspaceId,
      version: delta.version,
      records: Object.fromEntries(
        facts.map(({ memory, revision, fingerprint }) => [memory.id, { revision, fingerprint }]),
      ),
    },
  };
}

/** Returns the same record when nothing has changed. */
export async function synchronizeRecord(
  port: FactsPort,
  scope: CompanionScope,
  record: StoredDigitalCompanion,
): Promise<StoredDigitalCompanion> {
  const local = visibleMemories(record, scope);
  const { memories, cursor } = await downloadFacts(port, scope, local, record.factCursor);
  // A record that was never synchronised may hold facts that exist nowhere else.
  const cloudIds = new Set(memories.map(({ id }) => id));
  const missing = record.factCursor ? [] : local.filter(({ id }) => !cloudIds.has(id));
  if (missing.length > 0) {
    const all = JSON.stringify([...memories, ...missing].slice(0, MAX_MEMORIES));
    await port
      .updateTodayCompanionMemories(scope.workspaceId, all, cursor.version, scope.actorId)
      .catch((failure: unknown) => {
        // Somebody was faster, and the next synchronisation adds what is still missing.
        if (failureField(failure, "status") !== 409) throw failure;
      });
    return record;
  }
  if (sameValue(cursor, record.factCursor) && sameValue(local, memories)) return record;
  return { ...record, factCursor: cursor, memories: withVisibleMemories(record, scope, memories) };
}

/** Without access the workspace's facts must not stay on this computer; those never uploaded do. */
export function withoutVisibleMemories(
  record: StoredDigitalCompanion,
  scope: MemoryScope,
): StoredDigitalCompanion {
  const { factCursor, ...rest } = record;
  if (!factCursor) return record;
  return { ...rest, memories: record.memories.filter((memory) => !memoryVisibleToScope(memory, scope)) };
}

export const isAccessRefused = (failure: unknown): boolean =>
  [401, 403].includes(failureField(failure, "status") as number);

/** The difference between two lists: new and changed facts, and the ids of those that are gone. */
function changesBetween(before: Memories, after: Memories) {
  const old = new Map(before.map((memory) => [memory.id, memory]));
  const changed = new Map(
    after.filter((memory) => !sameValue(memory, old.get(memory.id))).map((memory) => [memory.id, memory]),
  );
  const kept = new Set(after.map(({ id }) => id));
  return { old, changed, removed: new Set([...old.keys()].filter((id) => !kept.has(id))) };
}

/**
 * Makes the changes of one step in the control plane's list first, and returns the record with the list
 * that it answers. Fails if one of these facts has been changed elsewhere.
 */
export async function mergeIntoCloud(
  port: FactsPort,
  scope: CompanionScope,
  current: StoredDigitalCompanion,
  result: StoredDigitalCompanion,
): Promise<StoredDigitalCompanion> {
  const { workspaceId, actorId } = scope;
  const before = visibleMemories(current, scope);
  const { old, changed, removed } = changesBetween(before, visibleMemories(result, scope));
  const touched = [...changed.keys(), ...removed];
  if (touched.length === 0) return result;
  for (let attempt = 1; ; attempt += 1) {
    await scope.verify();
    const cloud = await port.getTodayCompanionMemories(workspaceId, actorId);
    const list = await parseSynchronizedMemories(cloud.memories, scope);
    const byId = new Map(list.map((memory) => [memory.id, memory]));
    if (!touched.every((id) => sameValue(byId.get(id), old.get(id)))) throw new Error(VERSION_CONFLICT);
    const isNew = ({ id }: DigitalCompanionMemory) => changed.has(id) && !byId.has(id);
    const merged = withRoomFor(
      [
        ...list.filter(({ id }) => !removed.has(id)).map((memory) => changed.get(memory.id) ?? memory),
        ...changed.values().filter(isNew),
      ],
      isNew,
    );
    if (!merged) throw new Error("DIGITAL_COMPANION_MEMORY_CAPACITY");
    await scope.verify();
    try {
      const text = JSON.stringify(merged);
      const saved = await port.updateTodayCompanionMemories(workspaceId, text, cloud.version, actorId);
      const visible = await parseSynchronizedMemories(saved.memories, scope);
      return { ...result, memories: withVisibleMemories(result, scope, visible) };
    } catch (failure) {
      // Another desktop was faster, maybe with other facts.
      if (failureField(failure, "status") !== 409 || attempt === MAX_ATTEMPTS) throw failure;
    }
  }
}
