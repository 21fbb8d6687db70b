import { createHash, randomUUID } from "node:crypto";
import type { MemoryImportOrigin } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import { parseDesktopDigitalCompanionMemoryImport } from "@corvane/client-sdk/digitalCompanion/memory/markdownFile.ts";
import {
  appendImportedMemoryDrafts,
  type MemoryDraft,
} from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import {
  DIGITAL_COMPANION_MEMORY_IMPORT_LIMIT as PART_SIZE,
  DIGITAL_COMPANION_MEMORY_LIMIT,
  type MemoryImportCandidate,
  type MemoryImportOutcome,
  type MemoryImportPreview,
  type MemoryImportResult,
} from "../../../shared/digitalCompanion/types.ts";
import type { CompanionFrame } from "../frame.ts";
import { mapInTurns } from "../inTurns.ts";
import {
  importedDraft,
  isPartOf,
  joinedOutcome,
  outcomesOf,
  partId,
  planMemoryImport,
  resolveImportCandidates,
  selectionOf,
  withImported,
} from "./importing.ts";
import type { CompanionScope } from "../ports.ts";
import { normalizeSingleLine } from "../profile.ts";
import {
  bindCompanionMemoriesToWorkspace,
  MAX_IMPORT_RECEIPTS,
  type StoredDigitalCompanion,
} from "../record.ts";
import { requireScopeIdentifier } from "../conversations/sessions.ts";

export const INVALID = "DIGITAL_COMPANION_MEMORY_IMPORT_INVALID";
const IDENTITY_CHANGED = "DIGITAL_COMPANION_MEMORY_IMPORT_IDENTITY_CHANGED";
const PREVIEW_MS = 15 * 60_000;
const MAX_PENDING = 20;
/** Binds an import to the settings, as an agent's is to its session. */
export const SETTINGS = "settings";

/** A file that has been read, until the user decides about it. */
interface PendingMemoryImport {
  readonly scope: CompanionScope;
  readonly drafts: readonly MemoryDraft[];
  readonly expiresAt: number;
  /** Who may commit it: the settings, or one agent session. */
  readonly binding: string;
  readonly authSessionId: string;
  readonly origin: MemoryImportOrigin;
  readonly candidates: readonly MemoryImportCandidate[];
}

export const identityChanged = () => new Error(IDENTITY_CHANGED);

function readExclusions(indexes: readonly number[]): ReadonlySet<number> {
  const excluded = new Set(indexes);
  const isIndex = (index: number) =>
    Number.isSafeInteger(index) && index >= 1 && index <= DIGITAL_COMPANION_MEMORY_LIMIT;
  if (excluded.size !== indexes.length || !indexes.every(isIndex)) throw new Error(INVALID);
  return excluded;
}

/** Files that have been read: what they would add, and adding it once the user has decided. */
export function memoryImports(frame: CompanionFrame) {
  const { store } = frame;
  const pending = new Map<string, PendingMemoryImport>();

  async function assertSame(scope: CompanionScope): Promise<void> {
    await frame.scope(scope.workspaceId);
    await scope.verify().catch(() => {
      throw identityChanged();
    });
  }

  function keep(importId: string, item: PendingMemoryImport): void {
    const now = frame.now().getTime();
    for (const [id, { expiresAt }] of pending) if (expiresAt <= now) pending.delete(id);
    for (const id of pending.keys()) {
      if (pending.size < MAX_PENDING) break;
      pending.delete(id);
    }
    pending.set(importId, item);
  }

  async function prepare(
    scope: CompanionScope,
    name: string,
    text: string,
    binding: string,
  ): Promise<MemoryImportPreview> {
    const parts = await mapInTurns(parseDesktopDigitalCompanionMemoryImport(text, PART_SIZE), (part) => part);
    const drafts = parts.flatMap(({ items }) => items.map(importedDraft));
    const candidates = parts.flatMap((part) => part.candidates);
    const stored = await store.load(scope);
    const memories = stored ? bindCompanionMemoriesToWorkspace(stored, scope.workspaceId).memories : [];
    const plan = planMemoryImport(memories, drafts, scope, frame.now());
    const importId = randomUUID();
    const fileName = normalizeSingleLine(name, 300, INVALID);
    await assertSame(scope);
    keep(importId, {
      scope,
      drafts,
      expiresAt: frame.now().getTime() + PREVIEW_MS,
      binding,
      authSessionId: scope.sessionId,
      origin: {
        fileName,
        sha256: createHash("sha256").update(text).digest("hex"),
        source: binding === SETTINGS ? "settings" : "workbench",
      },
      candidates,
    });
    const importableCount = plan.importable.length;
    return {
      importId,
      fileName,
      totalCount: candidates.length,
      blockedCount: candidates.length - drafts.length,
      importableCount,
      duplicateCount: plan.duplicateCount,
      capacitySkippedCount: plan.capacitySkippedCount,
      accountCount: 0,
      workspaceCount: importableCount,
      candidates: resolveImportCandidates(candidates, plan),
    };
  }

  async function commit(
    workspaceId: string,
    importId: string,
    excludedIndexes: readonly number[],
    binding: string,
  ): Promise<MemoryImportResult> {
    requireScopeIdentifier(importId, INVALID);
    const excluded = readExclusions(excludedIndexes);
    const scope = await frame.scope(workspaceId);
    const item = pending.get(importId);
    // Another desktop may have imported the same file. Where it can't be asked, the import itself fails later.
    await frame.loadSynchronized(scope).catch(() => undefined);

    let outcome: MemoryImportOutcome | undefined;
    let isReplay = false;
    const importInto = async (record: StoredDigitalCompanion) => {
      await assertSame(scope);
      const now = frame.now();
      const receipts = record.memoryImportReceipts ?? [];
      const made = receipts.filter((receipt) => isPartOf(importId, receipt.outcome.importId));
      if (made.length > 0) {
        const isSame = made.every(
          (receipt, part) =>
            // The oldest receipts go first, and the rest says only a part of what was done.
            receipt.outcome.importId === partId(importId, part) &&
            receipt.binding === binding &&
            receipt.workspaceId === workspaceId &&
            receipt.authSessionId === scope.sessionId &&
            receipt.expiresAt > now.getTime() &&
            receipt.selection === selectionOf(excluded, part),
        );
        if (!isSame) throw new Error(INVALID);
        isReplay = true;
        outcome = joinedOutcome(made.map((receipt) => receipt.outcome));
        return record;
      }
      const isUsable =
        item !== undefined &&
        item.expiresAt > now.getTime() &&
        item.binding === binding &&
        item.authSessionId === scope.sessionId &&
        sameWorkbenchOwner(item.scope, scope) &&
        [...excluded].every((index) => item.drafts.some(({ sourceSequence }) => sourceSequence === index));
      if (!isUsable) throw new Error(INVALID);
      const { expiresAt, authSessionId, origin } = item;
      const drafts = item.drafts.filter(({ sourceSequence }) => !excluded.has(sourceSequence));
      const plan = planMemoryImport(record.memories, drafts, scope, now);
      const resolved = resolveImportCandidates(item.candidates, plan, excluded);
      const outcomes = outcomesOf(importId, origin.fileName, resolved);
      outcome = joinedOutcome(outcomes);
      return {
        ...record,
        memories: withImported(record.memories, plan, importId, (memories, own, part) =>
          appendImportedMemoryDrafts(
            memories,
            own,
            scope,
            `memory-import:${part}`,
            now,
            frame.createId,
            origin,
          ),
        ),
        memoryImportReceipts: [
          ...receipts.filter((receipt) => receipt.expiresAt > now.getTime()),
          ...outcomes.map((made, part) => ({
            workspaceId,
            binding,
            authSessionId,
            expiresAt,
            selection: selectionOf(excluded, part),
            outcome: made,
          })),
        ].slice(-MAX_IMPORT_RECEIPTS),
        updatedAt: now.toISOString(),
      };
    };
    const record = await frame.mutate(scope, importInto, true);
    pending.delete(importId);
    if (!outcome) throw new Error(INVALID);
    const snapshot = frame.snapshot(scope, record);
    if (!isReplay && outcome.importedCount > 0) frame.publish(snapshot);
    const { importedCount, duplicateCount, blockedCount, capacitySkippedCount } = outcome;
    return { snapshot, importedCount, duplicateCount, blockedCount, capacitySkippedCount, outcome };
  }

  /** All that an import may add, until it is done. */
  function factsOf(importId: string, binding: string): readonly string[] | undefined {
    const item = pending.get(importId);
    return item?.binding === binding ? item.drafts.map(({ content }) => content) : undefined;
  }

  return { assertSame, prepare, factsOf, commit };
}
