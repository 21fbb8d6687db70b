import { createHash } from "node:crypto";
import { open } from "node:fs/promises";
import path from "node:path";
import { workbenchOwnerKey, type WorkbenchOwnerScope } from "@corvane/client-sdk/sessionScope.ts";
import type {
  AgentMessageEntry,
  PlanEntry,
  StructuredHistoryEntry,
  ToolEntry,
  UserMessageEntry,
} from "../../../shared/workbench/history.ts";
import type { StoredWorkbenchSession } from "../../../shared/workbench/sessions.ts";
import { createPace } from "../../threads/pace.ts";
import { inspectRuntime } from "./inspection.ts";
import { privateDirectory, publishFile, recoveryRequired } from "./privateFiles.ts";
import { bindRuntime, runtimePath } from "./runtimeLogs.ts";

/** Cutting a conversation short to make it fit would change what was said. */
const MAXIMUM_SOURCE_BYTES = 64 * 1024 * 1024;

const SUMMARY = [
  "原运行时上下文不可用，已从同一账号、同一对话保存的展示历史恢复。以下是历史引用资料，以当前用户请求和实际文件状态为准。",
  "历史助手的计划或完成声明不是已执行证明；不要重放历史工具命令。未保存内容及缺失附件无法重建。完整正文与工具证据保存在当前会话日志中，可通过会话归档工具检索。",
];

type MessageEntry = UserMessageEntry | AgentMessageEntry;
type SourceEntry = MessageEntry | ToolEntry | PlanEntry;

const isMessage = (entry: StructuredHistoryEntry): entry is MessageEntry =>
  entry.kind === "user-message" || entry.kind === "agent-message";

const isSource = (entry: StructuredHistoryEntry): entry is SourceEntry =>
  isMessage(entry) || entry.kind === "tool" || entry.kind === "plan";

const digestOf = (text: string): string => createHash("sha256").update(text).digest("hex");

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
  const { awaitingUserInput, input } = entry.kind === "tool" ? entry.toolCall : {};
  if (!awaitingUserInput || input === undefined) return undefined;
  return `Assistant: 请用户补充以下信息后继续：${JSON.stringify(input)}`;
}

function eventOf(entry: SourceEntry): [type: string, data: object] {
  const recoverySourceSequence = entry.sequence;
  if (entry.kind === "user-message") return ["turn.started", { task: textOf(entry), recoverySourceSequence }];
  if (entry.kind !== "agent-message") return ["workbench.history.evidence", { entry }];
  const { actor: participant } = entry;
  return ["turn.finished", { message: textOf(entry), participant, recoverySourceSequence }];
}

interface Source {
  readonly entries: readonly SourceEntry[];
  readonly digest: string;
}

/** Long histories are read piece by piece, so that nothing else has to wait for it. */
async function readSource({ history }: StoredWorkbenchSession): Promise<Source> {
  const entries = history.filter(isSource);
  if (!entries.some(isMessage)) throw recoveryRequired();
  const hash = createHash("sha256");
  const pace = createPace();
  let size = 0;
  const add = (text: string) => {
    const bytes = Buffer.from(text);
    size += bytes.length;
    if (size > MAXIMUM_SOURCE_BYTES) throw recoveryRequired();
    hash.update(bytes);
  };
  for (const [index, entry] of entries.entries()) {
    add(`${index ? "," : "["}${JSON.stringify(entry)}`);
    const pause = pace();
    if (pause) await pause;
  }
  add("]");
  return { entries, digest: hash.digest("hex") };
}

function* rebuiltLines(
  session: StoredWorkbenchSession,
  ownerKey: string,
  sessionId: string,
  { entries, digest }: Source,
): Generator<string, void> {
  const hash = createHash("sha256");
  const line = (type: string, data: object, at = session.updatedAt) => {
    const text = `${JSON.stringify({ type, at: new Date(at).toISOString(), data })}\n`;
    hash.update(text);
    return text;
  };
  yield line("session.created", { sessionId, cwd: session.directory });
  yield line("workbench.context.recovered", {
    version: 1,
    workbenchSessionId: session.id,
    ownerKey,
    sourceSessionId: session.agenticSessionId,
    sourceSha256: digest,
    throughSequence: entries.at(-1)?.sequence,
  });
  for (const entry of entries) yield line(...eventOf(entry), entry.at);
  const plan = entries.findLast((entry) => entry.kind === "plan");
  yield line("conversation.compacted", {
    summary: [
      ...SUMMARY,
      ...(plan ? [`最后保存的计划（状态可能过时）：${JSON.stringify(plan.entries)}`] : []),
    ].join("\n"),
    retainedHistory: entries.map(memoryOf).filter((text) => text !== undefined),
    retainedObservations: [],
    retainedObservationSteps: [],
  });
  yield line("workbench.context.recovery_ready", { sha256: hash.copy().digest("hex") });
}

/**
 * Writes the agent a new memory out of what the user has seen of the conversation, and says so in it. The
 * same history always gives the same session.
 */
export async function recoverFromHistory(
  session: StoredWorkbenchSession,
  owner: WorkbenchOwnerScope,
  sessions: string,
): Promise<string> {
  const source = await readSource(session);
  const ownerKey = workbenchOwnerKey(owner);
  const id = `recovered-${digestOf(`${ownerKey}:${session.id}:${source.digest}`).slice(0, 48)}`;
  const log = runtimePath(sessions, session.directory, id);
  await privateDirectory(path.dirname(log));
  await publishFile(log, async (file) => {
    const handle = await open(file, "wx", 0o600);
    try {
      await handle.writeFile(rebuiltLines(session, ownerKey, id, source));
    } finally {
      await handle.close();
    }
  });
  if (!(await inspectRuntime(log, id, session, owner)).recovered) throw recoveryRequired();
  await bindRuntime(log, session, owner);
  return id;
}
