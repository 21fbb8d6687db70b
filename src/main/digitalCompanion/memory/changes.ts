/*
 * Reports what a conversation has made the companion remember or forget, and lets the user undo
 * either. The report is derived from the stored memories at the time of the call, so its states
 * follow expiry, replacement and later restores. Both changes run inside the frame's mutation on
 * the current record, then publish a new snapshot. Forgetting a fact makes active again what it
 * had replaced; restoring creates copies with new ids and moves the links between facts over to
 * them.
 */
import type { DigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import {
  companionMatterIsOpen,
  comparableMemoryContent,
  forgetMemory,
  hasExpired,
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

/** Whether the user sees it. */
const isThere = (memory: DigitalCompanionMemory, now: Date) =>
  memory.status === "active" && !isForgotten(memory) && !hasExpired(memory, now);

/** What a fact has replaced is dropped after a while. To forget the fact would then bring nothing back. */
const isSettled = ({ id, replaces }: DigitalCompanionMemory, memories: Memories): boolean =>
  replaces === true && !memories.some(({ supersededById }) => supersededById === id);

/**
 * `versions` comes from a group and so has at least one entry. The one the user sees is preferred,
 * then one not forgotten, then the first.
 */
function learnedChange(versions: Memories, memories: Memories, now: Date): CompanionMemoryChange {
  // One that was forgotten and brought back is in the list twice.
  const memory = (versions.find((each) => isThere(each, now)) ??
    versions.find((each) => !isForgotten(each)) ??
    versions[0]) as DigitalCompanionMemory;
  const { id, content, source, sourceSequence: sequence, pinned, expiresAt } = memory;
  // The order matters: a fact can be both forgotten and superseded, and then counts as undone.
  // "settled" is a visible fact that can no longer be undone, since nothing it replaced is left.
  const stateOf = () => {
    if (isForgotten(memory)) return "undone";
    if (memory.status === "superseded") return "replaced";
    if (!isThere(memory, now)) return "lapsed";
    return isSettled(memory, memories) ? "settled" : "done";
  };
  // `until` is given only for a fact that is not pinned, has an expiry and is not a matter still
  // open.
  return {
    kind: source === "model" ? "noticed" : "remembered",
    sequence,
    memories: [{ id, content }],
    state: stateOf(),
    ...(!pinned && expiresAt !== undefined && !companionMatterIsOpen(memory) && { until: expiresAt }),
  };
}

/** What was remembered and forgotten for the messages of a conversation, whether by a tool or by rules. */
function changesIn(memories: Memories, sessionId: string, now: Date): CompanionMemoryChange[] {
  // The same content learned from the same message forms one change, while the same content from
  // two messages gives two.
  const learned = Map.groupBy(
    memories.filter(({ sourceSessionId }) => sourceSessionId === sessionId),
    ({ sourceSequence, content }) => `${sourceSequence} ${comparableMemoryContent(content)}`,
  );
  // Superseded versions forgotten along with a fact are left out, so only the fact itself is
  // listed. A missing sequence counts as 0.
  const forgotten = Map.groupBy(
    memories.filter(
      ({ forgottenFor, status }) => forgottenFor?.sessionId === sessionId && status === "active",
    ),
    ({ forgottenFor }) => forgottenFor?.sequence ?? 0,
  );
  // Compared by content and not by id, because a restored fact has a new id.
  const there = new Set(
    memories.filter((memory) => isThere(memory, now)).map(({ content }) => comparableMemoryContent(content)),
  );
  const isBack = ({ content }: DigitalCompanionMemory) => there.has(comparableMemoryContent(content));
  return [
    ...Array.from(learned.values(), (versions) => learnedChange(versions, memories, now)),
    ...Array.from(forgotten, ([sequence, facts]): CompanionMemoryChange => {
      // If one of two forgotten facts is back, one is gone and the state stays "done"; with both
      // back it is "undone". "lapsed" needs every fact still gone to have expired, as restoring
      // would then do nothing.
      const gone = facts.filter((fact) => !isBack(fact));
      return {
        kind: "forgotten",
        sequence,
        memories: facts.map(({ id, content }) => ({ id, content })),
        state: gone.length === 0 ? "undone" : gone.every((fact) => hasExpired(fact, now)) ? "lapsed" : "done",
      };
    }),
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
      return changesIn(visible(record?.memories ?? [], scope), sessionId, frame.now());
    },

    async unrememberMemory(workspaceId: string, memoryId: string): Promise<DigitalCompanionSnapshot> {
      const scope = await frame.scope(workspaceId);
      const record = await frame.mutate(scope, (current) => {
        const now = frame.now();
        const at = now.toISOString();
        const target = visible(current.memories, scope).find(({ id }) => id === memoryId);
        // The response to the first attempt was lost.
        if (target && isForgotten(target)) return current;
        // Refuses an unknown, replaced or expired fact, and a settled one, whose removal could not
        // bring back what it replaced.
        if (!target || !isThere(target, now) || isSettled(target, current.memories))
          throw new Error(NOT_FOUND);
        const memories = current.memories.map((memory): DigitalCompanionMemory => {
          if (memory === target) return forgetMemory(memory, at);
          // Facts that pointed to the forgotten one lose that link and become active again: if B
          // had replaced A, forgetting B shows A. Those forgotten earlier stay as they are.
          const { supersededById, ...kept } = memory;
          return supersededById === memoryId && memory.status === "superseded" && !isForgotten(memory)
            ? { ...kept, status: "active", updatedAt: at }
            : memory;
        });
        return { ...current, memories, updatedAt: at };
      });
      return frame.publish(frame.snapshot(scope, record));
    },

    /** As new facts: what was forgotten stays so, and no other computer can bring it back. */
    async restoreMemories(
      workspaceId: string,
      memoryIds: readonly string[],
    ): Promise<DigitalCompanionSnapshot> {
      const scope = await frame.scope(workspaceId);
      const wanted = new Set(memoryIds);
      const record = await frame.mutate(scope, (current) => {
        const now = frame.now();
        const at = now.toISOString();
        // Content the user already sees, which a restore would otherwise double.
        const known = new Set(
          visible(current.memories, scope)
            .filter((memory) => isThere(memory, now))
            .map(({ content }) => comparableMemoryContent(content)),
        );
        const forgotten = visible(current.memories, scope).filter(
          (memory) => wanted.has(memory.id) && memory.status === "active" && isForgotten(memory),
        );
        // Fails only if no wanted id is a forgotten, active fact. If all of them have expired or
        // are already back, the record is returned unchanged further down, so a repeated request
        // succeeds.
        if (forgotten.length === 0) throw new Error(NOT_FOUND);
        const restored: DigitalCompanionMemory[] = [];
        // Each memory is copied once at most, which also ends the recursion if links form a
        // circle.
        const seen = new Set<DigitalCompanionMemory>();
        // From the id of a forgotten fact to that of its copy, used below to redirect links.
        const newIds = new Map<string | undefined, string>();
        // Copies a fact and, through the recursion, the chain it had replaced. If B had replaced
        // A, B becomes B2 and A becomes A2, which points to B2.
        function restore(memory: DigitalCompanionMemory, supersededById?: string): void {
          if (seen.has(memory)) return;
          seen.add(memory);
          const again = rememberAgain(memory, frame.createId(), at);
          newIds.set(memory.id, again.id);
          restored.push(supersededById === undefined ? again : { ...again, supersededById });
          // What it had replaced was forgotten with it, and comes back once the fact itself is undone.
          for (const earlier of current.memories)
            if (
              earlier.supersededById === memory.id &&
              earlier.status === "superseded" &&
              isForgotten(earlier)
            )
              restore(earlier, again.id);
        }
        for (const memory of forgotten)
          if (!hasExpired(memory, now) && !known.has(comparableMemoryContent(memory.content)))
            restore(memory);
        if (restored.length === 0) return current;
        // What speaks against others does so again, whether or not they were forgotten with it.
        const memories = [...restored, ...current.memories].map((memory): DigitalCompanionMemory => {
          // A fact not forgotten that still points to an old id now points to its copy. Forgotten
          // originals keep their old link, and copies already carry new ids, which are not keys of
          // the map.
          const supersededById = isForgotten(memory) ? undefined : newIds.get(memory.supersededById);
          return supersededById === undefined ? memory : { ...memory, supersededById };
        });
        return { ...current, memories, updatedAt: at };
      });
      return frame.publish(frame.snapshot(scope, record));
    },
  };
}
