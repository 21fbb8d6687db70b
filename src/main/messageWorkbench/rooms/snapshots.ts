import type { MessageExecutionState } from "@corvane/client-sdk/groupChats/executions.ts";
import { isRecord, isString, parseJson, present } from "@corvane/client-sdk/validation/values.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { MessageExecutionView } from "../../../shared/groupChats/executions.ts";
import { parseStoredWorkbenchSession } from "../../workbench/sessions/workbenchSession.ts";
import { EXECUTION_FAILED } from "../failures.ts";
import { turnEntries } from "../turns.ts";
import type { MessageExecutionBinding } from "./binding.ts";

type History = readonly StructuredHistoryEntry[];

/** A room has one conversation for all its messages; this is what belongs to one of them. */
export const turnHistory = (history: History, binding: MessageExecutionBinding): History =>
  turnEntries(history, binding, true).entries;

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

/** The conversation as the sender's other desktops show it. */
export const snapshotSession = (
  session: StoredWorkbenchSession,
  state: MessageExecutionState,
  history: readonly StructuredHistoryEntry[],
): StoredWorkbenchSession => {
  const { outputs: _outputs, queuedMessages: _queued, ...rest } = session;
  return { ...rest, state: state === "failed" ? "failed" : session.state, history };
};

export function readSnapshot(text: string): Pick<MessageExecutionView, "session" | "history" | "failure"> {
  const snapshot = parseJson(text);
  if (!isRecord(snapshot)) return {};
  const { error, session: stored } = snapshot;
  const failure = isString(error) && error !== EXECUTION_FAILED ? error : undefined;
  try {
    if (stored === undefined) return { failure };
    const { history, ...session } = parseStoredWorkbenchSession(stored);
    const steps = history.filter((entry) => entry.kind !== "error" || entry.message !== failure);
    return { session: { ...session, history: [] }, history: steps, failure };
  } catch {
    return { failure };
  }
}
