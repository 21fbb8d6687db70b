import type { DigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import {
  explicitMemoryDraft,
  type MemoryDraft,
} from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import type { MemoryImportItem } from "@corvane/client-sdk/digitalCompanion/memory/markdownFile.ts";
import {
  companionMatterIsOpen,
  hasExpired,
  isAskedFor,
  isForgotten,
  memoryVisibleToScope,
  type MemoryScope,
} from "@corvane/client-sdk/digitalCompanion/memory/rules.ts";
import {
  DIGITAL_COMPANION_MEMORY_IMPORT_LIMIT as PART_SIZE,
  DIGITAL_COMPANION_MEMORY_LIMIT,
  type MemoryImportCandidate,
  type MemoryImportOutcome,
} from "../../../shared/digitalCompanion/types.ts";
import { MAX_COMPANION_MEMORIES } from "../record.ts";

/** Which entries of a file are new, and the parts in which a long one is imported. */

type Decision = Pick<MemoryImportCandidate, "status" | "reason" | "duplicateMemoryId">;

export interface MemoryImportPlan {
  readonly importable: readonly MemoryDraft[];
  readonly duplicateCount: number;
  readonly capacitySkippedCount: number;
  /** By the entry's index. */
  readonly decisions: ReadonlyMap<number, Decision>;
}

export const importedDraft = (item: MemoryImportItem): MemoryDraft => ({
  ...explicitMemoryDraft(item, item.index),
  source: "user-edited",
  pinned: item.pinned,
});

const identityOf = ({ scope, content }: Pick<DigitalCompanionMemory, "scope" | "content">) =>
  `${scope}:${content.replace(/\r\n?/g, "\n").trim()}`;

/**
 * A fact that was forgotten, has lapsed or was replaced counts as known: a file doesn't bring it back. What was only
 * noticed is asked for by its import, and makes room for others.
 */
export function planMemoryImport(
  memories: readonly DigitalCompanionMemory[],
  drafts: readonly MemoryDraft[],
  scope: MemoryScope,
  now: Date,
): MemoryImportPlan {
  const isActive = (memory: DigitalCompanionMemory) => memory.status === "active" && !isForgotten(memory);
  const givesWay = (memory: DigitalCompanionMemory) =>
    isActive(memory) && !isAskedFor(memory) && !companionMatterIsOpen(memory);
  const kept = memories.filter((memory) => !givesWay(memory));
  const known = new Map(
    memories
      .filter(
        (memory) => memoryVisibleToScope(memory, scope) && (!givesWay(memory) || hasExpired(memory, now)),
      )
      // Of equal facts the one that holds counts.
      .toSorted((one, other) => Number(isActive(one)) - Number(isActive(other)))
      // Account facts hold in this workspace as well.
      .map((memory) => [identityOf({ scope: "workspace", content: memory.content }), memory]),
  );
  const slots = Math.max(
    0,
    Math.min(
      DIGITAL_COMPANION_MEMORY_LIMIT - kept.filter(isActive).length,
      MAX_COMPANION_MEMORIES - kept.length,
    ),
  );
  const seen = new Set<string>();
  const importable: MemoryDraft[] = [];
  const decisions = new Map<number, Decision>();
  let [duplicateCount, capacitySkippedCount] = [0, 0];
  for (const draft of drafts) {
    const identity = identityOf(draft);
    const stored = known.get(identity);
    if (stored || seen.has(identity)) {
      const isPast = stored && (stored.status !== "active" || isForgotten(stored) || hasExpired(stored, now));
      duplicateCount += 1;
      decisions.set(draft.sourceSequence, {
        status: "duplicate",
        reason: isPast ? "historical" : "duplicate",
        ...(stored && { duplicateMemoryId: stored.id }),
      });
    } else if (importable.length < slots) {
      importable.push(draft);
      decisions.set(draft.sourceSequence, { status: "ready" });
    } else {
      capacitySkippedCount += 1;
      decisions.set(draft.sourceSequence, { status: "capacity", reason: "capacity" });
    }
    seen.add(identity);
  }
  return { importable, duplicateCount, capacitySkippedCount, decisions };
}

export const resolveImportCandidates = (
  candidates: readonly MemoryImportCandidate[],
  { decisions }: MemoryImportPlan,
  excluded: ReadonlySet<number> = new Set(),
): MemoryImportCandidate[] =>
  candidates.map((candidate) => {
    if (candidate.status === "blocked") return candidate;
    if (excluded.has(candidate.index)) return { ...candidate, status: "excluded", reason: "excluded" };
    return { ...candidate, ...decisions.get(candidate.index) };
  });

/** A long file is imported in parts, which are numbered from 0 and stay small enough to be edited and undone. */
const partAt = (index: number) => Math.floor((index - 1) / PART_SIZE);
const numberIn = (index: number) => ((index - 1) % PART_SIZE) + 1;
export const partId = (importId: string, part: number) => (part === 0 ? importId : `${importId}:${part}`);

export const isPartOf = (importId: string, id: string) => id === importId || id.startsWith(`${importId}:`);

export const selectionOf = (excluded: ReadonlySet<number>, part: number): string =>
  [...excluded]
    .filter((index) => partAt(index) === part)
    .map(numberIn)
    .sort((one, other) => one - other)
    .join(",");

const partsOf = (candidates: readonly MemoryImportCandidate[]): MemoryImportCandidate[][] =>
  Object.values(Object.groupBy(candidates, ({ index }) => partAt(index))).map((part) =>
    (part ?? []).map((candidate) => ({ ...candidate, index: numberIn(candidate.index) })),
  );

function outcomeOf(
  importId: string,
  fileName: string,
  resolved: readonly MemoryImportCandidate[],
): MemoryImportOutcome {
  const candidates = resolved.map((candidate): MemoryImportCandidate =>
    candidate.status === "ready" ? { ...candidate, status: "imported" } : candidate,
  );
  const count = (status: MemoryImportCandidate["status"]) =>
    candidates.filter((candidate) => candidate.status === status).length;
  return {
    importId,
    fileName,
    totalCount: candidates.length,
    importedCount: count("imported"),
    duplicateCount: count("duplicate"),
    blockedCount: count("blocked"),
    capacitySkippedCount: count("capacity"),
    excludedCount: count("excluded"),
    candidates,
  };
}

/** What the member sees: one import, whose entries are numbered as in the file. */
export function joinedOutcome(parts: readonly MemoryImportOutcome[]): MemoryImportOutcome {
  const [first] = parts as readonly [MemoryImportOutcome];
  const candidates = parts
    .flatMap((part) => part.candidates)
    .map((candidate, position) => ({ ...candidate, index: position + 1 }));
  return outcomeOf(first.importId, first.fileName, candidates);
}

/** Those of its parts, in their order. */
export const outcomesOf = (
  importId: string,
  fileName: string,
  resolved: readonly MemoryImportCandidate[],
): MemoryImportOutcome[] =>
  partsOf(resolved).map((candidates, part) => outcomeOf(partId(importId, part), fileName, candidates));

/** Adds the new entries part by part, so that the file's first one comes first. */
export const withImported = (
  memories: readonly DigitalCompanionMemory[],
  { importable }: MemoryImportPlan,
  importId: string,
  append: (
    memories: readonly DigitalCompanionMemory[],
    drafts: readonly MemoryDraft[],
    partId: string,
  ) => readonly DigitalCompanionMemory[],
): readonly DigitalCompanionMemory[] =>
  [...Map.groupBy(importable, ({ sourceSequence }) => partAt(sourceSequence))].reduceRight(
    (known, [part, drafts]) =>
      append(
        known,
        drafts.map((draft) => ({ ...draft, sourceSequence: numberIn(draft.sourceSequence) })),
        partId(importId, part),
      ),
    memories,
  );
