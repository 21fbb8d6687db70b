/*
 * Translates chat completions to Google's `generateContent` protocol and back. `request` splits
 * the chat into instructions and turns, and `contentsOf` turns these into contents with
 * alternating roles. `reader` passes text, thoughts and calls to the writer as they arrive, and
 * also collects the parts. On a normal stop these are handed over under the key "google", the same
 * key under which `request` looks for a turn's own items.
 */
import { randomUUID } from "node:crypto";
import {
  isCount,
  isRecord,
  isString,
  parseGivenJson,
  recordsIn,
  valueAt,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { chatUrl } from "../endpoints.ts";
import {
  answerSchemaOf,
  maxTokensOf,
  pictureUrl,
  readChat,
  readDataUrl,
  stringOf,
  toolsOf,
  unsupportedContent,
  type ChatProtocol,
  type ChatTurn,
  type EventReader,
} from "./chat.ts";
import type { ChatEnd, ChatWriter } from "./writer.ts";

/** Stands in for the signature of a call that another model has made. */
const FOREIGN_SIGNATURE = { thoughtSignature: "skip_thought_signature_validator" };

/**
 * Data URLs are split into type and data: "data:image/png;base64,CCCC" gives "image/png" and
 * "CCCC". Other URLs are sent as a file reference.
 */
function part(given: ValueRecord): ValueRecord {
  if (given["type"] === "text") return { text: given["text"] };
  const { type, input_audio: recording } = given;
  if (isRecord(recording))
    return { inlineData: { mimeType: `audio/${stringOf(recording["format"])}`, data: recording["data"] } };
  const video = valueAt(given, "video_url", "url");
  if (type !== "image_url" && !isString(video)) return unsupportedContent();
  const url = isString(video) ? video : pictureUrl(given);
  const picture = readDataUrl(url);
  return picture
    ? { inlineData: { mimeType: picture.mediaType, data: picture.data } }
    : { fileData: { fileUri: url } };
}

interface Content {
  readonly role: "user" | "model";
  readonly parts: ValueRecord[];
}

/**
 * Neighbouring turns of one role are merged. Tool results count as the user's, so two results
 * after one assistant turn become a single content with two parts.
 */
function contentsOf(turns: readonly ChatTurn[]): Content[] {
  const contents: Content[] = [];
  /** The calls by the ids that the chat knows; the provider doesn't always give one. */
  const calls = new Map<string, { readonly name: string; readonly id: unknown }>();

  // Depends on the order of turns: an assistant turn records its calls in `calls`, and the later
  // tool turns look up name and id there.
  function partsOf(turn: ChatTurn): ValueRecord[] {
    if (turn.role === "user") return turn.parts.map(part);
    if (turn.role === "tool") {
      // A result whose call isn't known gets an empty name and no id.
      const { name = "", id } = calls.get(turn.id) ?? {};
      const output = turn.parts.map(({ text }) => stringOf(text)).join("\n");
      return [{ functionResponse: { id, name, response: { output } } }];
    }
    // The provider's calls are matched to the chat's by position. This lets a result that carries
    // an id made up by `reader` go back with the provider's own id, or with none.
    const own = turn.own?.flatMap(({ functionCall }) => (isRecord(functionCall) ? [functionCall] : []));
    turn.calls.forEach(({ id, name }, index) => {
      const call = own?.[index];
      calls.set(id, call ? { name: stringOf(call["name"]), id: call["id"] } : { name, id });
    });
    // A copy, because a following turn of the same role is pushed onto this array.
    if (turn.own) return [...turn.own];
    const made = turn.calls.map(({ id, name, input }, index) => {
      const args = parseGivenJson(input);
      const functionCall = { id, name, args: isRecord(args) ? args : {} };
      return { functionCall, ...(index === 0 && FOREIGN_SIGNATURE) };
    });
    return turn.text === "" ? made : [{ text: turn.text }, ...made];
  }

  for (const turn of turns) {
    const role = turn.role === "assistant" ? "model" : "user";
    const parts = partsOf(turn);
    const last = contents.at(-1);
    // A turn without parts adds nothing and creates no empty content.
    if (last?.role === role) last.parts.push(...parts);
    else if (parts.length > 0) contents.push({ role, parts });
  }
  return contents;
}

function toolConfig(choice: unknown): object | undefined {
  const name = valueAt(choice, "function", "name");
  const config = (mode: string, more = {}) => ({ functionCallingConfig: { mode, ...more } });
  if (name !== undefined) return config("ANY", { allowedFunctionNames: [name] });
  if (choice === "required") return config("ANY");
  // "auto" and a missing choice send no config, since `JSON.stringify` drops undefined.
  return choice === "none" ? config("NONE") : undefined;
}

const REASONS = new Map<string, ChatEnd["reason"]>([
  ["STOP", "stop"],
  ["MAX_TOKENS", "length"],
]);
const BROKEN_CALLS = new Set(["MALFORMED_FUNCTION_CALL", "UNEXPECTED_TOOL_CALL"]);

function reader(writer: ChatWriter): EventReader {
  // Kept whole for the next request, with streamed pieces of text joined: "Hel" and "lo" are
  // stored as one part "Hello", though the writer gets them separately. Parts are copied when
  // stored, so joining doesn't change the event.
  const parts: ValueRecord[] = [];
  let reason = "";
  let usage: unknown;

  function take(given: ValueRecord): void {
    const last = parts.at(-1);
    const isText = (each: ValueRecord | undefined) =>
      isString(each?.["text"]) && each["thoughtSignature"] === undefined;
    // Pieces of one text. A signature marks the part that it came with, so that one stays apart.
    if (last && isText(last) && isText(given) && last["thought"] === given["thought"])
      last["text"] = `${stringOf(last["text"])}${stringOf(given["text"])}`;
    else parts.push({ ...given });
    const text = stringOf(given["text"]);
    if (text !== "" && given["thought"] === true) writer.thought(text);
    else if (text !== "") writer.text(text);
    const { functionCall } = given;
    if (isRecord(functionCall))
      writer.call(
        stringOf(functionCall["id"]) || `call_${randomUUID()}`,
        stringOf(functionCall["name"]),
        JSON.stringify(functionCall["args"] ?? {}),
      );
  }

  return {
    read(event) {
      const { error } = event;
      if (isRecord(error))
        return writer.fail(stringOf(error["status"]) || "UNAVAILABLE", stringOf(error["message"]));
      recordsIn(valueAt(event, "candidates", 0, "content", "parts")).forEach(take);
      usage = event["usageMetadata"] ?? usage;
      const ended =
        valueAt(event, "candidates", 0, "finishReason") ?? valueAt(event, "promptFeedback", "blockReason");
      // The last reason given stays, as later events may have none. A blocked prompt gives its
      // reason in `promptFeedback`.
      reason = stringOf(ended) || reason;
    },
    end() {
      if (reason === "" || writer.isFinished) return;
      if (BROKEN_CALLS.has(reason)) return writer.fail(reason, "The model's tool call was unreadable.");
      const count = (name: string) => {
        const value = valueAt(usage, name);
        return isCount(value) ? value : 0;
      };
      // Reasons outside the map, block reasons included, count as filtered.
      const end = REASONS.get(reason) ?? "content_filter";
      const thoughts = count("thoughtsTokenCount");
      // Own parts are kept only after a normal stop. Thoughts are counted apart from the answer,
      // so 100 candidate tokens and 40 thought tokens give an output of 140, of which 40 are
      // reasoning.
      writer.finish({
        reason: end,
        own: end === "stop" ? { google: parts } : undefined,
        usage: {
          input: count("promptTokenCount"),
          output: count("candidatesTokenCount") + thoughts,
          cached: count("cachedContentTokenCount"),
          reasoning: thoughts,
        },
      });
    },
  };
}

/** Google's own protocol, which takes any tool schema and shows the model's thoughts. */
export const gemini: ChatProtocol = {
  request(upstream, { body: chat }, adjustments) {
    const { system, turns } = readChat(chat, adjustments.has("withoutOwnItems") ? undefined : "google");
    const effort = adjustments.has("withoutEffort") ? undefined : chat["reasoning_effort"];
    const schema = answerSchemaOf(chat)?.["schema"];
    const functionDeclarations = toolsOf(chat, adjustments).map(
      ({ name, description, schema: parametersJsonSchema }) => ({
        name,
        description,
        parametersJsonSchema,
      }),
    );
    // Undefined values vanish in `JSON.stringify`, so a missing temperature or limit isn't sent.
    // An empty `system` spreads to nothing.
    const body = {
      ...(system && { systemInstruction: { parts: [{ text: system }] } }),
      ...(functionDeclarations.length > 0 && {
        tools: [{ functionDeclarations }],
        toolConfig: toolConfig(chat["tool_choice"]),
      }),
      generationConfig: {
        maxOutputTokens: maxTokensOf(chat, adjustments),
        temperature: chat["temperature"],
        ...(schema !== undefined && { responseMimeType: "application/json", responseJsonSchema: schema }),
        ...(!adjustments.has("withoutThinking") && {
          thinkingConfig: {
            includeThoughts: true,
            // Earlier models know only budgets.
            ...(isString(effort) &&
              !upstream.model.startsWith("gemini-2") && { thinkingLevel: effort.toUpperCase() }),
          },
        }),
      },
      contents: contentsOf(turns),
    };
    // Encoded so that a slash in the model's name can't split the path.
    const model = encodeURIComponent(upstream.model);
    return {
      url: chatUrl(upstream, `/models/${model}:streamGenerateContent?alt=sse`),
      headers: { "x-goog-api-key": upstream.apiKey },
      body: JSON.stringify(body),
    };
  },
  reader,
};
