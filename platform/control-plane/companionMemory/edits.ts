import type { DigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import type {
  CompanionMemoryEdit,
  CompanionMemoryEditItem,
} from "@corvane/client-sdk/digitalCompanion/memory/requests.ts";
import { forgetFacts, sameValue } from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import {
  keyAfterEdit,
  isForgotten,
  memoryExpiry,
} from "@corvane/client-sdk/digitalCompanion/memory/rules.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { changeFacts, type Member, type StoredFact } from "./facts.ts";

const isInForce = (memory: DigitalCompanionMemory, { lifecycle, ...fields }: CompanionMemoryEditItem) =>
  Object.entries(fields).every(([name, value]) => sameValue(memory[name as keyof typeof fields], value)) &&
  (!lifecycle || lifecycle.state === memory.lifecycle?.state);

/** What the user writes counts as confirmed by them, and begins its lifetime anew. */
function edited(
  memory: DigitalCompanionMemory,
  edit: CompanionMemoryEditItem,
  now: Date,
): DigitalCompanionMemory {
  const { lifecycle, ...fields } = edit;
  const at = now.toISOString();
  const { expiresAt: _, ...next } = { ...memory, ...fields };
  return {
    ...next,
    ...(lifecycle && { lifecycle: { ...lifecycle, userControlled: true, updatedAt: at } }),
    memoryKey: keyAfterEdit(memory, next),
    confidence: 1,
    reasonCode: "EXPLICIT_REQUEST",
    source: "user-edited",
    updatedAt: at,
    lastConfirmedAt: at,
    ...(!next.pinned && { expiresAt: memoryExpiry(next.kind, now) }),
  };
}

/**
 * Makes all edits of a request, or none. An edit that is in force already succeeds, since a desktop that
 * got no answer sends it again; one of a fact that has changed since the user saw it is a conflict. What is
 * to be forgotten is, whatever else has happened to it.
 */
export function editFacts(plane: ControlPlane, member: Member, request: CompanionMemoryEdit): void {
  const { version, edits, forgetIds } = request;
  const now = new Date(plane.now());
  const forgotten = new Set(forgetIds);
  changeFacts(plane, member, (memories, facts) => {
    const known = new Map(facts.map((fact) => [fact.memory.id, fact]));
    const changes = new Map<string, DigitalCompanionMemory>();
    for (const edit of edits) {
      const fact: StoredFact | undefined = known.get(edit.id);
      if (!fact) throw new ApiError(404, "COMPANION_MEMORY_NOT_FOUND");
      const { memory, changedIn } = fact;
      if (forgotten.has(edit.id)) continue;
      if (isForgotten(memory)) throw new ApiError(409, "COMPANION_MEMORY_FORGOTTEN");
      if (isInForce(memory, edit)) continue;
      if (changedIn > version || memory.status !== "active")
        throw new ApiError(409, "COMPANION_MEMORY_VERSION_CONFLICT");
      changes.set(edit.id, edited(memory, edit, now));
    }
    const isNew = (id: string) => {
      const memory = known.get(id)?.memory;
      return memory !== undefined && !isForgotten(memory);
    };
    if (changes.size === 0 && !forgetIds.some(isNew)) return memories;
    const next = memories.map((memory) => changes.get(memory.id) ?? memory);
    return forgetFacts(next, forgotten, member, now.toISOString());
  });
}
