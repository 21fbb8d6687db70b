import type { ToolDisplayKind } from "../toolCalls/names.ts";
import type {
  AgentMessageEntry,
  StructuredHistoryEntry,
  ToolEntry,
  WorkbenchAgentActor,
} from "../workbench/history.ts";

export interface TranscriptToolEntry extends ToolEntry {
  /** The thoughts that followed an analysis call. */
  readonly reasoning?: string;
}

export type TranscriptEntry = Exclude<StructuredHistoryEntry, ToolEntry> | TranscriptToolEntry;

export interface EntryItem {
  readonly kind: "entry";
  readonly entry: TranscriptEntry;
}

/** The consecutive work of one actor; without an actor, of the primary agent. */
export interface TurnItem {
  readonly kind: "turn";
  readonly actor?: WorkbenchAgentActor | undefined;
  readonly entries: readonly TranscriptEntry[];
  readonly squadCoordinator?: boolean;
  readonly squadMember?: boolean;
  readonly squadId?: string | undefined;
  readonly parallelGroupId?: string | undefined;
  readonly attemptId?: string | undefined;
  readonly attemptNumber?: number;
  readonly executionStartedAt?: number;
}

export interface ToolsItem {
  readonly kind: "tools";
  readonly entries: readonly TranscriptToolEntry[];
}

export interface DelegationItem {
  readonly kind: "delegation";
  readonly entry: TranscriptToolEntry;
  readonly orchestration?: unknown;
}

export interface MessageItem {
  readonly kind: "message";
  readonly message: AgentMessageEntry;
}

export type DisplayItem = EntryItem | TurnItem | ToolsItem | DelegationItem | MessageItem;

export interface ToolGroup {
  readonly kind: "tool-group";
  readonly entries: readonly TranscriptToolEntry[];
  readonly visualKind: ToolDisplayKind;
}

export function itemEntries(item: DisplayItem): readonly TranscriptEntry[] {
  if (item.kind === "message") return [item.message];
  return "entries" in item ? item.entries : [item.entry];
}
