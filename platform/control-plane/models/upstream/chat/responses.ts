/*
 * Translates between chat completions and OpenAI's Responses. On the way out, the turns from
 * readChat become input items, and the chat's settings become the fields of the body. On the way
 * back, a reader made for one answer takes the events in their order and passes each piece to the
 * writer at once. It also gathers the finished items, which go to the writer with the end, so that
 * a later request can return them unchanged through `turn.own`.
 */
import { hash } from "node:crypto";
import {
  isCount,
  isString,
  recordsIn,
  valueAt,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import {
  answerSchemaOf,
  maxTokensOf,
  pictureUrl,
  readChat,
  stringOf,
  toolsOf,
  unsupportedContent,
  type ChatProtocol,
  type ChatTurn,
  type EventReader,
} from "./chat.ts";
import { chatUrl } from "../endpoints.ts";
import type { ChatEnd, ChatUsage, ChatWriter } from "./writer.ts";

/** These know neither efforts nor encrypted thoughts. */
const PLAIN_MODEL = /^(?:ft:)?(?:gpt-[34]|chatgpt)|-chat\b/;

const inputPart = (part: ValueRecord): object => {
  if (part["type"] === "text") return { type: "input_text", text: part["text"] };
  if (part["type"] === "image_url")
    return { type: "input_image", detail: "auto", image_url: pictureUrl(part) };
  return unsupportedContent();
};

/**
 * One turn may give several items, or none for an assistant's turn without text and calls, so the
 * caller flattens the lists.
 */
function inputItems(turn: ChatTurn): readonly object[] {
  if (turn.role === "user") return [{ role: "user", content: turn.parts.map(inputPart) }];
  if (turn.role === "tool") {
    // A result of text alone goes as one string, with its parts on separate lines; a picture among
    // them makes it a list of parts. A result without parts counts as text and gives an empty
    // string.
    const isText = turn.parts.every(({ type }) => type === "text");
    const output = isText
      ? turn.parts.map(({ text }) => stringOf(text)).join("\n")
      : turn.parts.map(inputPart);
    return [{ type: "function_call_output", call_id: turn.id, output }];
  }
  // The items already hold the answer's text and calls, so building these again from the turn
  // would send them twice.
  if (turn.own) return turn.own;
  const calls = turn.calls.map(({ id, name, input }) => ({
    type: "function_call",
    call_id: id,
    name,
    arguments: input,
  }));
  // The text comes before the calls, and an empty one makes no message.
  return turn.text === "" ? calls : [{ role: "assistant", content: turn.text }, ...calls];
}

/** Requests with the same key reach the machine that has the conversation's beginning in its cache. */
const cacheKey = (chat: ValueRecord): string =>
  hash("sha256", JSON.stringify(recordsIn(chat["messages"]).slice(0, 2))).slice(0, 32);

/**
 * A choice of one function has its name a level deeper in chat completions. Words such as "auto",
 * and a missing choice, pass unchanged.
 */
function toolChoice(choice: unknown): unknown {
  const name = valueAt(choice, "function", "name");
  return name === undefined ? choice : { type: "function", name };
}

function usageOf(response: unknown): ChatUsage | undefined {
  const count = (...path: string[]) => {
    const value = valueAt(response, "usage", ...path);
    return isCount(value) ? value : undefined;
  };
  // Without a count of the input there is no usage at all, rather than one that claims zero. A
  // missing output count becomes 0, while the two details stay undefined.
  const input = count("input_tokens");
  if (input === undefined) return undefined;
  return {
    input,
    output: count("output_tokens") ?? 0,
    cached: count("input_tokens_details", "cached_tokens"),
    reasoning: count("output_tokens_details", "reasoning_tokens"),
  };
}

function endOf(response: unknown, output: readonly ValueRecord[]): ChatEnd {
  const usage = usageOf(response);
  const reason = valueAt(response, "incomplete_details", "reason");
  // Half a tool call can't go back as it came.
  if (reason !== undefined && reason !== null)
    return { reason: reason === "content_filter" ? "content_filter" : "length", usage };
  // These are the items gathered from the stream, thoughts included, in the order in which they
  // were finished.
  return { reason: "stop", own: { openai: output }, usage };
}

function reader(writer: ChatWriter): EventReader {
  const output: ValueRecord[] = [];
  // Set by the first piece of a thought and kept for the whole answer.
  let hasThought = false;
  // Tells whether the current call has had a piece of its input; each new call resets it.
  let hasInput = false;
  const fail = (error: unknown) => {
    // Some errors have only a type, which then serves as the code; "server_error" stands in when
    // both are missing.
    const code = valueAt(error, "code") ?? valueAt(error, "type");
    writer.fail(stringOf(code) || "server_error", stringOf(valueAt(error, "message")));
  };
  return {
    read(event) {
      const delta = stringOf(event["delta"]);
      switch (event["type"]) {
        case "response.output_text.delta":
          return writer.text(delta);
        case "response.reasoning_summary_part.added":
          // A blank line parts one summary from the next. The first gets none, since no thought
          // has been written before it.
          if (hasThought) writer.thought("\n\n");
          return;
        case "response.reasoning_summary_text.delta":
        case "response.reasoning_text.delta":
          hasThought = true;
          return writer.thought(delta);
        case "response.refusal.delta":
          return writer.refusal(delta);
        case "response.function_call_arguments.delta":
          hasInput = true;
          return writer.input(delta);
        case "response.output_item.added": {
          const { item } = event;
          // Other items need no opening, as their text arrives in events of its own.
          if (valueAt(item, "type") !== "function_call") return;
          hasInput = false;
          return writer.call(stringOf(valueAt(item, "call_id")), stringOf(valueAt(item, "name")));
        }
        case "response.output_item.done": {
          const [item] = recordsIn([event["item"]]);
          if (!item) return;
          output.push(item);
          // The finished item repeats the whole input. It is written only if no piece came before,
          // or the caller would get the arguments twice.
          if (item["type"] === "function_call" && !hasInput) writer.input(stringOf(item["arguments"]));
          return;
        }
        case "response.completed":
        case "response.incomplete":
          return writer.finish(endOf(event["response"], output));
        case "response.failed":
          return fail(valueAt(event, "response", "error"));
        case "error":
          // The details may stand under `error` or in the event itself.
          return fail(event["error"] ?? event);
      }
    },
  };
}

/** OpenAI's Responses. Nothing is stored there: each request carries the whole conversation. */
export const responses: ChatProtocol = {
  request(upstream, { body: chat }, adjustments) {
    const { system, turns } = readChat(chat, adjustments.has("withoutOwnItems") ? undefined : "openai");
    // For example, "gpt-4o" and "gpt-5-chat-latest" are plain and get a temperature, while "gpt-5"
    // gets the reasoning fields instead.
    const thinks = !PLAIN_MODEL.test(upstream.model);
    const effort = adjustments.has("withoutEffort") ? undefined : chat["reasoning_effort"];
    const schema = answerSchemaOf(chat);
    const tools = toolsOf(chat, adjustments).map(({ name, description, schema: parameters }) => ({
      type: "function",
      name,
      description,
      strict: false,
      parameters,
    }));
    // JSON.stringify leaves out what is undefined, so a limit or temperature that isn't given
    // doesn't appear in the request.
    const body = {
      model: upstream.model,
      ...(system && { instructions: system }),
      ...(tools.length > 0 && { tools, tool_choice: toolChoice(chat["tool_choice"]) }),
      stream: true,
      store: false,
      prompt_cache_key: cacheKey(chat),
      max_output_tokens: maxTokensOf(chat, adjustments),
      ...(thinks
        ? {
            include: ["reasoning.encrypted_content"],
            reasoning: {
              ...(isString(effort) && { effort }),
              ...(!adjustments.has("withoutSummaries") && { summary: "auto" }),
            },
          }
        : { temperature: chat["temperature"] }),
      ...(schema && { text: { format: { type: "json_schema", ...schema } } }),
      input: turns.flatMap(inputItems),
    };
    return {
      url: chatUrl(upstream, "/responses"),
      headers: { Authorization: `Bearer ${upstream.apiKey}` },
      body: JSON.stringify(body),
    };
  },
  reader,
};
