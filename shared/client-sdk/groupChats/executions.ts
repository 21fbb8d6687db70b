import type { AgentMessageEntry, PlanEntry, ToolEntry } from "../workbench/history.ts";
import { isOneOf, isRecord, parseJson, present } from "../validation/values.ts";
import type { GroupChatSendReceipt } from "./records.ts";

/** The work that a message has started on its sender's desktop. */

export const MESSAGE_EXECUTION_STATES = [
  "starting",
  "running",
  "waiting_input",
  "completed",
  "failed",
  "cancelled",
  "continued",
] as const;
export type MessageExecutionState = (typeof MESSAGE_EXECUTION_STATES)[number];

const SETTLED: ReadonlySet<string> = new Set(["completed", "failed", "cancelled", "continued"]);
export const isSettledExecution = (state: string): boolean => SETTLED.has(state);

/** What agents say that have nothing to tell the room. */
export const NO_ANSWER = "NO_ANSWER_NEEDED";

/** An answer to post into the room, under the name of the worker that gave it. */
export interface MessageExecutionReply {
  readonly agentId: string;
  readonly content: string;
  readonly fileIds: readonly string[];
}

export interface MessageExecutionRecord {
  readonly sourceMessageId: string;
  /** The message's sender: only their desktops run and control the work. */
  readonly actorId: string;
  /** Null when no desktop is to run it. */
  readonly executionKey: string | null;
  /** 0 as registered. Only an update with a higher one counts. */
  readonly revision: number;
  readonly state: MessageExecutionState;
  /** The sender's computer sleeps, is off or has no network. It goes on once that is back. */
  readonly isAway?: boolean;
  /** Nobody was asked by name: the worker may find that there is nothing to answer. */
  readonly unasked?: boolean;
  /** JSON of what the run shows; empty in lists. Other members get it without the sender's conversation. */
  readonly snapshot: string;
  readonly replies: readonly MessageExecutionReply[];
}

export interface MessageExecutionUpdate {
  readonly executionKey: string;
  readonly revision: number;
  readonly state: MessageExecutionState;
  readonly snapshot: string;
  readonly replies: readonly MessageExecutionReply[];
}

export interface DesktopSendReceipt {
  readonly receipt: GroupChatSendReceipt;
  readonly execution: MessageExecutionRecord | null;
}

/** What everybody in the room may see of a run: what was said, what was planned, and the kind of each step. */
export type ObserverEntry = AgentMessageEntry | PlanEntry | ToolEntry;

export interface ObserverExecution {
  readonly entries: readonly ObserverEntry[];
}

function observerEntry(entry: unknown): ObserverEntry[] {
  if (!isRecord(entry)) return [];
  const { kind, sequence, at, actor } = entry as unknown as ObserverEntry;
  const common = present({ sequence, at, actor });
  if (kind === "agent-message") {
    const { text, messagePhase, messageId } = entry as unknown as AgentMessageEntry;
    return messagePhase === "discarded" ? [] : [present({ ...common, kind, text, messagePhase, messageId })];
  }
  if (kind === "plan") return [{ ...common, kind, entries: (entry as unknown as PlanEntry).entries }];
  if (kind !== "tool") return [];
  // Titles, inputs and results name files and hold their text.
  const { id, name, status, kind: toolKind } = (entry as unknown as ToolEntry).toolCall;
  return [
    { ...common, kind, toolCall: present({ id, name, status, kind: toolKind, title: name ?? toolKind }) },
  ];
}

/** Leaves the sender's session, its folder, files and commands out of a run's snapshot. */
export function observerSnapshot(snapshot: string): string {
  const parsed = parseJson(snapshot);
  const session = isRecord(parsed) ? parsed["session"] : undefined;
  const history = isRecord(session) ? session["history"] : undefined;
  if (!Array.isArray(history)) return "";
  const execution: ObserverExecution = { entries: history.flatMap(observerEntry) };
  return JSON.stringify({ execution });
}

/** Another member's run, from its snapshot. */
export function parseGroupChatObserverExecution(snapshot: string): ObserverExecution | undefined {
  const parsed = parseJson(snapshot);
  const execution = isRecord(parsed) ? parsed["execution"] : undefined;
  const entries = isRecord(execution) ? execution["entries"] : undefined;
  if (!Array.isArray(entries)) return undefined;
  return {
    entries: entries.filter(
      (entry): entry is ObserverEntry =>
        isRecord(entry) && isOneOf(entry["kind"], ["agent-message", "plan", "tool"]),
    ),
  };
}
