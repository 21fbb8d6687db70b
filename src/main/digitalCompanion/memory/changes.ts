import type { DigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import {
  comparableMemoryContent,
  isForgotten,
  memoryVisibleToScope,
  rememberAgain,
} from "@corvane/client-sdk/digitalCompanion/memory/rules.ts";
import type {
  CompanionMemoryChange,
  DigitalCompanionSnapshot,
} from "../../../shared/digitalCompanion/types.ts";
import type { CompanionFrame } from "../frame.ts";
import type { CompanionScope } from "../ports.ts";
import { requireScopeIdentifier } from "../conversations/sessions.ts";

type Memories = readonly DigitalCompanionMemory[];

const NOT_FOUND = "DIGITAL_COMPANION_MEMORY_NOT_FOUND";

const isKnown = (memory: DigitalCompanionMemory) => memory.status === "active" && !isForgotten(memory);

/** What was remembered and forgotten for the messages of a conversation, whether by a tool or by rules. */
function changesIn(memories: Memories, sessionId: string): CompanionMemoryChange[] {
  const known = new Map(
    memories.filter(isKnown).map((memory) => [comparableMemoryContent(memory.content), memory.id]),
  );
  const currentId = ({ content }: DigitalCompanionMemory) => known.get(comparableMemoryContent(content));
  const remembered = memories
    .filter((memory) => memory.source === "explicit" && memory.sourceSessionId === sessionId)
    .map((memory) => ({ memory, id: currentId(memory) ?? memory.id }));
  const forgotten = Map.groupBy(
    memories.filter(({ forgottenFor }) => forgottenFor?.sessionId === sessionId),
    ({ forgottenFor }) => forgottenFor?.sequence ?? 0,
  );
  return [
    // One that was forgotten and remembered again is in the list twice.
    ...new Map(remembered.map((each) => [`${each.memory.sourceSequence} ${each.id}`, each]))
      .values()
      .map(({ memory, id }): CompanionMemoryChange => ({
        kind: "remembered",
        sequence: memory.sourceSequence,
        memories: [{ id, content: memory.content }],
        isUndone: currentId(memory) === undefined,
      })),
    ...[...forgotten].map(([sequence, facts]): CompanionMemoryChange => ({
      kind: "forgotten",
      sequence,
      memories: facts.map(({ id, content }) => ({ id, content })),
      isUndone: facts.every((fact) => currentId(fact) !== undefined),
    })),
  ];
}

export function memoryChanges(frame: CompanionFrame) {
  const visible = (memories: Memories, scope: CompanionScope) =>
    memories.filter((memory) => memoryVisibleToScope(memory, scope));

  return {
    async memoryChanges(workspaceId: string, sessionId: string): Promise<readonly CompanionMemoryChange[]> {
      requireScopeIdentifier(sessionId, "DIGITAL_COMPANION_SESSION_INVALID");
      const scope = await frame.scope(workspaceId);
      const record = await frame.store.load(scope);
      return changesIn(visible(record?.memories ?? [], scope), sessionId);
    },

    /** As new facts: what was forgotten stays so, and no other computer can bring it back. */
    async restoreMemories(
      workspaceId: string,
      memoryIds: readonly string[],
    ): Promise<DigitalCompanionSnapshot> {
      const scope = await frame.scope(workspaceId);
      const wanted = new Set(memoryIds);
      const record = await frame.mutate(scope, (current) => {
        const at = frame.now().toISOString();
        const known = new Set(
          current.memories.filter(isKnown).map(({ content }) => comparableMemoryContent(content)),
        );
        const forgotten = visible(current.memories, scope).filter(
          (memory) => wanted.has(memory.id) && isForgotten(memory),
        );
        if (forgotten.length === 0) throw new Error(NOT_FOUND);
        const restored = forgotten
          .filter(({ content }) => !known.has(comparableMemoryContent(content)))
          .map((memory) => rememberAgain(memory, frame.createId(), at));
        return restored.length === 0
          ? current
          : { ...current, memories: [...restored, ...current.memories], updatedAt: at };
      });
      return frame.publish(frame.snapshot(scope, record));
    },
  };
}
