import { createHash, randomUUID } from "node:crypto";
import type { MemoryImportOrigin } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import {
  formatCompanionMemoryMarkdown,
  parseDesktopDigitalCompanionMemoryImport,
} from "@corvane/client-sdk/digitalCompanion/memory/markdownFile.ts";
import {
  appendImportedMemoryDrafts,
  visibleActiveMemories,
  type MemoryDraft,
} from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import {
  DIGITAL_COMPANION_MEMORY_IMPORT_LIMIT as PART_SIZE,
  DIGITAL_COMPANION_MEMORY_LIMIT,
  type MemoryImportCandidate,
  type MemoryImportOutcome,
  type MemoryImportPreview,
  type MemoryImportResult,
} from "../../../shared/digitalCompanion/types.ts";
import {
  beginFileSelectionPhase,
  type FileSelectionDiagnostic,
} from "../../../shared/files/fileSelection.ts";
import { sameLogicalSession } from "../../identity/auth/records.ts";
import { localLogin } from "../../identity/localScope.ts";
import { assertWorkbenchAuthentication, currentWorkbenchAccess } from "../../identity/ownerAccess.ts";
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
import type { CompanionScope, MemoryFileSelection } from "../ports.ts";
import { normalizeSingleLine } from "../profile.ts";
import {
  bindCompanionMemoriesToWorkspace,
  MAX_IMPORT_RECEIPTS,
  type StoredDigitalCompanion,
} from "../record.ts";
import { requireScopeIdentifier, safeFileName } from "../conversations/sessions.ts";

const INVALID = "DIGITAL_COMPANION_MEMORY_IMPORT_INVALID";
const IDENTITY_CHANGED = "DIGITAL_COMPANION_MEMORY_IMPORT_IDENTITY_CHANGED";
const PREVIEW_MS = 15 * 60_000;
const MAX_PENDING = 20;
const SETTINGS = "settings";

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

const identityChanged = () => new Error(IDENTITY_CHANGED);

function readExclusions(indexes: readonly number[]): ReadonlySet<number> {
  const excluded = new Set(indexes);
  const isIndex = (index: number) =>
    Number.isSafeInteger(index) && index >= 1 && index <= DIGITAL_COMPANION_MEMORY_LIMIT;
  if (excluded.size !== indexes.length || !indexes.every(isIndex)) throw new Error(INVALID);
  return excluded;
}

/** The memory as a file that the member keeps, and files that they bring. */
export function memoryFiles(frame: CompanionFrame) {
  const { files, identity, store } = frame;
  const pending = new Map<string, PendingMemoryImport>();

  async function assertSame(scope: CompanionScope): Promise<void> {
    await frame.scope(scope.workspaceId);
    await scope.verify().catch(() => {
      throw identityChanged();
    });
  }

  /** For calls of an agent, which work for the owner of its session. */
  async function workbenchScope(workspaceId: string, bindingId: string): Promise<CompanionScope> {
    requireScopeIdentifier(bindingId, INVALID);
    const scope = await frame.scope(workspaceId);
    assertWorkbenchAuthentication(scope.actorId, scope.sessionId);
    const owner = currentWorkbenchAccess()?.owner;
    if (owner && !sameWorkbenchOwner(owner, scope)) throw identityChanged();
    return scope;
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

  async function readSelection(selection: MemoryFileSelection): Promise<string> {
    try {
      return await selection.read();
    } catch (failure) {
      if (failureCode(failure) === INVALID) throw failure;
      throw new Error("DIGITAL_COMPANION_MEMORY_IMPORT_READ_FAILED", { cause: failure });
    }
  }

  return {
    async exportMemory(workspaceId: string): Promise<boolean> {
      const scope = await frame.scope(workspaceId);
      const { record } = await frame.loadSynchronized(scope);
      const t = createTranslator(scope.locale);
      const title = t("desktop.digitalCompanion.memoryExportTitle", { name: record.name });
      const suffix = t("desktop.digitalCompanion.memoryFileSuffix");
      return files.save({
        content: formatCompanionMemoryMarkdown(
          visibleActiveMemories(record, scope, frame.now()),
          title,
          scope.locale,
        ),
        suggestedFileName: `${safeFileName(record.name)}-${suffix}.md`,
      });
    },

    async pickMemoryImport(workspaceId: string): Promise<MemoryImportPreview | undefined> {
      const pick = files.pick?.bind(files);
      if (!pick) throw new Error("DIGITAL_COMPANION_MEMORY_IMPORT_UNAVAILABLE");
      requireScopeIdentifier(workspaceId, "DIGITAL_COMPANION_WORKSPACE_INVALID");
      const operationId = randomUUID();

      async function phase<Result>(
        name: FileSelectionDiagnostic["phase"],
        work: () => Promise<Result>,
      ): Promise<Result> {
        const report = files.reportSelection?.bind(files);
        const end = beginFileSelectionPhase(report, operationId, "companion-memory", name);
        try {
          const result = await work();
          end(result === undefined ? "canceled" : "completed");
          return result;
        } catch (failure) {
          end("failed");
          throw failure;
        }
      }

      const login = await phase("local-session", () => localLogin(identity, identityChanged));
      const selection = await phase("dialog", () =>
        pick().catch((failure: unknown) => {
          throw new Error("DIGITAL_COMPANION_MEMORY_IMPORT_PICK_FAILED", { cause: failure });
        }),
      );
      if (!selection) return undefined;
      const scope = await phase("authorization", async () => {
        await login.verify();
        const resolved = await frame.scope(workspaceId);
        if (!sameLogicalSession(login, resolved)) throw identityChanged();
        return resolved;
      });
      const text = await phase("read", () => readSelection(selection));
      return phase("preview", async () => {
        await login.verify();
        const preview = await prepare(scope, selection.fileName, text, SETTINGS);
        await login.verify();
        return preview;
      });
    },

    importMemory: (workspaceId: string, importId: string, excludedIndexes: readonly number[] = []) =>
      commit(workspaceId, importId, excludedIndexes, SETTINGS),

    async previewWorkbenchMemoryImport(
      workspaceId: string,
      selection: MemoryFileSelection,
      bindingId: string,
    ): Promise<MemoryImportPreview> {
      const scope = await workbenchScope(workspaceId, bindingId);
      const text = await selection.read();
      await assertSame(scope);
      return prepare(scope, selection.fileName, text, `workbench:${bindingId}`);
    },

    async importWorkbenchMemory(
      workspaceId: string,
      importId: string,
      bindingId: string,
    ): Promise<MemoryImportOutcome> {
      await workbenchScope(workspaceId, bindingId);
      return (await commit(workspaceId, importId, [], `workbench:${bindingId}`)).outcome;
    },
  };
}
