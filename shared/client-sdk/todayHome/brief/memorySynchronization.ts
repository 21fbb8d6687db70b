/*
 * Stores the profile facts of a brief request as new companion memories. Each attempt reads the
 * memories with their version, filters the facts against exactly that text and writes the extended
 * list back under the same version. A conflicting write starts the whole sequence again, because
 * the memories that the filters relied on may have changed.
 */
import { companionMemoryContentAllowed } from "../../digitalCompanion/memory/admission.ts";
import type { DigitalCompanionMemory } from "../../digitalCompanion/memory/items.ts";
import { memoryOfProfileEntry } from "../../digitalCompanion/memory/profileEntries.ts";
import { comparableMemoryContent } from "../../digitalCompanion/memory/rules.ts";
import { profileCategories } from "../../digitalCompanion/profile/profile.ts";
import { failureField } from "../../errors/failures.ts";
import { isOneOf, isRecord, parseJson, valueAt } from "../../validation/values.ts";
import { groundedTodayBriefFacts } from "./facts.ts";
import type { TodayBriefMaterials } from "./materials.ts";
import { authorizeCompanionMemoryUnderstandingRequest } from "./memories.ts";

/** The stored memories, which a write may replace only in the version that it has read. */
export interface MemoryDocumentPort {
  get(): Promise<{ readonly memories: string; readonly version: number }>;
  update(memories: string, version: number): Promise<unknown>;
}

/**
 * Counts the memories written by this call; 0 means that no write took place.
 */
export interface MemorySynchronization {
  readonly added: number;
}

const MAX_TRIES = 3;

/** Another desktop has written meanwhile. */
const isConflict = (failure: unknown) => [409, 412].includes(failureField(failure, "status") as number);

/** Adds what a brief has found out about the member. Nothing comes back that they have corrected or forgotten. */
export async function synchronizeTodayBriefCompanionMemories(
  request: unknown,
  workspaceId: string,
  port: MemoryDocumentPort,
): Promise<MemorySynchronization> {
  for (let tries = 1; ; tries += 1) {
    const { memories: text, version } = await port.get();
    const list = parseJson(text);
    // Stops before any write, so a document that can't be read as a list isn't replaced by one
    // that holds just the new memories.
    if (!Array.isArray(list)) throw new Error("DIGITAL_COMPANION_STORE_INVALID");
    const stored = list.filter(isRecord) as Partial<DigitalCompanionMemory>[];
    // Taken from all stored records whatever their status, so an entry that is still stored but
    // inactive also keeps its key from being added again.
    const keys = new Set(stored.map(({ profileOrigin }) => profileOrigin?.key));
    const contents = new Set(stored.map(({ content = "" }) => comparableMemoryContent(content)));
    // Removes facts that quote a memory which no longer holds or whose wording has changed, before
    // the rest are checked against their sources.
    const authorized = authorizeCompanionMemoryUnderstandingRequest(request, text, workspaceId);
    const found = valueAt(authorized, "facts", "facts");
    const input = valueAt(authorized, "input") as TodayBriefMaterials;
    const { facts } = groundedTodayBriefFacts(Array.isArray(found) ? found : [], input);
    const added = facts
      .filter(
        (fact) =>
          fact.kind === "profile" &&
          !keys.has(fact.key) &&
          !contents.has(comparableMemoryContent(fact.text)) &&
          companionMemoryContentAllowed(fact.text),
      )
      .map(({ key, text: content, category }) =>
        memoryOfProfileEntry(
          { key, text: content, category: isOneOf(category, profileCategories) ? category : "basic" },
          crypto.randomUUID(),
          new Date(),
        ),
      );
    if (added.length === 0) return { added: 0 };
    try {
      // Writes back the list as parsed and not the filtered records, so entries that aren't
      // records are kept too.
      await port.update(JSON.stringify([...list, ...added]), version);
      return { added: added.length };
    } catch (failure) {
      // Conflicts on the first and second try go round again; the third is thrown, as is any other
      // failure at once.
      if (!isConflict(failure) || tries === MAX_TRIES) throw failure;
    }
  }
}
