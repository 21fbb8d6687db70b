import { isRequest, type Message, type ToolRequest } from "../sessions/conversation.ts";
import type { ModelSettings } from "../sessions/settings.ts";

export interface ToolDescription {
  readonly name: string;
  readonly description: string;
  /** A JSON schema. */
  readonly parameters: object;
}

export interface ModelRequest {
  readonly system: string;
  readonly messages: readonly Message[];
  readonly tools: readonly ToolDescription[];
}

/** While these work with tools they want to see again what they thought; others refuse the field. */
const THINKING_ALOUD = new Set(["DEEPSEEK", "KIMI", "GLM"]);
/** Pictures are heavy: only the latest are shown again with every step. */
const MAX_PICTURES = 4;
const INTERRUPTED = "This tool was interrupted, and its outcome is unknown.";

const toolCall = ({ id, name, input, extraContent }: ToolRequest, isSameModel: boolean) => ({
  id,
  type: "function",
  function: { name, arguments: input },
  // Another model's provider may reject the field.
  extra_content: isSameModel ? extraContent : undefined,
});

function userContent(text: string, images: readonly string[]): unknown {
  if (!images.length) return text;
  return [{ type: "text", text }, ...images.map((url) => ({ type: "image_url", image_url: { url } }))];
}

/**
 * The messages in chat-completions format. Providers reject a tool result that doesn't directly follow its
 * call, and a call without a result; an interrupted tool may report its result late, or never.
 */
function* chatMessages(
  { system, messages }: ModelRequest,
  { model, profile }: ModelSettings,
): Generator<object> {
  const thinksAloud = THINKING_ALOUD.has(profile);
  yield { role: "system", content: system };
  const outcomes = new Map(
    messages.flatMap((message) => (message.role === "tool" ? [[message.id, message.text] as const] : [])),
  );
  const pictures = messages.filter((message) => message.role === "user" && message.images);
  const shown = new Set(pictures.slice(-MAX_PICTURES));
  const turn = messages.findLastIndex(isRequest);
  for (const [index, message] of messages.entries()) {
    if (message.role === "user") {
      const images = shown.has(message) ? message.images : undefined;
      yield { role: "user", content: userContent(message.text, images ?? []) };
    } else if (message.role === "assistant" && (message.text || message.tools.length)) {
      const { text, thought, tools } = message;
      yield {
        role: "assistant",
        content: text,
        reasoning_content: thinksAloud && index > turn ? thought : undefined,
        tool_calls: tools.length ? tools.map((tool) => toolCall(tool, message.model === model)) : undefined,
      };
      for (const { id } of tools) {
        yield { role: "tool", tool_call_id: id, content: outcomes.get(id) ?? INTERRUPTED };
      }
    }
  }
}

/** A chat-completions request. Providers of an unknown kind get only what all of them take; no member is empty. */
export function chatRequest(settings: ModelSettings, request: ModelRequest): object {
  const { model, reasoningEffort, profile } = settings;
  const thinking = { type: reasoningEffort === "none" ? "disabled" : "enabled" };
  const tools = request.tools.map((tool) => ({ type: "function", function: tool }));
  return {
    model,
    stream: true,
    stream_options: profile === "CONSERVATIVE" ? undefined : { include_usage: true },
    messages: [...chatMessages(request, settings)],
    tools: tools.length ? tools : undefined,
    reasoning_effort: reasoningEffort,
    thinking: reasoningEffort && profile === "DEEPSEEK" ? thinking : undefined,
  };
}
