/*
 * Answers a chat completion request by rules instead of a language model. The request's messages
 * and tools are read into a conversation and a toolbox, and the rules' answer becomes one message:
 * a tool call, a text or a refusal. That message then goes out whole as JSON, or as server-sent
 * events if the request asks for a stream.
 */
import { randomUUID } from "node:crypto";
import { OFFLINE_ASSISTANT_MODEL } from "@corvane/client-sdk/modelProviders/options.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { StreamedResponse } from "../module.ts";
import { answerByRules } from "./rules/answer.ts";
import { readConversation } from "./rules/conversation.ts";
import { Toolbox, type ToolCall } from "./rules/toolbox.ts";

export const RULES_MODEL = OFFLINE_ASSISTANT_MODEL;

interface Message {
  readonly content: string;
  readonly refusal?: string;
  readonly tool_calls?: readonly object[];
}

const calling = ({ name, input }: ToolCall): Message => ({
  content: "",
  tool_calls: [
    {
      index: 0,
      id: `call_${randomUUID()}`,
      type: "function",
      function: { name, arguments: JSON.stringify(input) },
    },
  ],
});

function messageFor(chat: ValueRecord, usual: Locale): Message {
  const conversation = readConversation(chat["messages"]);
  const toolbox = new Toolbox(chat["tools"], conversation.searches);
  const answer = answerByRules(conversation, toolbox, usual);
  // A tool call goes out before the goal is looked at, since the work isn't over while a tool is
  // still to run.
  if ("call" in answer) return calling(answer.call);
  const { text, outcome } = answer;
  // A program that requests generated text must not mistake the fallback reply for it.
  if (outcome !== "done" && toolbox.isEmpty) return { content: "", refusal: text };
  // An agent with a goal has to report how it ended. The tool for that is always there.
  const end =
    conversation.hasGoal &&
    toolbox.find("finish", {
      outcome: outcome === "done" ? /reach|done|complete/i : /block|fail/i,
      text,
    });
  return end ? calling(end) : { content: text };
}

/** A line at a time. */
function* piecesOf({ content, ...rest }: Message): Generator<object> {
  // The role and any tool calls or refusal travel in the first piece. The content "a\nb" then
  // follows as "a\n" and "b", and empty content adds nothing.
  yield { role: "assistant", content: "", ...rest };
  for (const line of content.match(/.*\n+|.+$/g) ?? []) yield { content: line };
}

/** The rules' answer in the protocol of chat completions. */
export function completeByRules(chat: ValueRecord, usual: Locale): StreamedResponse {
  const message = messageFor(chat, usual);
  const finish = message.tool_calls ? "tool_calls" : "stop";
  // Shared by all chunks of a stream, so that a client can tell that they belong to one answer.
  const common = {
    id: `chatcmpl-${randomUUID()}`,
    created: Math.floor(Date.now() / 1000),
    model: RULES_MODEL,
  };
  if (chat["stream"] !== true) {
    const choices = [{ index: 0, message: { role: "assistant", ...message }, finish_reason: finish }];
    const whole = JSON.stringify({ ...common, object: "chat.completion", choices });
    return new StreamedResponse(200, { "Content-Type": "application/json; charset=utf-8" }, [whole]);
  }
  const event = (delta: object, finishReason: string | null) => {
    const choices = [{ index: 0, delta, finish_reason: finishReason }];
    return `data: ${JSON.stringify({ ...common, object: "chat.completion.chunk", choices })}\n\n`;
  };
  // The reason for ending stays null until an empty delta carries it, after the last of the
  // content.
  const events = [
    ...[...piecesOf(message)].map((delta) => event(delta, null)),
    event({}, finish),
    "data: [DONE]\n\n",
  ];
  return new StreamedResponse(200, { "Content-Type": "text/event-stream; charset=utf-8" }, events);
}
