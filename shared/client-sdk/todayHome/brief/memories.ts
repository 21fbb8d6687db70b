import type { DigitalCompanionMemory } from "../../digitalCompanion/memory/items.ts";
import { laterWords } from "../../digitalCompanion/memory/laterWords.ts";
import { isRecord, isString, parseJson, present } from "../../validation/values.ts";
import type { TodayBriefFact, TodayBriefFacts } from "./facts.ts";
import type { TodayBriefMaterials, TodayBriefMemorySource } from "./materials.ts";

type StoredMemory = Pick<DigitalCompanionMemory, "id" | "summary"> & Partial<DigitalCompanionMemory>;

/** Whether a memory may feed a brief of this workspace. One that was pinned stays whatever its date. */
export function isCurrentTodayBriefMemory(
  memory: unknown,
  workspaceId: string,
  now = Date.now(),
): memory is StoredMemory {
  if (!isRecord(memory) || memory["status"] !== "active" || memory["forgotten"] === true) return false;
  const { id, summary, scope, expiresAt, pinned } = memory;
  const isHere = scope === "account" || (scope === "workspace" && memory["workspaceId"] === workspaceId);
  if (!isHere || !isString(id) || !isString(summary)) return false;
  return pinned === true || expiresAt === undefined || (isString(expiresAt) && Date.parse(expiresAt) > now);
}

/** A memory as briefs read it: in its full wording, where it has one. */
export function todayBriefCompanionMemorySource(
  { id, summary, content, updatedAt, topicTitle: ownTopic }: StoredMemory,
  { topicTitle = ownTopic }: { readonly purpose?: "brief"; readonly topicTitle?: string | undefined } = {},
): TodayBriefMemorySource | undefined {
  const text = (content ?? "").trim() || summary.trim();
  return text === ""
    ? undefined
    : (present({ id, summary: text, topicTitle, updatedAt }) as TodayBriefMemorySource);
}

/** Those that hold now. What was said against them since is a memory of its own. */
function storedMemories(text: string, workspaceId: string): Map<string, StoredMemory> {
  const list = parseJson(text);
  const memories = (Array.isArray(list) ? list : []).filter(isRecord) as unknown as DigitalCompanionMemory[];
  const laterWord = laterWords(memories);
  const current = memories.filter(
    (memory) => isCurrentTodayBriefMemory(memory, workspaceId) && !laterWord(memory),
  );
  return new Map(current.map((memory) => [memory.id, memory]));
}

/**
 * The request with the memories as they are stored now. What the member has forgotten or corrected since is gone from
 * it, and so are the facts that quoted it.
 */
export function authorizeCompanionMemoryUnderstandingRequest(
  request: unknown,
  memories: string,
  workspaceId: string,
): unknown {
  const input = isRecord(request) ? request["input"] : undefined;
  if (!isRecord(request) || !isRecord(input) || !Array.isArray(input["memories"])) return request;
  const stored = storedMemories(memories, workspaceId);
  const texts = new Map<string, string>();
  const authorized = input["memories"].filter(isRecord).flatMap((memory) => {
    const known = stored.get(String(memory["id"]));
    const source = known && todayBriefCompanionMemorySource(known);
    if (!source) return [];
    texts.set(`memory:${source.id}`, source.summary);
    return { ...memory, summary: source.summary };
  });
  const container = request["facts"];
  const facts = isRecord(container) ? container["facts"] : undefined;
  const isKept = (fact: unknown) => {
    const evidence = isRecord(fact) ? fact["evidence"] : undefined;
    if (!Array.isArray(evidence)) return true;
    return evidence.filter(isRecord).every(({ sourceId, quote }) => {
      if (!isString(sourceId) || !sourceId.startsWith("memory:")) return true;
      return isString(quote) && texts.get(sourceId)?.includes(quote) === true;
    });
  };
  return {
    ...request,
    input: { ...input, memories: authorized },
    ...(isRecord(container) &&
      Array.isArray(facts) && { facts: { ...container, facts: facts.filter(isKept) } }),
  };
}

/** What the companion remembers, as facts: each memory is its own evidence. */
export function readCompanionMemoryFacts(
  { input }: { readonly input: Pick<TodayBriefMaterials, "memories"> },
  workspaceId: string,
  memories: string,
): TodayBriefFacts {
  const stored = storedMemories(memories, workspaceId);
  return {
    facts: input.memories.flatMap(({ id }): TodayBriefFact[] => {
      const memory = stored.get(id);
      const source = memory && todayBriefCompanionMemorySource(memory);
      if (!memory || !source) return [];
      const isProfile = memory.kind === "preference";
      return [
        {
          key: `memory-${id}`,
          kind: isProfile ? "profile" : "business",
          text: source.summary,
          ...(memory.category && { category: memory.category }),
          evidence: [{ sourceId: `memory:${id}`, quote: source.summary }],
        },
      ];
    }),
  };
}
