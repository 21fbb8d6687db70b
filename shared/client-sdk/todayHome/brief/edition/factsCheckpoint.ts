import * as z from "zod/mini";
import { tryParse } from "../../../validation/parse.ts";
import { boundedString, list, timestamp } from "../../../validation/schemas.ts";
import { parseJson } from "../../../validation/values.ts";
import { briefFactSchema, type TodayBriefFact } from "../facts.ts";

/** The page's storage, where an extraction keeps what it has paid for. */
export type BriefStorage = Pick<Storage, "getItem" | "setItem">;

/** Of the rules that facts are extracted by. */
export const TODAY_BRIEF_FACTS_REVISION = 1;

const MAX_SOURCES = 2000;

const sourceVersion = z.lazy(() =>
  z.object({ id: boundedString(500, 1), signature: boundedString(100, 1), revision: z.number() }),
);

const checkpointSchema = z.lazy(() =>
  z.object({
    version: z.literal(1),
    revision: z.number(),
    facts: list(
      z.intersection(briefFactSchema, z.looseObject({ sourceVersions: list(sourceVersion, 100) })),
      MAX_SOURCES,
    ),
    /** The sources that have been read to their end. */
    sourceVersions: list(sourceVersion, MAX_SOURCES),
    updatedAt: timestamp,
    completedChunks: z.number(),
    splitBatches: z.number(),
  }),
);

interface CheckpointStep {
  /** The sources of which nothing is left to read. */
  readonly read: readonly string[];
  readonly facts: readonly TodayBriefFact[];
  readonly isComplete: boolean;
  readonly wasSplit?: boolean | undefined;
}

/** The facts of sources that haven't changed since an earlier extraction, of this edition or another. */
export function openTodayBriefFactsCheckpoint(
  storage: BriefStorage,
  storageKey: string,
  /** By source. */
  signatures: ReadonlyMap<string, string>,
  updatedAt: string,
) {
  const key = `${storageKey}:facts`;
  const revision = TODAY_BRIEF_FACTS_REVISION;
  const stored = tryParse(checkpointSchema, parseJson(storage.getItem(key) ?? ""));
  const isCurrent = ({ id, signature, revision: of }: z.infer<typeof sourceVersion>) =>
    of === revision && signatures.get(id) === signature;
  const versionOf = (id: string) => ({ id, signature: signatures.get(id) ?? "", revision });

  const read = new Map(stored?.sourceVersions.filter(isCurrent).map((version) => [version.id, version]));
  const facts = new Map(
    stored?.facts
      .filter(({ sourceVersions }) =>
        sourceVersions.every((version) => isCurrent(version) && read.has(version.id)),
      )
      .map((fact) => [`${fact.kind}:${fact.key}`, fact]),
  );
  let completedChunks = 0;
  let splitBatches = 0;

  function save(): void {
    const record: z.infer<typeof checkpointSchema> = {
      version: 1,
      revision,
      facts: [...facts.values()],
      sourceVersions: [...read.values()],
      updatedAt,
      completedChunks,
      splitBatches,
    };
    try {
      storage.setItem(key, JSON.stringify(record));
    } catch {
      // A full storage costs a second extraction after a restart, not the brief.
    }
  }
  // The sources of the others may be gone, and their quotes go with them.
  if (facts.size < (stored?.facts.length ?? 0)) save();

  return {
    isRead: (sourceId: string) => read.has(sourceId),
    facts: (): TodayBriefFact[] =>
      Array.from(facts.values(), ({ sourceVersions: _sources, ...fact }) => fact as TodayBriefFact),
    step({ read: ids, facts: found, isComplete, wasSplit = false }: CheckpointStep): void {
      for (const id of ids) read.set(id, versionOf(id));
      for (const fact of found)
        facts.set(`${fact.kind}:${fact.key}`, {
          ...fact,
          sourceVersions: fact.evidence.map(({ sourceId }) => versionOf(sourceId)),
        });
      completedChunks += Number(isComplete);
      splitBatches += Number(wasSplit);
      save();
    },
  };
}
