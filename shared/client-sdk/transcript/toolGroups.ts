import {
  isDelegatingCall,
  isStandaloneCall,
  readToolProtocol,
  toolCallName,
  toolDisplayKind,
  type ToolDisplayKind,
} from "../toolCalls/names.ts";
import type { ToolGroup, TranscriptEntry, TranscriptToolEntry } from "./types.ts";

type KeptApart = readonly { readonly sequence: number }[];

interface GroupKey {
  readonly entry: TranscriptToolEntry;
  readonly key: string;
  readonly visualKind: ToolDisplayKind;
}

export function toolGroupKey(entry: TranscriptEntry, keptApart: KeptApart = []): GroupKey | undefined {
  if (entry.kind !== "tool" || keptApart.some(({ sequence }) => sequence === entry.sequence))
    return undefined;
  const call = entry.toolCall;
  if (isStandaloneCall(call) || isDelegatingCall(call) || toolCallName(call) === "context_compaction")
    return undefined;
  const visualKind = toolDisplayKind(call);
  if (visualKind === "think" || visualKind === "execute") return undefined;
  const key = `${entry.actor?.id.toLowerCase() ?? "primary"}:${visualKind}`;
  if (call.kind !== "other") return { entry, key, visualKind };
  const { groupKey } = readToolProtocol(call);
  return groupKey ? { entry, key: `${key}:${groupKey}`, visualKind } : undefined;
}

/** Folds adjacent calls of one actor and kind into groups. */
export function groupToolEntries<Entry extends TranscriptEntry>(
  entries: readonly Entry[],
  keptApart: KeptApart = [],
): (Entry | ToolGroup)[] {
  const result: (Entry | ToolGroup)[] = [];
  let open: (GroupKey & { readonly entries: TranscriptToolEntry[] }) | undefined;
  for (const entry of entries) {
    const keyed = toolGroupKey(entry, keptApart);
    if (keyed && open && keyed.key === open.key) {
      open.entries.push(keyed.entry);
      result[result.length - 1] = { kind: "tool-group", entries: open.entries, visualKind: open.visualKind };
    } else {
      open = keyed && { ...keyed, entries: [keyed.entry] };
      result.push(entry);
    }
  }
  return result;
}
