/*
 * Turns the composer's messages into one request to the model gateway and hands back the
 * completion, whether the server answers with a stream or with plain JSON. Each call fetches a
 * fresh scope, uses the model chosen on the first call, and sends under a time limit. The answer
 * is put into a single completion shape and stripped of leading thoughts. Only then is a receipt
 * reported and the completion returned, so a request that fails on the way leaves no receipt.
 */
import {
  modelGatewayUrl,
  type AvailableModelProviderRecord,
} from "@corvane/client-sdk/controlPlane/operations/models.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import {
  availableWorkbenchModelOptions,
  OFFLINE_ASSISTANT_MODEL,
  type WorkbenchModelOption,
} from "@corvane/client-sdk/modelProviders/options.ts";
import { readServerSentEvents } from "@corvane/client-sdk/text/serverSentEvents.ts";
import { readTodayBriefHttpFailure } from "@corvane/client-sdk/todayHome/brief/execution.ts";
import { isRecord, isString, parseJson, present, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { BriefModel, BriefModelCall } from "../composer/model.ts";

export interface ModelScope extends WorkbenchOwnerScope {
  readonly bearer: string;
}

/** What one call to the model was, for the record of the execution. */
export interface ModelReceipt extends BriefModelCall {
  /**
   * The completion's own id, undefined when the server sent none as a string.
   */
  readonly receiptId?: string;
  readonly provider: string;
  readonly model: string;
  readonly finishReason?: string;
  /**
   * Undefined when the answer carried no numeric usage, which is not the same as zero tokens.
   */
  readonly inputTokens?: number;
  readonly outputTokens?: number;
  /**
   * Whole milliseconds from the start of the call, so waiting for the scope and the choice of
   * model counts too.
   */
  readonly durationMs: number;
}

interface JsonRenderModelOptions {
  readonly baseUrl: string;
  readonly fetch: typeof fetch;
  /**
   * Counts from just before the request is sent, for one request and not for the whole brief.
   */
  readonly timeoutMs: number;
  readonly signal?: AbortSignal | undefined;
  /** Called before each request: a brief may outlast a token, and the member's stay. */
  readonly scope: () => Promise<ModelScope>;
  readonly models: (scope: ModelScope) => Promise<readonly AvailableModelProviderRecord[]>;
  readonly onReceipt?: ((receipt: ModelReceipt) => void) | undefined;
}

/** Some models think aloud before their answer. */
const THOUGHTS = /^\s*<think>[^]*?<\/think>\s*/;

/** Puts the pieces of a streamed completion together. */
async function readCompletion(response: Response): Promise<unknown> {
  // Servers may ignore the wish for a stream; a plain answer is returned as parsed, without the
  // check for a finish reason below.
  if (!response.body || !response.headers.get("content-type")?.startsWith("text/event-stream"))
    return response.json();
  let id: unknown;
  let usage: unknown;
  let finishReason: unknown = null;
  let refusal = "";
  const content: string[] = [];
  const toolCalls: unknown[] = [];
  for await (const { data } of readServerSentEvents(response.body)) {
    // Not every server says why its answer ends.
    if (data === "[DONE]") finishReason ??= "stop";
    const part = parseJson(data);
    if (!isRecord(part)) continue;
    if (isRecord(part["error"]))
      throw Object.assign(new Error("GENERATION_FAILED"), { cause: part["error"] });
    id ??= part["id"];
    // The latest usage wins and a part without one changes nothing, whereas the id above stays
    // that of the first part that has it.
    usage = part["usage"] ?? usage;
    const choice = valueAt(part, "choices", 0);
    const delta = valueAt(choice, "delta");
    const text = valueAt(delta, "content");
    if (isString(text)) content.push(text);
    const refused = valueAt(delta, "refusal");
    if (isString(refused)) refusal += refused;
    const calls = valueAt(delta, "tool_calls");
    if (Array.isArray(calls)) toolCalls.push(...calls);
    // A part with a null or absent reason keeps the earlier one: "stop" followed by a part that
    // holds only usage remains "stop".
    finishReason = valueAt(choice, "finish_reason") ?? finishReason;
  }
  // A stream that broke off has no end, and may be half an answer.
  if (finishReason === null) throw Object.assign(new Error("GENERATION_FAILED"), { status: 502 });
  // Tool calls stand here as the raw pieces in order of arrival; pieces of one call are not
  // merged.
  const message = { role: "assistant", content: content.join(""), refusal, tool_calls: toolCalls };
  return { id, usage, choices: [{ index: 0, finish_reason: finishReason, message }] };
}

/**
 * Changes the message in place. "<think>hm</think> {}" becomes "{}", while a block that is never
 * closed, or that comes after other text, stays.
 */
function withoutThoughts(completion: unknown): unknown {
  const message = valueAt(completion, "choices", 0, "message");
  if (isRecord(message) && isString(message["content"]))
    message["content"] = message["content"].replace(THOUGHTS, "");
  return completion;
}

function defaultModel(providers: readonly AvailableModelProviderRecord[]): WorkbenchModelOption {
  const options = availableWorkbenchModelOptions(providers).filter(
    ({ model }) => model !== OFFLINE_ASSISTANT_MODEL,
  );
  // Without a marked default the first remaining option is taken, so the order of the options
  // matters.
  const chosen = options.find(({ isDefault }) => isDefault) ?? options[0];
  // The assistant made of rules can't write a brief.
  if (!chosen) throw new Error("MODEL_REQUIRED");
  return chosen;
}

/** The workspace's default model, as the composer asks it. */
export function createJsonRenderModel({
  baseUrl,
  fetch: send,
  timeoutMs,
  signal,
  scope: scopeOf,
  models,
  onReceipt,
}: JsonRenderModelOptions): BriefModel {
  // Holds the promise and not its result, so calls that start together share one lookup, and a
  // brief keeps to one model from start to end.
  let choosing: Promise<WorkbenchModelOption> | undefined;
  return async (messages, { stage, cardId }) => {
    const startedAt = performance.now();
    const scope = await scopeOf();
    const { provider, model } = await (choosing ??= models(scope).then(defaultModel));
    // Made after the scope and the model are known, so those waits don't use up the limit. It
    // still covers reading the streamed body.
    const limit = AbortSignal.timeout(timeoutMs);
    // The provider comes after the spread scope, so the chosen one holds. A redirect fails the
    // request instead of being followed.
    const response = await send(modelGatewayUrl(baseUrl, { ...scope, provider }), {
      method: "POST",
      cache: "no-store",
      redirect: "error",
      signal: signal ? AbortSignal.any([signal, limit]) : limit,
      headers: {
        Authorization: `Bearer ${scope.bearer}`,
        "Content-Type": "application/json",
        Accept: "text/event-stream, application/json",
        "X-Corvane-Usage-Source": "PLATFORM",
        "X-Corvane-Brief-Stage": stage,
        ...(cardId !== undefined && { "X-Corvane-Brief-Card": cardId }),
      },
      // Many models only stream, and a silent connection doesn't last for minutes.
      body: JSON.stringify({ model, messages, stream: true }),
    });
    if (!response.ok) throw await readTodayBriefHttpFailure(response);
    const completion = withoutThoughts(await readCompletion(response));
    const text = (...path: (string | number)[]) => {
      const value = valueAt(completion, ...path);
      return isString(value) ? value : undefined;
    };
    const count = (name: string) => {
      const value = valueAt(completion, "usage", name);
      return typeof value === "number" ? value : undefined;
    };
    // The finish reason and token counts are read from the completion put together above, so
    // streamed and plain answers give receipts of the same form.
    onReceipt?.(
      present({
        stage,
        cardId,
        receiptId: text("id"),
        provider,
        model,
        finishReason: text("choices", 0, "finish_reason"),
        inputTokens: count("prompt_tokens"),
        outputTokens: count("completion_tokens"),
        durationMs: Math.round(performance.now() - startedAt),
      }) as ModelReceipt,
    );
    return completion;
  };
}
