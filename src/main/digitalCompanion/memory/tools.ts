/*
 * Builds the functions through which agents search, add and forget facts in a workspace's memory.
 * A search loads the synchronised record, filters and scores the recallable facts, and cuts the
 * ordered list to the limit. Both writes first prove that the given sequence is a user's message
 * in a session of this scope, and use its words to decide whether the user must confirm. They
 * repeat that proof inside the mutation, because time has passed, and change the record there. The
 * scope is checked once more before a snapshot is published and an answer returned.
 */
import {
  admitDesktopDigitalCompanionMemory,
  companionMemoryLearningText,
} from "@corvane/client-sdk/digitalCompanion/memory/admission.ts";
import type {
  DigitalCompanionMemory,
  MemorySource,
} from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import {
  desktopDigitalCompanionMemoryContentAllowed,
  desktopDigitalCompanionMemoryImportTextAllowed,
} from "@corvane/client-sdk/digitalCompanion/memory/markdownFile.ts";
import { currentFirst } from "@corvane/client-sdk/digitalCompanion/memory/laterWords.ts";
import {
  digitalPartnerMemoryScore,
  digitalPartnerTextSearch,
} from "@corvane/client-sdk/digitalCompanion/memory/matching.ts";
import {
  explicitMemoryDraft,
  forgetFacts,
  isNamedBy,
  markWorkbenchMemoryTurn,
  mergeMemoryDrafts,
  visibleActiveMemories,
  type MemoryDraft,
} from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import {
  comparableMemoryContent,
  isAskedFor,
  isForgotten,
  memorySubject,
  memoryTextOverlap,
  memoryVisibleToScope,
} from "@corvane/client-sdk/digitalCompanion/memory/rules.ts";
import {
  memoryRequestIn,
  type MemoryRequestInWords,
} from "@corvane/client-sdk/digitalCompanion/memory/requestsInWords.ts";
import type { CompanionMemoryKind } from "@corvane/client-sdk/digitalCompanion/memory/vocabulary.ts";
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import { typedText } from "@corvane/client-sdk/workbench/history.ts";
import { workbenchPromptWithoutExecutableMentions } from "@corvane/client-sdk/workbench/mentions.ts";
import { isIdentifier, isPlainText } from "@corvane/client-sdk/validation/values.ts";
import { DIGITAL_COMPANION_MEMORY_LIMIT } from "../../../shared/digitalCompanion/types.ts";
import { assertMemoryScope } from "./scope.ts";
import type { CompanionFrame } from "../frame.ts";
import { mapInTurns } from "../inTurns.ts";
import type { CompanionScope } from "../ports.ts";
import { requireMemorySession, requireScopeIdentifier } from "../conversations/sessions.ts";

/** A fact as agents see it. */
export interface CompanionMemoryToolEntry {
  readonly id: string;
  readonly scope: "workspace";
  readonly kind: CompanionMemoryKind;
  readonly summary: string;
  readonly content: string;
  readonly createdAt: string;
  /** When the user last said so: of two facts that contradict each other, the newer one counts. */
  readonly saidAt: string;
}

/** Shows the user whole facts that are to be written or forgotten. Rejects unless they agree. */
export type ConfirmFacts = (facts: readonly string[]) => Promise<void>;

const INVALID = "DIGITAL_COMPANION_MEMORY_INVALID";
const TURN_INVALID = "DIGITAL_COMPANION_MEMORY_TURN_INVALID";
const MAX_QUERY_LENGTH = 4000;
const MAX_CONTENT_LENGTH = 1000;
const DEFAULT_LIMIT = 10;

const companionMemoryToolEntry = (memory: DigitalCompanionMemory): CompanionMemoryToolEntry => ({
  id: memory.id,
  scope: "workspace",
  kind: memory.kind,
  summary: memory.summary,
  content: memory.content,
  createdAt: memory.learnedAt,
  saidAt: memory.lastConfirmedAt,
});

/**
 * A match ends at white space, quotes, angle brackets or a backtick. The lookbehind skips a scheme
 * glued to a preceding letter, digit or underscore.
 */
const WEB_ADDRESS = /(?<![A-Za-z0-9_])https?:\/\/[^\s<>"'`]*/gi;

/** Addresses may be remembered, unless they hold a login. */
function workbenchMemoryContentAllowed(content: string): boolean {
  // Normalising first turns full-width letters, colons and slashes into plain ones, so that an
  // address written with them is found by the pattern too.
  const text = content.normalize("NFKC");
  const isPlainAddress = (address: string) => {
    const url = URL.parse(address);
    return url !== null && url.username === "" && url.password === "";
  };
  return (
    desktopDigitalCompanionMemoryContentAllowed(text) &&
    (text.match(WEB_ADDRESS) ?? []).every(isPlainAddress) &&
    desktopDigitalCompanionMemoryImportTextAllowed(text.replace(/https?:\/\//gi, "https//"))
  );
}

function draftOf(text: string, sourceSequence: number): MemoryDraft {
  // The length is measured before trimming, so 1000 characters pass and 1001 fail even if the last
  // one is a space.
  const isText = text.length <= MAX_CONTENT_LENGTH && isPlainText(text);
  const content = text.trim();
  // The prefix phrases the content as a request to remember, since only the decision "explicit" is
  // accepted below. The draft then gets the bare content back, without the prefix.
  const admission =
    isText && workbenchMemoryContentAllowed(content)
      ? admitDesktopDigitalCompanionMemory(`请记住：${content}`)
      : undefined;
  if (admission?.decision !== "explicit") throw new Error(INVALID);
  return explicitMemoryDraft({ ...admission, content }, sourceSequence);
}

/** What the user asks for in so many words needs no click. A message that says anything else is no such request. */
const plainRequestIn = (message: string): MemoryRequestInWords | undefined =>
  memoryRequestIn(workbenchPromptWithoutExecutableMentions(message));

/**
 * After a write by its agent a turn has nothing more to teach. Rules still carry out a request to forget if the agent
 * has only saved something, or if everything is meant, of which it may have found a part.
 */
function turnsAfterWrite(
  markers: readonly string[],
  message: string,
  { sessionId, sequence }: MemorySource,
  hasForgotten: boolean,
) {
  const said = companionMemoryLearningText(workbenchPromptWithoutExecutableMentions(message));
  const admission = admitDesktopDigitalCompanionMemory(said);
  // Unchanged markers leave the turn open for the rules. After a save, any request to forget stays
  // open; after a deletion, only one with the query "*" does. In the other cases the turn is
  // marked as done.
  const isLeft = admission.decision === "forget" && (!hasForgotten || admission.query === "*");
  return isLeft ? markers : markWorkbenchMemoryTurn(markers, sessionId, sequence);
}

/** What agents may do with the memory. A write belongs to the user's message that the agent is answering. */
export function memoryTools(frame: CompanionFrame) {
  /** Resolves with what the user said. */
  async function assertTurn(scope: CompanionScope, sessionId: string, sequence: number): Promise<string> {
    requireScopeIdentifier(sessionId, "DIGITAL_COMPANION_SESSION_INVALID");
    if (!Number.isSafeInteger(sequence) || sequence < 1) throw new Error(TURN_INVALID);
    await assertMemoryScope(frame, scope);
    const { workbench } = await frame.workbench();
    const session = requireMemorySession(await workbench.getSession(sessionId), scope);
    if (session.id !== sessionId || (session.ownerScope && !sameWorkbenchOwner(session.ownerScope, scope)))
      throw new Error("DIGITAL_COMPANION_SESSION_SCOPE_DENIED");
    const history = await workbench.history(sessionId);
    // A write has to hang on something the user said, so a sequence that is absent from the
    // history, or belongs to another kind of entry, is refused.
    const message = history.find((entry) => entry.sequence === sequence);
    if (message?.kind !== "user-message") throw new Error(TURN_INVALID);
    // Reading the session and its history took time, in which the sign-in or the workspace may
    // have changed.
    await assertMemoryScope(frame, scope);
    return typedText(message);
  }

  return {
    async searchWorkbenchMemories(
      workspaceId: string,
      input: { readonly query?: string | undefined; readonly limit?: number | undefined },
    ) {
      const scope = await frame.scope(workspaceId);
      await assertMemoryScope(frame, scope);
      const query = input.query?.trim() ?? "";
      const { limit = DEFAULT_LIMIT } = input;
      // The query is measured after trimming. The limit must be a whole number from 1 to 100, and
      // a value outside is refused rather than clamped.
      if (query.length > MAX_QUERY_LENGTH || !Number.isSafeInteger(limit) || limit < 1 || limit > 100)
        throw new Error("DIGITAL_COMPANION_MEMORY_QUERY_INVALID");
      const { record } = await frame.loadSynchronized(scope);
      const candidates = await frame.recallableFacts(scope, record);
      const { facts, exactIds } = await frame.store.readMarkdown(scope, query, candidates, []);
      const exact = new Set(exactIds);
      const search = digitalPartnerTextSearch(query);
      const comparable = comparableMemoryContent(query);
      // One sign of a match is enough: the fact's id, an exact hit from the store, a text search
      // hit or overlapping words. A query with nothing left to compare lets all the facts through.
      const isMatch = ({ id, summary, content }: DigitalCompanionMemory) =>
        comparable === "" ||
        id === query ||
        exact.has(id) ||
        search(`${summary} ${content}`) > 0 ||
        memoryTextOverlap(comparable, comparableMemoryContent(summary + content)) > 0;
      const scoreOf = digitalPartnerMemoryScore(query, frame.now());
      const scored = await mapInTurns(facts, (fact) =>
        isMatch(fact) ? [{ fact, score: scoreOf(fact) }] : [],
      );
      const ranked = scored.flat().sort((one, other) => other.score - one.score);
      // This order is applied after the ranking by score and before the cut, so it also decides
      // which facts fall within the limit.
      const matching = currentFirst(
        ranked.map(({ fact }) => fact),
        facts,
        record.memories,
      );
      await assertMemoryScope(frame, scope);
      // The total is taken before the cut: 25 matches with the default limit give 10 entries and a
      // count of 25.
      return {
        memories: matching.slice(0, limit).map(companionMemoryToolEntry),
        totalCount: matching.length,
      };
    },

    async addWorkbenchMemory(
      workspaceId: string,
      input: { readonly content: string },
      sessionId: string,
      sourceSequence: number,
      confirm: ConfirmFacts,
    ) {
      // The agent's text has to be valid even if the user's own words replace it later; bad
      // content fails before the scope is resolved.
      const offered = draftOf(input.content, sourceSequence);
      const scope = await frame.scope(workspaceId);
      const request = plainRequestIn(await assertTurn(scope, sessionId, sourceSequence));
      const isAsked = request !== undefined && "remember" in request;
      // The user's words are kept, and not what the agent makes of them.
      const draft = isAsked ? draftOf(request.remember, sourceSequence) : offered;
      const content = comparableMemoryContent(draft.content);
      const subject = memorySubject(draft.content);
      const isSame = (memory: DigitalCompanionMemory) => comparableMemoryContent(memory.content) === content;
      const isKnown = (memory: DigitalCompanionMemory) =>
        memory.status === "active" && !isForgotten(memory) && memoryVisibleToScope(memory, scope);
      // This read only decides whether to ask. A fact that the user already asked for in the same
      // words needs no second consent. Asking happens before the mutation, so a refusal leaves the
      // record as it was.
      const { memories: before } = await frame.load(scope);
      if (!isAsked && !before.some((memory) => isKnown(memory) && isAskedFor(memory) && isSame(memory)))
        await confirm([draft.content]);
      let saved: DigitalCompanionMemory | undefined;
      let status: "added" | "updated" | "duplicate" = "added";
      const record = await frame.mutate(scope, async (current) => {
        // The confirmation may have been open for long, so the turn is proved again right before
        // the change.
        const message = await assertTurn(scope, sessionId, sourceSequence);
        const known = current.memories.filter(isKnown);
        // Equal content is tested before an equal subject, as a repeated fact would otherwise be
        // reported as an update. Each branch sets the status, so no value from an earlier run of
        // this callback could survive.
        if (known.some(isSame)) status = "duplicate";
        else if (known.some((memory) => memorySubject(memory.content) === subject)) status = "updated";
        else status = "added";
        // What was only noticed makes room.
        const wishes = current.memories.filter(
          (memory) => memory.status === "active" && !isForgotten(memory) && isAskedFor(memory),
        ).length;
        // Only an additional fact needs room. At the limit, duplicates and updates still go
        // through.
        if (status === "added" && wishes >= DIGITAL_COMPANION_MEMORY_LIMIT)
          throw new Error("DIGITAL_COMPANION_MEMORY_CAPACITY");
        const now = frame.now();
        const memories = mergeMemoryDrafts(current.memories, [draft], scope, sessionId, now, frame.createId);
        // The merge decides which entry carries the content, so the saved fact is looked up in its
        // result. If it isn't there, the error ends the mutation.
        saved = memories.find((memory) => isKnown(memory) && isSame(memory));
        if (!saved) throw new Error(INVALID);
        const source = { sessionId, sequence: sourceSequence };
        const learnedTurns = turnsAfterWrite(current.learnedTurns, message, source, false);
        return { ...current, memories, learnedTurns, updatedAt: now.toISOString() };
      });
      // The mutation has finished by now; a failure here withholds the snapshot and the answer but
      // doesn't undo the write.
      await assertMemoryScope(frame, scope);
      frame.publish(frame.snapshot(scope, record));
      if (!saved) throw new Error(INVALID);
      return { memory: companionMemoryToolEntry(saved), memorySaved: true as const, status };
    },

    /** The facts stay as forgotten ones: else an old conversation, a file or another desktop would bring them back. */
    async deleteWorkbenchMemory(
      workspaceId: string,
      { ids }: { readonly ids: readonly string[] },
      sessionId: string,
      sourceSequence: number,
      confirm: ConfirmFacts,
    ) {
      if (ids.length === 0 || !ids.every(isIdentifier)) throw new Error(INVALID);
      const scope = await frame.scope(workspaceId);
      const request = plainRequestIn(await assertTurn(scope, sessionId, sourceSequence));
      // Ids that are unknown, inactive or outside the scope drop out silently. If none remain, the
      // user isn't asked anything.
      const wanted = visibleActiveMemories(await frame.load(scope), scope, frame.now()).filter(({ id }) =>
        ids.includes(id),
      );
      if (wanted.length === 0) return { deleted: false as const };
      // A request to forget without a named subject covers all wanted facts; otherwise each fact
      // must be named by it.
      const isAsked = (memory: DigitalCompanionMemory) =>
        request !== undefined &&
        "forget" in request &&
        (request.forget === undefined || isNamedBy(request.forget, memory));
      const unasked = wanted.filter((memory) => !isAsked(memory));
      // Only facts the user didn't name are shown, but a refusal rejects the whole call, including
      // those that were asked for.
      if (unasked.length > 0) await confirm(unasked.map(({ content }) => content));
      // Consent holds for the content as it was read here, not just for the id.
      const shown = new Map(wanted.map(({ id, content }) => [id, content]));
      let deleted: readonly DigitalCompanionMemory[] = [];
      const record = await frame.mutate(scope, async (current) => {
        const message = await assertTurn(scope, sessionId, sourceSequence);
        const now = frame.now();
        // A fact that changed in the meantime is left alone: if "likes tea" has become "likes
        // coffee" under the same id, the contents differ and it stays.
        deleted = visibleActiveMemories(current, scope, now).filter(
          ({ id, content }) => shown.get(id) === content,
        );
        // With nothing left to forget, the record is returned as it is, and the turn isn't marked
        // either.
        if (deleted.length === 0) return current;
        const at = now.toISOString();
        const source = { sessionId, sequence: sourceSequence };
        return {
          ...current,
          memories: forgetFacts(current.memories, new Set(deleted.map(({ id }) => id)), scope, at, source),
          learnedTurns: turnsAfterWrite(current.learnedTurns, message, source, true),
          updatedAt: at,
        };
      });
      await assertMemoryScope(frame, scope);
      const memories = deleted.map(companionMemoryToolEntry);
      // The first fact is returned separately beside the full list. If there is none, nothing was
      // forgotten and no snapshot is published.
      const [memory] = memories;
      if (!memory) return { deleted: false as const };
      frame.publish(frame.snapshot(scope, record));
      return { memory, memories, deleted: true as const };
    },
  };
}
