/*
 * Applies a member's own corrections to the stored facts: switching learning on or off, editing or
 * pinning one fact, forgetting one, and doing the same to a group that came from one import. The
 * methods check their arguments, ask the frame for the scope, and hand `change` a function from
 * the current record to the next. Checks that depend on stored facts sit inside that function, so
 * they see the record being changed and not an earlier reading. Edited facts are replaced by new
 * objects, and an untouched object or record means that nothing has changed.
 */
import {
  parseCompanionMatter,
  type DigitalCompanionMemory,
} from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import {
  desktopDigitalCompanionMemoryContentAllowed,
  desktopDigitalCompanionMemoryImportTextAllowed,
} from "@corvane/client-sdk/digitalCompanion/memory/markdownFile.ts";
import { forgetFacts, sameValue } from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import {
  hasExpired,
  isForgotten,
  keyAfterEdit,
  memoryExpiry,
  memoryVisibleToScope,
} from "@corvane/client-sdk/digitalCompanion/memory/rules.ts";
import type { CompanionMemoryRequest } from "@corvane/client-sdk/digitalCompanion/memory/requests.ts";
import {
  companionMemoryKinds,
  type CompanionMemoryKind,
} from "@corvane/client-sdk/digitalCompanion/memory/vocabulary.ts";
import { parseCompanionMemoryState } from "@corvane/client-sdk/digitalCompanion/memoryResponses.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { isBoolean, isIdentifier, isOneOf } from "@corvane/client-sdk/validation/values.ts";
import {
  DIGITAL_COMPANION_MEMORY_IMPORT_LIMIT,
  type DigitalCompanionMemoryChange,
  type DigitalCompanionMemoryEdit,
  type DigitalCompanionSnapshot,
} from "../../../shared/digitalCompanion/types.ts";
import type { CompanionFrame } from "../frame.ts";
import type { CompanionScope } from "../ports.ts";
import { normalizeMultiline, normalizeSingleLine } from "../profile.ts";
import type { StoredDigitalCompanion } from "../record.ts";

type Memories = readonly DigitalCompanionMemory[];

const INVALID = "DIGITAL_COMPANION_MEMORY_INVALID";
const NOT_FOUND = "DIGITAL_COMPANION_MEMORY_NOT_FOUND";
/**
 * Start of the `sourceSessionId` of imported facts. The whole id tells one import from another, so
 * facts are grouped by the full value and not by this start.
 */
const IMPORT_SESSION = "memory-import:";

function requireValid(isValid: boolean): void {
  if (!isValid) throw new Error(INVALID);
}

/**
 * Both ways of editing go through here, so `changedMemory` compares normalised text with what is
 * stored, and a difference that normalising removes doesn't count as a change.
 */
const readTexts = ({ summary, content }: { readonly summary: string; readonly content: string }) => ({
  summary: normalizeSingleLine(summary, 100, INVALID),
  content: trimText(normalizeMultiline(content, 1000, INVALID)),
});

/**
 * Duplicates are refused, not merged: ["a", "a"] gives a set of 1 against a length of 2 and
 * throws. `requireMemoryRecord` needs this, as it compares the number of facts found with the size
 * of the set.
 */
function validateMemoryRecordIds(ids: readonly string[]): ReadonlySet<string> {
  const unique = new Set(ids);
  requireValid(
    ids.length > 0 &&
      ids.length <= DIGITAL_COMPANION_MEMORY_IMPORT_LIMIT &&
      unique.size === ids.length &&
      ids.every(isIdentifier),
  );
  return unique;
}

/** The facts of one import are changed together; any other fact only alone. */
function requireMemoryRecord(
  memories: Memories,
  ids: ReadonlySet<string>,
  scope: CompanionScope,
  now: Date,
): void {
  const named = memories.filter(({ id }) => ids.has(id));
  // An expired fact counts as gone here, whereas `updateMemory` doesn't look at the expiry and
  // gives an unpinned fact a new one.
  const isThere = (memory: DigitalCompanionMemory) =>
    memory.status === "active" &&
    !isForgotten(memory) &&
    memoryVisibleToScope(memory, scope) &&
    !hasExpired(memory, now);
  // All or nothing: with three ids and two facts found, 2 differs from 3 and the whole change is
  // refused before any fact is touched.
  if (named.length !== ids.size || !named.every(isThere)) throw new Error(NOT_FOUND);
  const source = named[0]?.sourceSessionId ?? "";
  // Two facts of the same import pass. Two facts of different imports exist, but don't belong
  // together, so they fail as invalid and not as missing.
  requireValid(
    ids.size === 1 ||
      (source.startsWith(IMPORT_SESSION) && named.every(({ sourceSessionId }) => sourceSessionId === source)),
  );
}

/** What the user has written holds from now on, in this workspace. */
function confirmed(
  memory: DigitalCompanionMemory,
  { workspaceId }: CompanionScope,
  now: Date,
  edit: {
    readonly kind?: CompanionMemoryKind;
    readonly pinned: boolean;
    readonly summary: string;
    readonly content: string;
  },
): DigitalCompanionMemory {
  // The old expiry is taken out first. Otherwise it would come back with `kept`, and a fact that
  // has just been pinned would still expire.
  const { expiresAt: _, ...kept } = memory;
  const at = now.toISOString();
  // Later spreads win: the edit replaces the stored texts, and the fixed values below replace
  // both. Without a kind in the edit the stored kind stays, and it also decides the new expiry. An
  // unpinned fact is counted from `now` again, however little time it had left.
  return {
    ...kept,
    ...edit,
    scope: "workspace",
    workspaceId,
    confidence: 1,
    reasonCode: "EXPLICIT_REQUEST",
    source: "user-edited",
    updatedAt: at,
    lastConfirmedAt: at,
    ...(!edit.pinned && { expiresAt: memoryExpiry(edit.kind ?? memory.kind, now) }),
  };
}

/** Returns the same fact if the change says nothing new. */
function changedMemory(
  memory: DigitalCompanionMemory,
  change: DigitalCompanionMemoryChange,
  scope: CompanionScope,
  now: Date,
): DigitalCompanionMemory {
  const { kind, summary, content } = change;
  const matter = parseCompanionMatter(change);
  // Scope and workspace belong to the comparison because `confirmed` moves the fact into this
  // workspace. The same words on a fact with another scope are therefore still a change.
  const isSame =
    memory.kind === kind &&
    memory.summary === summary &&
    memory.content === content &&
    sameValue(memory.lifecycle, matter.lifecycle) &&
    memory.scope === "workspace" &&
    memory.workspaceId === scope.workspaceId;
  // It has to be this very object: `updateMemoryRecord` tells by identity whether anything has
  // changed.
  if (isSame) return memory;
  const at = now.toISOString();
  // The order matters. `confirmed` carries over the stored fact, `matter` then replaces what the
  // change says anew, and the last spread marks a given lifecycle as controlled by the user. The
  // pin is taken from the stored fact, so a change of this kind can't alter it.
  return {
    ...confirmed(memory, scope, now, { kind, summary, content, pinned: memory.pinned }),
    ...matter,
    memoryKey: keyAfterEdit(memory, change),
    ...(matter.lifecycle && { lifecycle: { ...matter.lifecycle, userControlled: true, updatedAt: at } }),
  };
}

/** How the member corrects what their companion knows. */
export function memoryEditing(frame: CompanionFrame) {
  // The time is read once, before the record is changed, so the stamps on the facts and on the
  // record agree. Publishing comes after `mutate` has finished, and the snapshot is made from the
  // record it returned.
  async function change(
    scope: CompanionScope,
    edit: (record: StoredDigitalCompanion, now: Date) => StoredDigitalCompanion,
    preserve = false,
  ): Promise<DigitalCompanionSnapshot> {
    const now = frame.now();
    const record = await frame.mutate(scope, (current) => edit(current, now), preserve);
    return frame.publish(frame.snapshot(scope, record));
  }

  return {
    async setMemoryLearningEnabled(workspaceId: string, enabled: boolean): Promise<DigitalCompanionSnapshot> {
      if (!isBoolean(enabled)) throw new Error("DIGITAL_COMPANION_MEMORY_POLICY_INVALID");
      const scope = await frame.scope(workspaceId);
      const { actorId, locale } = scope;
      const request = (operation: CompanionMemoryRequest) =>
        frame.preferences.companionMemoryRequest(workspaceId, actorId, operation);
      // The version just read goes back with the switch, which ties the request to the state it
      // was decided on.
      const { version } = parseCompanionMemoryState(await request({ operation: "state", locale }));
      // Awaited before the local record is touched: if this request fails, the record keeps its
      // old setting.
      await request({ operation: "set-learning", enabled, version });
      // When the setting is already right, the same record is returned and its `updatedAt` doesn't
      // move.
      return change(scope, (record, now) =>
        record.memoryLearningEnabled === enabled
          ? record
          : { ...record, memoryLearningEnabled: enabled, updatedAt: now.toISOString() },
      );
    },

    async updateMemory(
      workspaceId: string,
      memoryId: string,
      edit: DigitalCompanionMemoryEdit,
    ): Promise<DigitalCompanionSnapshot> {
      requireValid(isIdentifier(memoryId));
      const scope = await frame.scope(workspaceId);
      const texts = readTexts(edit);
      const { pinned } = edit;
      requireValid(desktopDigitalCompanionMemoryContentAllowed(texts.content) && isBoolean(pinned));
      return change(scope, (record, now) => {
        // Looked up inside the edit, so a fact that was forgotten while the scope was being
        // resolved is reported as not found.
        const target = record.memories.find(
          (memory) =>
            memory.id === memoryId &&
            memory.status === "active" &&
            !isForgotten(memory) &&
            memoryVisibleToScope(memory, scope),
        );
        if (!target) throw new Error(NOT_FOUND);
        const next = confirmed(target, scope, now, { ...texts, pinned });
        // Only the target is replaced. The other facts stay the same objects, for which
        // `factFingerprint` already holds its hashes.
        const memories = record.memories.map((memory) => (memory === target ? next : memory));
        return { ...record, memories, updatedAt: now.toISOString() };
      });
    },

    async deleteMemory(workspaceId: string, memoryId: string): Promise<DigitalCompanionSnapshot> {
      requireValid(isIdentifier(memoryId));
      const scope = await frame.scope(workspaceId);
      return change(scope, (record, now) => {
        const at = now.toISOString();
        const target = record.memories.find(({ id }) => id === memoryId);
        // Being there and being visible is enough. Status and expiry aren't asked, so a fact that
        // has run out can still be deleted.
        if (!target || !memoryVisibleToScope(target, scope)) throw new Error(NOT_FOUND);
        const memories = forgetFacts(record.memories, new Set([memoryId]), scope, at);
        return { ...record, memories, updatedAt: at };
      });
    },

    async updateMemoryRecord(
      workspaceId: string,
      changes: readonly DigitalCompanionMemoryChange[],
    ): Promise<DigitalCompanionSnapshot> {
      // Comes before the map below, in which a second change with the same id would silently
      // replace the first.
      const ids = validateMemoryRecordIds(changes.map(({ id }) => id));
      const byId = new Map(
        changes.map((item) => {
          const texts = readTexts(item);
          // The length is measured on the normalised text, and 4 is also the least that the
          // evaluator's schema accepts. One bad item throws here, before the scope is even asked
          // for.
          requireValid(
            isOneOf(item.kind, companionMemoryKinds) &&
              texts.content.length >= 4 &&
              [texts.summary, texts.content].every(desktopDigitalCompanionMemoryImportTextAllowed),
          );
          // The texts come last so that the normalised ones replace those of the item.
          return [item.id, { ...item, ...texts }];
        }),
      );
      const scope = await frame.scope(workspaceId);
      const edit = (record: StoredDigitalCompanion, now: Date) => {
        requireMemoryRecord(record.memories, ids, scope, now);
        const memories = record.memories.map((memory) => {
          const item = byId.get(memory.id);
          return item ? changedMemory(memory, item, scope, now) : memory;
        });
        // `map` keeps length and order, so equal indexes mean the same fact. If three changes all
        // repeat what is stored, no object differs and the record is returned as it was, with its
        // old `updatedAt`.
        const isChanged = memories.some((memory, index) => memory !== record.memories[index]);
        return isChanged ? { ...record, memories, updatedAt: now.toISOString() } : record;
      };
      return change(scope, edit, true);
    },

    async deleteMemoryRecord(
      workspaceId: string,
      memoryIds: readonly string[],
    ): Promise<DigitalCompanionSnapshot> {
      const ids = validateMemoryRecordIds(memoryIds);
      const scope = await frame.scope(workspaceId);
      const forget = (record: StoredDigitalCompanion, now: Date) => {
        // Has to come before `forgetFacts`, so that one id that can't be found keeps the others
        // from being forgotten.
        requireMemoryRecord(record.memories, ids, scope, now);
        const at = now.toISOString();
        const memories = forgetFacts(record.memories, ids, scope, at);
        return { ...record, memories, updatedAt: at };
      };
      return change(scope, forget, true);
    },
  };
}
