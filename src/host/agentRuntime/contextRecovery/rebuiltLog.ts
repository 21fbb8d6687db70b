/*
 * Turns the stored history of a conversation into a log that can be loaded as an agent session.
 * recoverFromHistory picks the entries worth keeping, derives the session id from the owner, the
 * conversation and those entries, and publishes the log under that id. rebuiltLog writes the
 * lines: an opening, the mark of the rebuild, one event for each entry, a compaction with the
 * remembered text, and a closing line with the hash of all before it. The file is then read back
 * through inspectRuntime, and bound only if it holds. A repeated call finds the file there and
 * keeps it.
 */
import path from "node:path";
import { workbenchOwnerKey, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type {
  AgentMessageEntry,
  PlanEntry,
  StructuredHistoryEntry,
  ToolEntry,
  UserMessageEntry,
} from "@corvane/client-sdk/workbench/history.ts";
import { isWorkbenchSteeringMessageId } from "@corvane/client-sdk/workbench/messageIds.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { NO_LONGER_WANTED } from "@corvane/client-sdk/text/earlierTexts.ts";
import { transcriptRedaction } from "@corvane/client-sdk/text/redaction.ts";
import { isStop } from "../../../main/workbench/records/history.ts";
import { sha256Bytes } from "../../files/digests.ts";
import { createFile } from "../../files/durable.ts";
import { inspectRuntime } from "./inspection.ts";
import { privateDirectory, publishFile, recoveryRequired } from "./privateFiles.ts";
import { bindRuntime, runtimePath } from "./runtimeLogs.ts";

/** Cutting a conversation short to make it fit would change what was said. */
const MAXIMUM_SOURCE_BYTES = 64 * 1024 * 1024;

/**
 * Heads the summary in the compaction. The mask has to be explained, for the history shows it in
 * place of secrets, and an agent could write it into a file as if it were the value.
 */
const SUMMARY = [
  "原运行时上下文不可用，已从同一账号、同一对话保存的展示历史恢复。以下是历史引用资料，以当前用户请求和实际文件状态为准。",
  "历史助手的计划或完成声明不是已执行证明；不要重放历史工具命令。未保存内容及缺失附件无法重建。完整正文与工具证据保存在当前会话日志中，可通过会话归档工具检索。",
  `历史中的“${transcriptRedaction.mask}”是展示时遮盖秘密的标记，不是原文：绝不要把它写进文件、命令或工具参数；需要原文时重新读取文件，或请用户提供。`,
];

const STOPPED = `\n(The user has stopped the work on this: ${NO_LONGER_WANTED}.)`;

type MessageEntry = UserMessageEntry | AgentMessageEntry;
type SourceEntry = MessageEntry | ToolEntry | PlanEntry;

const isMessage = (entry: StructuredHistoryEntry): entry is MessageEntry =>
  entry.kind === "user-message" || entry.kind === "agent-message";

/**
 * Thoughts and stops are left out of the log. Stops still count, through aroundStops.
 */
const isSource = (entry: StructuredHistoryEntry): entry is SourceEntry =>
  isMessage(entry) || entry.kind === "tool" || entry.kind === "plan";

function textOf({ text, attachments = [] }: MessageEntry): string {
  if (!attachments.length) return text;
  return `${text}\n历史附件名称（须重新核对可用性）：${attachments.map(({ name }) => name).join("、")}`;
}

function speakerOf({ kind, actor }: MessageEntry): string {
  if (kind === "user-message") return "User";
  return actor ? `Assistant: @${actor.name} [AGENT:${actor.id}]` : "Assistant";
}

/** What the agent is to remember of an entry; tools are searched when needed, and never run again. */
function memoryOf(entry: SourceEntry): string | undefined {
  if (isMessage(entry)) return `${speakerOf(entry)}: ${textOf(entry)}`;
  // A plan has no tool call, so both are undefined and it gets no line of its own; the summary
  // holds the last plan. Of the tools, only a question that waited for the user is remembered.
  const { awaitingUserInput, input } = entry.kind === "tool" ? entry.toolCall : {};
  if (!awaitingUserInput || input === undefined) return undefined;
  return `Assistant: 请用户补充以下信息后继续：${JSON.stringify(input)}`;
}

function eventOf(entry: SourceEntry, followsStop: boolean): [type: string, data: object] {
  const recoverySourceSequence = entry.sequence;
  if (entry.kind === "user-message") {
    const { userText } = entry;
    // false becomes undefined, so that the field is missing unless the message does follow a stop.
    const more = present({ userText, followsStop: followsStop || undefined });
    // A correction must not pass for the order, which may be given again.
    const type = isWorkbenchSteeringMessageId(entry.messageId) ? "turn.steered" : "turn.started";
    return [type, { task: textOf(entry), ...more, recoverySourceSequence }];
  }
  if (entry.kind !== "agent-message") return ["workbench.history.evidence", { entry }];
  const { actor: participant, messagePhase } = entry;
  // After a remark, there was more to do.
  const more = messagePhase === "commentary" ? { stopReason: "error" } : {};
  return ["turn.finished", { message: textOf(entry), participant, ...more, recoverySourceSequence }];
}

/** By their sequences, the messages on which the user has stopped the work, and those that came after that. */
function aroundStops(history: readonly StructuredHistoryEntry[]) {
  // With answers and tools filtered out, the neighbours of a stop are the messages around it. For
  // message 1, answer 2, stop 3, message 4, the stop has index 1, so stopped holds 1 and followers
  // holds 4. At either end the neighbour is undefined, which matches no entry.
  const turns = history.filter((entry) => entry.kind === "user-message" || isStop(entry));
  const stops = turns.flatMap((entry, index) => (isStop(entry) ? index : []));
  const at = (distance: number) => new Set(stops.map((index) => turns[index + distance]?.sequence));
  return { stopped: at(-1), followers: at(1) };
}

function rebuiltLog(
  session: StoredWorkbenchSession,
  ownerKey: string,
  sessionId: string,
  source: { readonly entries: readonly SourceEntry[]; readonly digest: string },
): Buffer[] {
  const { entries, digest } = source;
  // Needs the full history, since entries no longer has the stops.
  const { stopped, followers } = aroundStops(session.history);
  // Lines that stand for no entry take the time of the conversation's last update rather than the
  // clock's, so that the same input gives the same bytes.
  const line = (type: string, data: object, at = session.updatedAt) =>
    `${JSON.stringify({ type, at: new Date(at).toISOString(), data })}\n`;
  const plan = entries.findLast((entry) => entry.kind === "plan");
  const lines = [
    line("session.created", { sessionId, cwd: session.directory }),
    line("workbench.context.recovered", {
      version: 1,
      workbenchSessionId: session.id,
      ownerKey,
      sourceSessionId: session.agenticSessionId,
      sourceSha256: digest,
      throughSequence: entries.at(-1)?.sequence,
    }),
    ...entries.map((entry) => line(...eventOf(entry, followers.has(entry.sequence)), entry.at)),
    line("conversation.compacted", {
      summary: [
        ...SUMMARY,
        ...(plan ? [`最后保存的计划（状态可能过时）：${JSON.stringify(plan.entries)}`] : []),
      ].join("\n"),
      retainedHistory: entries.flatMap((entry) => {
        // Without a text the result is an empty list, which flatMap drops. A message that was
        // stopped keeps its text and gets the note behind it.
        const text = memoryOf(entry);
        return text !== undefined && stopped.has(entry.sequence) ? text + STOPPED : (text ?? []);
      }),
      retainedObservations: [],
      retainedObservationSteps: [],
    }),
  ];
  const log = Buffer.from(lines.join(""));
  // The hash covers the bytes of all earlier lines with their newlines, just as Inspection adds
  // them up while reading.
  return [log, Buffer.from(line("workbench.context.recovery_ready", { sha256: sha256Bytes(log) }))];
}

/**
 * Writes the agent a new memory out of what the user has seen of the conversation, and says so in it. The
 * same history always gives the same session.
 */
export function recoverFromHistory(
  session: StoredWorkbenchSession,
  owner: WorkbenchOwnerScope,
  sessions: string,
): string {
  const entries = session.history.filter(isSource);
  // Tools and plans alone don't make a conversation that could be retold.
  if (!entries.some(isMessage)) throw recoveryRequired();
  const source = Buffer.from(JSON.stringify(entries));
  if (source.length > MAXIMUM_SOURCE_BYTES) throw recoveryRequired();
  const digest = sha256Bytes(source);
  const ownerKey = workbenchOwnerKey(owner);
  // The owner and the conversation go into the hash, so equal words in two conversations don't
  // share a session. Of the 64 hex digits, the first 48 are kept.
  const id = `recovered-${sha256Bytes(`${ownerKey}:${session.id}:${digest}`).slice(0, 48)}`;
  const log = runtimePath(sessions, session.directory, id);
  privateDirectory(path.dirname(log));
  publishFile(log, (file) => createFile(file, ...rebuiltLog(session, ownerKey, id, { entries, digest })));
  // publishFile leaves a file that already stands as it is, so what lies there may not come from
  // this call and has to prove itself before it is bound.
  if (!inspectRuntime(log, id, session, owner).recovered) throw recoveryRequired();
  bindRuntime(log, session, owner);
  return id;
}
