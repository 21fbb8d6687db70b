import { firstTextField, readJsonRecord } from "../text/embeddedJson.ts";
import { isAnalysisCall, isDelegatingCall } from "../toolCalls/names.ts";
import { delegatedAgentKey } from "./actors.ts";
import { isCallNamed } from "./entryPasses.ts";
import {
  itemEntries,
  type DisplayItem,
  type MessageItem,
  type TranscriptEntry,
  type TranscriptToolEntry,
} from "./types.ts";

type Items = readonly DisplayItem[];

/** Whether the latest analysis call absorbed the thought. Replaces the last item in place. */
export function mergeReasoningIntoAnalysis(items: DisplayItem[], text: string): boolean {
  if (!text.trim()) return true;
  const last = items.at(-1);
  const entry = last?.kind === "tools" ? last.entries.at(-1) : undefined;
  if (last?.kind !== "tools" || !entry || !isAnalysisCall(entry.toolCall)) return false;
  const { reasoning = "" } = entry;
  if (reasoning.trim() === text.trim() || reasoning.endsWith(text)) return true;
  const separator = /\S/.test(reasoning.slice(-1)) ? "\n\n" : "";
  items[items.length - 1] = {
    kind: "tools",
    entries: last.entries.with(-1, { ...entry, reasoning: reasoning + separator + text }),
  };
  return true;
}

function appendCall(items: DisplayItem[], entry: TranscriptToolEntry, joinsLast: boolean): void {
  const last = items.at(-1);
  if (joinsLast && last?.kind === "tools")
    items[items.length - 1] = { kind: "tools", entries: [...last.entries, entry] };
  else items.push({ kind: "tools", entries: [entry] });
}

/** Gives each delegating call a card of its own, and leaves the delegated agents' calls to that card. */
export function splitDelegations(
  items: Items,
  enabled: boolean,
  delegationsBySequence: ReadonlyMap<number, { readonly orchestration?: unknown }> = new Map(),
): Items {
  if (!enabled) return items;
  return items.flatMap((item) => {
    if (item.kind !== "tools") return [item];
    const split: DisplayItem[] = [];
    for (const entry of item.entries.filter((each) => !delegatedAgentKey(each))) {
      const known = delegationsBySequence.get(entry.sequence);
      if (!known && !isDelegatingCall(entry.toolCall)) appendCall(split, entry, true);
      else
        split.push({
          kind: "delegation",
          entry,
          ...(known?.orchestration !== undefined && { orchestration: known.orchestration }),
        });
    }
    return split;
  });
}

/** One actor's entries as messages, runs of calls and single entries. */
export function buildTurnItems(entries: readonly TranscriptEntry[]): DisplayItem[] {
  const items: DisplayItem[] = [];
  for (const entry of entries) {
    if (entry.kind === "tool") appendCall(items, entry, true);
    else if (entry.kind === "agent-message") items.push({ kind: "message", message: entry });
    else if (entry.kind !== "thought" || !mergeReasoningIntoAnalysis(items, entry.text))
      items.push({ kind: "entry", entry });
  }
  return items;
}

export function finalAnswerFromFinishCall(items: Items): MessageItem | undefined {
  for (const entry of items.flatMap((item) => (item.kind === "tools" ? item.entries : [])).toReversed()) {
    const { toolCall, at, sequence, actor } = entry;
    // A rejected finish call ended nothing.
    const isFinish = isCallNamed(entry, "finish") && toolCall.status !== "failed";
    const text = isFinish && firstTextField(readJsonRecord(toolCall.input), "summary");
    if (!text) continue;
    const messageId = `finish:${toolCall.id}`;
    return {
      kind: "message",
      message: {
        kind: "agent-message",
        messagePhase: "final_answer",
        messageId,
        text,
        at,
        sequence,
        ...(actor && { actor }),
      },
    };
  }
  return undefined;
}

export function finalAnswerSequence(items: Items, enabled: boolean): number | undefined {
  if (!enabled) return undefined;
  const kept = items.filter((item) => item.kind !== "message" || item.message.messagePhase !== "discarded");
  const last =
    kept.findLast((item) => item.kind === "message" && item.message.messagePhase === "final_answer") ??
    kept.at(-1);
  return last?.kind === "message" && (last.message.messagePhase ?? "final_answer") === "final_answer"
    ? last.message.sequence
    : undefined;
}

/** The item that holds the sequence, else the next one, else the last. */
export function focusItemForSequence(items: Items, sequence?: number): DisplayItem | undefined {
  if (sequence === undefined) return items[0];
  return (
    items.find((item) => itemEntries(item).some((entry) => entry.sequence === sequence)) ??
    items.find((item) => (itemEntries(item).at(-1)?.sequence ?? 0) >= sequence) ??
    items.at(-1)
  );
}
