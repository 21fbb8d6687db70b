import { normalizeOutput } from "@corvane/client-sdk/text/redaction.ts";
import { STOP_NOTICES } from "@corvane/client-sdk/transcript/statusNotices.ts";
import { isOneOf, present } from "@corvane/client-sdk/validation/values.ts";
import { preserveWorkbenchClarificationContext } from "@corvane/client-sdk/workbench/clarifications.ts";
import { isWorkbenchFollowupMessage } from "@corvane/client-sdk/workbench/messageIds.ts";
import type {
  StructuredHistoryEntry,
  UserMessageEntry,
  WorkbenchAgentActor,
  WorkbenchErrorCode,
  WorkbenchMessageAttachment,
} from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchOutputFreshness } from "@corvane/client-sdk/workbench/outputs.ts";
import type { WorkbenchSessionState } from "@corvane/client-sdk/workbench/sessions.ts";
import { withWorkbenchOutputFreshness } from "../sessions/workbenchResources.ts";
import type { LiveSession, SessionChange } from "./liveSession.ts";

type History = readonly StructuredHistoryEntry[];
type Attachments = readonly WorkbenchMessageAttachment[];
export type EntryOf<Kind> = Extract<StructuredHistoryEntry, { readonly kind: Kind }>;

/** The first status entry of a turn is one of these. */
export const TURN_START = {
  launch: "正在启动 CLI",
  reopen: "正在继续 CLI 会话",
  resident: "正在继续会话",
} as const;
export const WORKBENCH_TURN_START_MESSAGES: ReadonlySet<string> = new Set(Object.values(TURN_START));
export const CANCELLED_MESSAGE = "CLI 已取消";
export const STOPPED_MESSAGE = "任务已停止";
/** A quit or a crash ended the turn: unlike a stop, nobody wanted that, and the turn can be run again. */
export const INTERRUPTED = { state: "failed", message: "应用已关闭，回答未完成" } as const;

const FRESHNESS: Partial<Record<WorkbenchSessionState, WorkbenchOutputFreshness>> = {
  completed: "completed",
  completed_degraded: "completed",
  failed: "reported",
  cancelled: "reported",
  paused: "reported",
  waiting_input: "reported",
  restored: "reported",
};

export interface StateUpdate {
  readonly state: WorkbenchSessionState;
  readonly message: string;
  readonly kind?: "status" | "error";
  /** Of an error entry. */
  readonly code?: WorkbenchErrorCode;
}

/** Moves a session to a state and appends the entry that says so. */
export function appendSession(
  session: LiveSession,
  { state, message, kind = "status", code }: StateUpdate,
  at: number,
): Required<Pick<SessionChange, "fields" | "entries">> {
  const entry = { sequence: session.nextSequence, message: normalizeOutput(message), at };
  const outputs = withWorkbenchOutputFreshness(session.head.outputs, FRESHNESS[state] ?? "live", at);
  return {
    fields: { state, updatedAt: at, outputs },
    entries: [kind === "error" ? present({ ...entry, kind, code }) : { ...entry, kind }],
  };
}

export function appendUserStoppedSession(
  session: LiveSession,
  message: string,
  at: number,
  elapsedMillis: number,
): SessionChange {
  const { fields, entries } = appendSession(session, { state: "cancelled", message }, at);
  return {
    fields,
    entries: [...entries, { sequence: session.nextSequence + 1, at, kind: "user-stopped", elapsedMillis }],
  };
}

export const sameWorkbenchActor = (
  a: WorkbenchAgentActor | undefined,
  b: WorkbenchAgentActor | undefined,
): boolean => a?.id === b?.id && a?.type === b?.type;

/** Whoever goes on after one does something else. */
export const isStop = (entry: StructuredHistoryEntry): boolean =>
  entry.kind === "user-stopped" || (entry.kind === "status" && isOneOf(entry.message, STOP_NOTICES));

export const isTurnStart = (entry: StructuredHistoryEntry) =>
  entry.kind === "status" && WORKBENCH_TURN_START_MESSAGES.has(entry.message);

/**
 * The newest matching entry of the current turn. A turn that reuses a stored user message has none of its
 * own to stop at, so the search also stops at the turn's first status.
 */
export function findCurrentTurnEntry<Kind extends StructuredHistoryEntry["kind"]>(
  history: History,
  kind: Kind,
  test: (entry: EntryOf<Kind>) => boolean,
): EntryOf<Kind> | undefined {
  const isMatch = (entry: StructuredHistoryEntry): entry is EntryOf<Kind> =>
    entry.kind === kind && test(entry as EntryOf<Kind>);
  const found = history.findLast(
    (entry) =>
      isMatch(entry) ||
      isTurnStart(entry) ||
      (entry.kind === "user-message" && !isWorkbenchFollowupMessage(entry)),
  );
  return found && isMatch(found) ? found : undefined;
}

export function findUserMessage(
  history: History,
  sequence: number | undefined,
): UserMessageEntry | undefined {
  const entry = sequence === undefined ? undefined : history.findLast((each) => each.sequence === sequence);
  return entry?.kind === "user-message" ? entry : undefined;
}

/** The stored message of the latest turn, for a recovery to reuse, however often the turn has failed by now. */
export function latestWorkbenchTurnUserMessage(
  history: History,
  prompt: string,
  attachments: Attachments,
): UserMessageEntry | undefined {
  // A restart has masked the secrets in the history, though not in the prompt.
  const masked = normalizeOutput(prompt);
  const isAsked = (entry: StructuredHistoryEntry): entry is UserMessageEntry =>
    entry.kind === "user-message" &&
    [prompt, masked].includes(entry.text) &&
    sameWorkbenchAttachments(entry.attachments ?? [], attachments);
  for (let turns = history; ;) {
    const start = turns.findLastIndex(isTurnStart);
    const message = turns.slice(start + 1).findLast(isAsked);
    if (message || start < 0) return message;
    // Only after a failure may this one have been the same turn, run again.
    turns = turns.slice(0, start);
    if (turns.findLast(({ kind }) => kind === "status" || kind === "error")?.kind !== "error")
      return undefined;
  }
}

/** The only form in which history carries attachments: never with a resource URI. */
export const publicWorkbenchAttachments = (attachments: Attachments): WorkbenchMessageAttachment[] =>
  attachments.map(({ id, mediaType, name, size, path, relativePath, sourcePath, sourceSha256 }) =>
    present({ id, mediaType, name, size, path, relativePath, sourcePath, sourceSha256 }),
  );

const COMPARED_FIELDS = ["id", "mediaType", "name", "relativePath", "path", "size"] as const;

export const sameWorkbenchAttachments = (a: Attachments, b: Attachments): boolean =>
  a.length === b.length &&
  a.every((attachment, index) => COMPARED_FIELDS.every((field) => attachment[field] === b[index]?.[field]));

export const mergeWorkbenchMessageAttachments = (
  existing: Attachments,
  added: Attachments,
): WorkbenchMessageAttachment[] => [
  ...new Map(
    [...existing, ...added].map((attachment) => [attachment.path ?? attachment.id, attachment]),
  ).values(),
];

export const nonEmpty = <Item>(items: readonly Item[] | undefined): readonly Item[] | undefined =>
  items?.length ? items : undefined;

/** Lays the entries held in memory over those read from the store. */
export function mergeHistoryEntries(persisted: History, held: History): StructuredHistoryEntry[] {
  const entries = new Map(persisted.map((entry) => [entry.sequence, entry]));
  for (const entry of held) {
    const stored = entries.get(entry.sequence);
    entries.set(entry.sequence, stored ? preserveWorkbenchClarificationContext(stored, entry) : entry);
  }
  return [...entries.values()].sort((a, b) => a.sequence - b.sequence);
}
