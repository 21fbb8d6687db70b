import { visibleText } from "@corvane/client-sdk/text/visibleText.ts";
import { present, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { WorkbenchAgentActor } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchSquadRouting } from "@corvane/client-sdk/workbench/squads.ts";

/**
 * The `update` of every `session/update` that this program sends, in the forms that the client reads.
 * What has no value here isn't sent.
 */

export type MessagePhase = "candidate" | "commentary" | "final_answer" | "discarded";
export type ToolKind =
  | "read"
  | "edit"
  | "delete"
  | "move"
  | "search"
  | "execute"
  | "think"
  | "fetch"
  | "switch_mode"
  | "other";
export type ToolStatus = "pending" | "in_progress" | "completed" | "failed";

export interface PlanEntry {
  readonly content: string;
  readonly priority: "high" | "medium" | "low";
  readonly status: "pending" | "in_progress" | "completed";
}

/** What a tool has touched; the client lists it as the session's outputs. */
export interface ResourceDelta {
  readonly files?: readonly object[];
  readonly subagents?: readonly object[];
  readonly processes?: readonly object[];
  readonly sources?: readonly object[];
}

export interface ToolReport {
  readonly title?: string;
  readonly kind?: ToolKind;
  readonly status?: ToolStatus;
  readonly name?: string;
  readonly input?: unknown;
  readonly output?: object;
  readonly text?: string;
  readonly awaitsUser?: true;
  readonly resources?: ResourceDelta;
  /** The execution that has done a delegated task. */
  readonly attemptId?: string;
  readonly squadRouting?: WorkbenchSquadRouting;
  /** It was reported before the work was interrupted. */
  readonly isTakenUp?: boolean;
}

export interface ContextUsage {
  readonly usedTokens: number;
  readonly limitTokens: number;
  readonly remainingTokens: number;
  readonly usedPercent: number;
  readonly remainingPercent: number;
  readonly autoCompactEnabled: boolean;
  readonly autoCompactThresholdPercent: number;
  readonly estimated: boolean;
}

export interface Compaction {
  readonly operationId: string;
  readonly beforeUsage: ContextUsage;
  readonly afterUsage: ContextUsage;
  readonly automatic: boolean;
  readonly reactive: boolean;
  readonly midTurn: boolean;
  readonly fallback: boolean;
  readonly attempts: number;
  readonly checkpointOperations: number;
}

/** The client refuses these in names and titles, and with them the whole session. */
// oxlint-disable-next-line no-control-regex
const CONTROL_CHARACTERS = /[\u0000-\u001f\u007f]+/g;
const MAX_TITLE_LENGTH = 300;

export const singleLine = (text: string, maxLength = MAX_TITLE_LENGTH): string => {
  const line = text.replace(CONTROL_CHARACTERS, " ").trim();
  return line.length > maxLength ? `${line.slice(0, maxLength - 1)}…` : line || "…";
};

/** The product's own fields travel beside the protocol's. */
function extend(fields: object): object | undefined {
  const corvane = present(fields);
  return Object.keys(corvane).length ? { corvane } : undefined;
}

/** Puts an update or a permission request under a delegate's name. */
export const withActor = <Message extends object>(message: Message, actor: WorkbenchAgentActor) => ({
  ...message,
  _meta: extend({ ...(valueAt(message, "_meta", "corvane") as object | undefined), actor }),
});

const textBlock = (text: string) => ({ type: "text", text });

export const agentText = (messageId: string, text: string, messagePhase?: MessagePhase): object => ({
  sessionUpdate: "agent_message_chunk",
  messageId,
  content: textBlock(text),
  _meta: extend({ messagePhase }),
});

export const agentFile = (
  messageId: string,
  { mediaType, ...file }: Readonly<{ uri: string; name: string; mediaType: string; size: number }>,
): object => ({
  sessionUpdate: "agent_message_chunk",
  messageId,
  content: { type: "resource_link", ...file, mimeType: mediaType },
  _meta: extend({ messagePhase: "final_answer" }),
});

export const agentThought = (messageId: string, text: string): object => ({
  sessionUpdate: "agent_thought_chunk",
  messageId,
  content: textBlock(text),
});

export const planUpdate = (entries: readonly PlanEntry[]): object => ({ sessionUpdate: "plan", entries });

function toolFields(id: string, report: ToolReport): object {
  const { title, kind, status, name, input, output, text, awaitsUser, resources } = report;
  return {
    toolCallId: id,
    title: title === undefined ? undefined : singleLine(title),
    kind,
    status,
    rawInput: input,
    rawOutput: output,
    content: text ? [{ type: "content", content: textBlock(text) }] : undefined,
    _meta: extend({
      toolName: name,
      awaitingUserInput: awaitsUser,
      executionAttemptId: report.attemptId,
      squadRouting: report.squadRouting,
      takenUp: report.isTakenUp || undefined,
      resourceDelta: resources && { version: 1, ...resources },
    }),
  };
}

export const toolCall = (id: string, report: ToolReport & { readonly title: string }): object => ({
  sessionUpdate: "tool_call",
  ...toolFields(id, report),
});

export const toolUpdate = (id: string, report: ToolReport): object => ({
  sessionUpdate: "tool_call_update",
  ...toolFields(id, report),
});

const LONG_GAP = /\s{40,}/g;

/** The user agrees to what they read: all of it is there, and nothing in it hides or turns around the rest. */
const wholeTitle = (text: string): string => visibleText(text).replace(LONG_GAP, "\n");

/** Attaches a permission request to the tool call that it is for. */
export const permissionToolCall = (id: string, title: string, { name, kind, input }: ToolReport) => ({
  ...toolFields(id, { name, kind, status: "pending", input }),
  toolCallId: id,
  title: wholeTitle(title),
  rawInput: input,
});

const usageFields = ({ usedTokens, limitTokens }: ContextUsage) => ({
  sessionUpdate: "usage_update",
  used: usedTokens,
  size: limitTokens,
});

export const usageUpdate = (contextUsage: ContextUsage): object => ({
  ...usageFields(contextUsage),
  _meta: extend({ contextUsage }),
});

export const compactionUpdate = (contextCompaction: Compaction): object => ({
  ...usageFields(contextCompaction.afterUsage),
  _meta: extend({ contextCompaction }),
});

export type RuntimeEvent = {
  readonly eventId: string;
  readonly sequence: number;
  readonly occurredAt: string;
  readonly sessionId: string;
  readonly type: string;
  readonly payload: object;
} & (
  | { readonly mode: "LOOP"; readonly loopRunId: string }
  | { readonly mode: "GRAPH"; readonly graphRunId: string; readonly nodeId: string | undefined }
);

/** Travels on the one standard update that needs no fields, so that other clients ignore it. */
export const runtimeEventUpdate = (runtime: RuntimeEvent): object => ({
  sessionUpdate: "session_info_update",
  _meta: extend({ runtime }),
});

export interface ModelCallUsage {
  readonly inputTokens: number;
  /** Of them. */
  readonly cacheReadTokens: number;
  readonly outputTokens: number;
  readonly estimated: boolean;
}

/** For clients that announce `modelCallUsage`. */
export const modelCallUpdate = (modelCall: ModelCallUsage): object => ({
  sessionUpdate: "session_info_update",
  _meta: extend({ modelCall }),
});

export const commandsUpdate = (availableCommands: readonly object[]): object => ({
  sessionUpdate: "available_commands_update",
  availableCommands,
});

export interface Activity {
  readonly id: string;
  readonly phase: "planning" | "thinking" | "answering";
  readonly status: "in_progress" | "completed" | "failed" | "stopped";
  readonly endReason?: "steered" | "user_cancelled" | "error";
}

export const activityUpdate = (activity: Activity): object => ({
  sessionUpdate: "agent_message_chunk",
  messageId: `corvane-activity:${activity.id}`,
  content: textBlock(""),
  _meta: extend({ activity }),
});
