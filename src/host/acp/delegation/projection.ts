import { DISCARDED_TEXT, type ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import type { AcpToolCall } from "@corvane/client-sdk/workbench/agent.ts";
import { MAX_DELEGATE_OUTPUT_LENGTH } from "@corvane/client-sdk/workbench/delegates.ts";
import type { WorkbenchAgentActor } from "@corvane/client-sdk/workbench/history.ts";
import { visibleExecutionReply } from "@corvane/client-sdk/workItems/executionReply.ts";
import type {
  AgentMessageUpdate,
  SessionUpdate,
  ThoughtUpdate,
  ToolCallUpdate,
} from "../../../main/agentRuntime/sessionUpdate.ts";
import {
  mirrorDelegatedAttachmentDelivery,
  mirrorDelegatedToolImagePreviews,
  type DelegatedDelivery,
  type MirrorHost,
} from "./mirroring.ts";
import { hasAgentFinalResponseBoundary, hasAgentResultBoundary, ProjectedText } from "./projectedText.ts";
import { beginProjectedTool, endProjectedTool } from "./projectedTools.ts";

/** Files that a delegate uploaded on its way, but didn't name in its answer, stay with its run. */
function referencedProjectedAgentDeliveries(
  deliveries: ReadonlyMap<string, DelegatedDelivery>,
  output: string,
): DelegatedDelivery[] {
  const named = output.toLowerCase();
  return [...deliveries].flatMap(([id, file]) => (named.includes(`attachment://${id}`) ? [file] : []));
}

/** The runtime may repeat a delegate's final answer as a message of its own; each is dropped once. */
export class FinalAnswerEchoes {
  readonly #expected: (readonly [actorId: string, text: string])[] = [];

  expect(actor: WorkbenchAgentActor, text: string): void {
    this.#expected.push([actor.id, text]);
  }

  consume(update: SessionUpdate): boolean {
    if (update.kind !== "agent-message" || update.text === "") return false;
    const index = this.#expected.findIndex(
      ([actorId, text]) => actorId === update.actor?.id && text === visibleExecutionReply(update.text),
    );
    return index >= 0 && this.#expected.splice(index, 1).length > 0;
  }
}

/** Turns one attempt's execution messages into the conversation's events, with the delegate as their actor. */
export class ProjectedAgentRun {
  readonly attemptId: string;
  readonly #host: MirrorHost;
  readonly #send: (event: AgentMessageUpdate | ThoughtUpdate | ToolCallUpdate) => void;
  readonly #text: ProjectedText;
  /** By tool name, oldest first: results name no call. */
  readonly #openTools = new Map<string, AcpToolCall[]>();
  readonly #deliveries = new Map<string, DelegatedDelivery>();
  #nextThoughtSegment = 1;
  #thoughtMessageId: string | undefined;
  #projectedLength = 0;

  constructor(
    host: MirrorHost,
    attemptId: string,
    actor: WorkbenchAgentActor,
    push: (event: SessionUpdate) => void,
  ) {
    this.attemptId = attemptId;
    this.#host = host;
    this.#send = (event) => push({ ...event, actor });
    this.#text = new ProjectedText(attemptId, this.#send);
  }

  async project(message: ExecutionMessage, fencingToken: number | undefined): Promise<void> {
    const { kind, tool = "", content } = message;
    this.#projectedLength += content.length;
    // Of a run that floods only the deliveries and the answer still come through.
    const isFlood = this.#projectedLength > MAX_DELEGATE_OUTPUT_LENGTH;
    if (
      isFlood &&
      (kind === "TEXT" || kind === "THINKING" || (kind === "TOOL_CALL" && tool !== "attachment_upload"))
    )
      return;
    if (kind === "THINKING") this.#think(content);
    else if (kind === "TEXT") this.#text.push(content);
    else if (tool === DISCARDED_TEXT) this.#text.startOver();
    else if (kind === "TOOL_CALL") this.#beginTool(message);
    else if (kind === "TOOL_RESULT") await this.#endTool(message, fencingToken);
    else if (kind === "FINAL_RESPONSE") this.#thoughtMessageId = undefined;
    else if (kind === "ERROR") this.discard();
  }

  /** The call of this tool that the next result would end. */
  openCall(tool: string): AcpToolCall | undefined {
    return this.#openTools.get(tool)?.[0];
  }

  /** Returns the answer as it is shown, if there is one. */
  finalize(output: string): string | undefined {
    this.#settleTools("completed");
    const answer = visibleExecutionReply(output);
    const attachments = referencedProjectedAgentDeliveries(this.#deliveries, output).map(
      ({ resource }) => resource,
    );
    if (answer === "" && attachments.length === 0) {
      this.#text.close("discarded");
      return undefined;
    }
    this.#text.promote(answer, attachments);
    return answer;
  }

  /** The paths of the answer's files in the conversation's folder: its agents can't open the answer's links. */
  filesOf(output: string): string[] {
    return referencedProjectedAgentDeliveries(this.#deliveries, output).map(({ path }) => path);
  }

  discard(): void {
    this.#thoughtMessageId = undefined;
    this.#text.withdraw();
    this.#settleTools("failed");
  }

  #think(text: string): void {
    if (hasAgentFinalResponseBoundary(text) || hasAgentResultBoundary(text)) {
      this.#thoughtMessageId = undefined;
      return;
    }
    // A blank chunk opens no thought, but inside one it is the space between two words.
    if (text === "" || (text.trim() === "" && this.#thoughtMessageId === undefined)) return;
    this.#thoughtMessageId ??= `${this.attemptId}:remote-thinking:${this.#nextThoughtSegment++}`;
    this.#send({ kind: "thought", messageId: this.#thoughtMessageId, text });
  }

  #beginTool(message: ExecutionMessage): void {
    this.#thoughtMessageId = undefined;
    // The host program uploads a run's files after its answer, which stays the answer.
    if (message.tool !== "attachment_upload") this.#text.endNarration();
    if (message.content.trim() === "") return;
    const toolCall = beginProjectedTool(this.attemptId, message);
    const name = message.tool?.trim() ?? "";
    this.#openTools.set(name, [...(this.#openTools.get(name) ?? []), toolCall]);
    this.#send({ kind: "tool-call", toolCall });
  }

  async #endTool({ tool = "", content }: ExecutionMessage, fencingToken: number | undefined): Promise<void> {
    const open = content.trim() === "" ? undefined : this.#openTools.get(tool.trim())?.shift();
    if (!open) return;
    const run = [this.#host, this.attemptId] as const;
    const toolCall = await mirrorDelegatedToolImagePreviews(
      ...run,
      endProjectedTool(open, content),
      fencingToken,
    );
    const delivery = await mirrorDelegatedAttachmentDelivery(...run, toolCall, content, fencingToken);
    if (delivery && !this.#deliveries.has(delivery.attachmentId))
      this.#deliveries.set(delivery.attachmentId, delivery);
    this.#send({ kind: "tool-call-update", toolCall });
  }

  #settleTools(status: "completed" | "failed"): void {
    const output = status === "failed" && { output: { error: "DELEGATED_AGENT_TOOL_INTERRUPTED" } };
    for (const call of [...this.#openTools.values()].flat())
      this.#send({ kind: "tool-call-update", toolCall: { ...call, status, ...output } });
    this.#openTools.clear();
  }
}
