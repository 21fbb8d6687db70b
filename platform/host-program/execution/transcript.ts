import { DISCARDED_TEXT } from "@corvane/client-sdk/executions/records.ts";
import { humanQuestionsSchema } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { redact } from "@corvane/client-sdk/text/redaction.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { isRecord, isString, recordsIn, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type * as z from "zod/mini";
import { extensionOf } from "../../agent-runtime/sessions/prompt.ts";
import type { Lease } from "./lease.ts";

const MAX_VALUE_LENGTH = 4000;
const MAX_CONTENT_LENGTH = 32_000;
const MAX_SUMMARY_LENGTH = 300;
/** The log has kinds of its own for what these calls carry. */
const UNLOGGED_TOOLS = new Set(["analysis", "update_plan", "request_user_input"]);
const STATUS_TOOLS = new Set(["model_reconnect", "model_wait", "context_compaction"]);

export const truncate = (text: string, length: number): string =>
  text.length > length ? `${text.slice(0, length - 1).toWellFormed()}…` : text;

/** Colleagues may read the log of a work item's execution. */
const loggedJson = (value: unknown): string =>
  truncate(
    JSON.stringify(value, (_key, each: unknown) =>
      isString(each) ? truncate(redact(each), MAX_VALUE_LENGTH) : each,
    ),
    MAX_CONTENT_LENGTH,
  );

const textOf = (block: unknown): string => (isRecord(block) && isString(block["text"]) ? block["text"] : "");

/** Turns the agent's session updates into execution messages, and keeps what the outcome needs. */
export class Transcript {
  questions: z.infer<typeof humanQuestionsSchema> = [];
  /** The calls about which somebody is asked. If the agent stops meanwhile, they have no result yet. */
  asked: readonly unknown[] = [];
  readonly #lease: Pick<Lease, "append" | "count" | "summarize">;
  /** By id, in their order: those since the last tool call, and those that are still written. */
  readonly #messages = new Map<unknown, { text: string; phase: unknown }>();
  readonly #openTools = new Map<unknown, string>();

  constructor(lease: Pick<Lease, "append" | "count" | "summarize">) {
    this.#lease = lease;
  }

  /** The agent's final words. */
  get response(): string {
    return this.#textOf(({ phase }) => phase === "final_answer");
  }

  #textOf(counts: (message: { readonly phase: unknown }) => boolean): string {
    return [...this.#messages.values()]
      .filter(counts)
      .map(({ text }) => text)
      .join("");
  }

  receive(update: ValueRecord): void {
    const extension = extensionOf(update);
    const kind = update["sessionUpdate"];
    const text = textOf(update["content"]);
    if (kind === "agent_message_chunk") this.#text(update["messageId"], text, extension["messagePhase"]);
    else if (kind === "agent_thought_chunk") this.#lease.append({ kind: "THINKING", content: text });
    else if (kind === "plan")
      this.#lease.append({ kind: "PLAN", content: loggedJson({ entries: update["entries"] }) });
    else if (kind === "tool_call" || kind === "tool_call_update") this.#tool(update, extension);
    else if (isRecord(extension["modelCall"]))
      this.#lease.count({ ...extension["modelCall"], modelCalls: 1 });
  }

  #text(messageId: unknown, text: string, phase: unknown): void {
    if (text !== "") this.#lease.append({ kind: "TEXT", content: text });
    const message = this.#messages.get(messageId) ?? { text: "", phase: undefined };
    this.#messages.set(messageId, message);
    message.text += text;
    // An answer that was cut off goes on, and stays the answer unless it says otherwise.
    if (phase !== undefined && phase !== "candidate") message.phase = phase;
    if (phase !== "discarded") return;
    this.#messages.delete(messageId);
    if (message.text === "") return;
    // Pages have it already, since they show answers while they are written.
    this.#lease.append({ kind: "PROGRESS", tool: DISCARDED_TEXT, content: "" });
    const said = this.#textOf((each) => each.phase !== undefined);
    if (said !== "") this.#lease.append({ kind: "TEXT", content: said });
  }

  #tool(update: ValueRecord, { toolName, awaitingUserInput, takenUp }: ValueRecord): void {
    const { toolCallId, title, status, rawInput, rawOutput, content } = update;
    if (awaitingUserInput === true && isRecord(rawInput)) {
      this.questions = tryParse(humanQuestionsSchema, rawInput["questions"]) ?? [];
    }
    if (update["sessionUpdate"] === "tool_call") {
      const tool = isString(toolName) ? toolName : "unknown";
      if (UNLOGGED_TOOLS.has(tool)) return;
      const summary = truncate(redact(isString(title) ? title : tool), MAX_SUMMARY_LENGTH);
      this.#lease.summarize(summary);
      if (STATUS_TOOLS.has(tool)) return this.#lease.append({ kind: "PROGRESS", tool, content: summary });
      for (const [id, { phase }] of this.#messages) if (phase !== undefined) this.#messages.delete(id);
      this.#openTools.set(toolCallId, tool);
      // The log has had it since before the agent stopped.
      if (takenUp === true) return;
      this.#lease.count({ toolCalls: 1 });
      this.#lease.append({ kind: "TOOL_CALL", tool, content: loggedJson(rawInput ?? {}) });
    }
    const tool = this.#openTools.get(toolCallId);
    if (tool === undefined || (status !== "completed" && status !== "failed")) return;
    if (this.asked.includes(toolCallId)) return;
    this.#openTools.delete(toolCallId);
    const blocks = recordsIn(content);
    const text = blocks.map((block) => textOf(block["content"])).join("\n");
    const output = { status, text, ...(isRecord(rawOutput) && rawOutput) };
    this.#lease.append({ kind: "TOOL_RESULT", tool, content: loggedJson(output) });
  }
}
