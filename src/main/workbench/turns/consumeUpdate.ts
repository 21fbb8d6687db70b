import { normalizeOutput } from "@corvane/client-sdk/text/redaction.ts";
import { isRecord, present } from "@corvane/client-sdk/validation/values.ts";
import { isWorkbenchClarification } from "@corvane/client-sdk/workbench/clarifications.ts";
import type { AcpToolCall } from "@corvane/client-sdk/workbench/agent.ts";
import type {
  WorkbenchMessageAttachment,
  WorkbenchRuntimeEvent,
} from "@corvane/client-sdk/workbench/history.ts";
import type {
  AcpResourceLink,
  AgentMessageUpdate,
  SessionUpdate,
  ThoughtUpdate,
  ToolCallUpdate,
  UserMessageUpdate,
} from "../../agentRuntime/sessionUpdate.ts";
import type { WorkbenchEngine, WorkbenchResidentSession } from "../engine/state.ts";
import { appendSession, mergeWorkbenchMessageAttachments, nonEmpty } from "../records/history.ts";
import type { LiveSession, SessionChange, SessionHead } from "../records/liveSession.ts";
import {
  recordActivity,
  recordCompaction,
  recordContextUsage,
  recordDecision,
  recordMessage,
  recordPlan,
  recordTool,
  type Message,
} from "../records/recording.ts";
import { sanitizeStructuredValue, sanitizeToolCall } from "../records/toolCalls.ts";
import { classifyWorkbenchError } from "../sessions/workbenchFailures.ts";
import { MODEL_UNAVAILABLE_MESSAGE } from "./outcome.ts";
import { continueOpenMessage, endMessagesBefore } from "./openMessages.ts";
import { closePermission, openPermission } from "./permissions.ts";

type Recorder<Event> = (session: LiveSession, event: Event, at: number) => SessionChange | undefined;

/** After these, whoever caused them goes on with another message. */
const ENDS_MESSAGES: ReadonlySet<SessionUpdate["kind"]> = new Set([
  "agent-message",
  "thought",
  "tool-call",
  "tool-call-update",
  "permission-request",
  "plan",
]);

/** Applies one event of the runtime to the record, then pushes it on the turn's stream. */
export async function consumeUpdate(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  event: SessionUpdate,
): Promise<void> {
  const record = <Event>(recorder: Recorder<Event>, value: Event) =>
    engine.records.mutate(resident.session, (session) =>
      resident.detached ? undefined : recorder(session, value, engine.now()),
    );

  if (ENDS_MESSAGES.has(event.kind)) await endMessagesBefore(engine, resident, event);

  switch (event.kind) {
    case "user-message":
    case "agent-message":
    case "thought": {
      const message = await readMessage(engine, resident, event);
      if (!message) return;
      await record(recordMessage, message);
      return resident.stream.push(message);
    }
    case "tool-call":
    case "tool-call-update":
      await record(recordTool, readTool(resident, event));
      if (event.toolCall.name === "model_reconnect") await record(recordModelConnection, event.toolCall);
      break;
    case "permission-request": {
      const request = openPermission(engine, resident, event.request);
      await record(recordTool, readTool(resident, request));
      return resident.stream.push({ kind: "permission-request", request });
    }
    case "permission-resolved":
      closePermission(engine, resident, event);
      await record(recordDecision, event);
      return;
    case "diagnostic": {
      const diagnostic = { ...event, message: normalizeOutput(event.message) };
      if (diagnostic.message === "") return;
      await record(recordDiagnostic, diagnostic);
      return resident.stream.push(diagnostic);
    }
    case "activity":
      await record(recordActivity, event);
      break;
    case "plan":
      await record(recordPlan, event);
      break;
    case "context-usage":
      await record(recordContextUsage, event.contextUsage);
      break;
    case "context-compacted":
      await record(recordCompaction, event.compaction);
      break;
    case "runtime":
      await record(recordRuntime, event.event);
      break;
  }
  resident.stream.push(event);
}

/** The message to record, or `undefined` for an echo and for a chunk that says nothing. */
async function readMessage(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  event: UserMessageUpdate | AgentMessageUpdate | ThoughtUpdate,
): Promise<Message | undefined> {
  const { head } = await engine.records.require(resident.session.id);
  let message: Message;
  if (event.kind === "user-message") {
    const text = resident.userMessageEchoes.accept(event.text, event.messageId);
    const attachments = resident.pendingAttachments;
    resident.pendingAttachments = undefined;
    if (text === undefined) return undefined;
    // The user's own are stored before they are sent.
    message = { ...event, text, userText: "", attachments };
  } else if (event.kind === "thought") {
    if (head.reasoningEffort === "none") return undefined;
    message = event;
  } else {
    message = {
      ...event,
      attachments: await resolveAgentMessageAttachments(engine, head, event.attachments ?? []),
    };
  }
  const isStreamed = message.kind !== "user-message" && message.messageId !== undefined;
  const text = isStreamed ? continueOpenMessage(engine, resident, message) : normalizeOutput(message.text);
  const attachments = nonEmpty(message.attachments);
  const changesPhase = message.messagePhase !== undefined && message.messageId !== undefined;
  return text !== "" || attachments || changesPhase ? present({ ...message, text, attachments }) : undefined;
}

async function resolveAgentMessageAttachments(
  engine: WorkbenchEngine,
  session: SessionHead,
  links: readonly AcpResourceLink[],
): Promise<WorkbenchMessageAttachment[]> {
  if (links.length === 0) return [];
  const port = engine.ports.resourcePort;
  if (!port) throw new Error("WORKBENCH_ACP_ATTACHMENT_UNAVAILABLE");
  const attachments = await Promise.all(
    links.map(async (link) => {
      const attachment = await port.resolveAttachment(session.directory, session.directoryBookmark, link);
      if (!attachment) throw new Error("WORKBENCH_ACP_ATTACHMENT_INVALID");
      return attachment;
    }),
  );
  return mergeWorkbenchMessageAttachments([], attachments);
}

function readTool(
  { assistantChannel }: WorkbenchResidentSession,
  { toolCall: reported, resourceDelta, actor }: Omit<ToolCallUpdate, "kind">,
) {
  const toolCall = sanitizeToolCall(reported);
  const isChannelQuestion = assistantChannel !== undefined && isWorkbenchClarification(toolCall);
  return {
    toolCall: isChannelQuestion ? { ...toolCall, clarificationChannel: assistantChannel } : toolCall,
    resourceDelta,
    actor,
  };
}

function recordModelConnection(
  session: LiveSession,
  { status, input }: AcpToolCall,
  at: number,
): SessionChange | undefined {
  const isRecovering = session.head.state === "recovering";
  if (status === "failed")
    return appendSession(session, { state: "waiting_external", message: MODEL_UNAVAILABLE_MESSAGE }, at);
  if (status === "in_progress" && !isRecovering)
    return appendSession(session, { state: "recovering", message: "正在恢复模型连接" }, at);
  if (status !== "completed" || !isRecovering) return undefined;
  if (isRecord(input) && input["state"] === "interrupted")
    return { fields: { state: "running", updatedAt: at } };
  return appendSession(session, { state: "running", message: "模型连接已恢复，任务继续执行" }, at);
}

function recordDiagnostic(
  session: LiveSession,
  { level, message }: { readonly level: string; readonly message: string },
  at: number,
): SessionChange {
  const { state } = session.head;
  return appendSession(
    session,
    level === "error"
      ? { state, message, kind: "error", code: classifyWorkbenchError(message) }
      : { state, message },
    at,
  );
}

function recordRuntime(session: LiveSession, reported: WorkbenchRuntimeEvent, at: number): SessionChange {
  const event = {
    ...reported,
    payload: sanitizeStructuredValue(reported.payload) as WorkbenchRuntimeEvent["payload"],
  };
  return {
    fields: { updatedAt: at },
    entries: [{ sequence: session.nextSequence, at, kind: "runtime", event }],
  };
}
