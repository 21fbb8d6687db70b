import type {
  MessageExecutionRecord,
  MessageExecutionState,
} from "@corvane/client-sdk/groupChats/executions.ts";
import type { AgentMessageEntry, StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type {
  StoredWorkbenchSession,
  WorkbenchSessionState,
} from "@corvane/client-sdk/workbench/sessions.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { MessageExecutionView } from "../../shared/groupChats/executions.ts";
import type { MessageExecutionBinding } from "./binding.ts";

type History = readonly StructuredHistoryEntry[];

const SETTLED_STATES: ReadonlySet<WorkbenchSessionState> = new Set([
  "completed",
  "completed_degraded",
  "cancelled",
  "failed",
]);
export const isSettledSession = ({ state }: Pick<StoredWorkbenchSession, "state">): boolean =>
  SETTLED_STATES.has(state);

const WAITING_STATES: ReadonlySet<WorkbenchSessionState> = new Set([
  "waiting_input",
  "paused",
  "blocked",
  "restored",
  "usage_limited",
  "budget_limited",
]);

export function executionState(state: WorkbenchSessionState): MessageExecutionState {
  if (state === "completed" || state === "cancelled" || state === "failed") return state;
  if (state === "completed_degraded") return "completed";
  return WAITING_STATES.has(state) ? "waiting_input" : "running";
}

/** A room has one conversation for all its messages; this is what belongs to one of them. */
export function turnHistory(history: History, { fromSequence, ended }: MessageExecutionBinding): History {
  const first = history.findLastIndex(({ sequence }) => sequence <= fromSequence) + 1;
  const turn = history.slice(first);
  return ended ? turn.filter(({ sequence }) => sequence <= ended.throughSequence) : turn;
}

const isAnswer = (entry: StructuredHistoryEntry): entry is AgentMessageEntry =>
  entry.kind === "agent-message" &&
  (entry.messagePhase === undefined || entry.messagePhase === "final_answer");

type Targets = Pick<MessageExecutionBinding, "targetIds" | "replyActors">;

/** In whose name a room gets what an actor of the conversation has said or made. */
export const replyAgent = (
  { replyActors }: Pick<Targets, "replyActors">,
  actorId: string,
): string | undefined => replyActors[actorId.toLowerCase()] ?? replyActors["*"];

/**
 * Each agent's last word, in the order in which they first spoke, with the messages that hold its files. What has
 * no author was said by the one who leads them; it stands for the first of those asked who has said nothing.
 */
export function messageExecutionReplies(history: History, targets: Targets) {
  const { targetIds } = targets;
  const agentOf = (actorId: string) => replyAgent(targets, actorId);
  const answers = history.filter(isAnswer);
  const answering = new Set(
    answers.flatMap(({ actor, text }) => (actor && text.trim() ? agentOf(actor.id) : [])),
  );
  const leader =
    targetIds.length === 0
      ? agentOf("")
      : targetIds.map(agentOf).find((agentId) => agentId !== undefined && !answering.has(agentId));
  const replies = new Map<string, { content: string; readonly messages: AgentMessageEntry[] }>();
  for (const entry of answers) {
    const agentId = entry.actor ? agentOf(entry.actor.id) : leader;
    if (agentId === undefined) continue;
    const reply = replies.get(agentId) ?? { content: "", messages: [] };
    if (entry.text.trim()) reply.content = entry.text;
    reply.messages.push(entry);
    replies.set(agentId, reply);
  }
  const given = Array.from(replies, ([agentId, reply]) => ({ agentId, ...reply })).filter(
    ({ content }) => content !== "",
  );
  // The files that the leader has attached arrive all the same.
  if (leader === undefined) given.at(-1)?.messages.push(...answers.filter(({ actor }) => !actor));
  return given;
}

export type ReplyDraft = ReturnType<typeof messageExecutionReplies>[number];

const MAX_ENTRIES = 400;
const MAX_TEXT_LENGTH = 2000;

const shortened = (value: unknown): unknown => {
  if (value === undefined || value === null) return value;
  const text = typeof value === "string" ? value : JSON.stringify(value);
  return text.length > MAX_TEXT_LENGTH ? `${text.slice(0, MAX_TEXT_LENGTH).toWellFormed()}…` : value;
};

/** Entries are never changed in place, so each is cut once, however often the run is shown. */
const compacted = new WeakMap<StructuredHistoryEntry, StructuredHistoryEntry>();

function compactEntry(entry: StructuredHistoryEntry): StructuredHistoryEntry {
  if (entry.kind !== "tool") return entry;
  const known = compacted.get(entry);
  if (known) return known;
  const { toolCall } = entry;
  // Questions are drawn from their input.
  const input = toolCall.awaitingUserInput ? toolCall.input : shortened(toolCall.input);
  const content = toolCall.content?.map((text) => shortened(text) as string).slice(0, 5);
  const compact = {
    ...entry,
    toolCall: present({ ...toolCall, input, output: shortened(toolCall.output), content }),
  };
  compacted.set(entry, compact);
  return compact;
}

/** What a room shows of a turn, several times a second while it runs. */
export const compactHistory = (history: History): History => history.slice(-MAX_ENTRIES).map(compactEntry);

/** What lists tell of every run. */
export const executionView = ({
  sourceMessageId,
  actorId,
  revision,
  state,
}: MessageExecutionRecord): MessageExecutionView => ({ sourceMessageId, actorId, revision, state });
