import type { Message, ToolRequest } from "../sessions/conversation.ts";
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

/** These want to see their own thoughts again while they work with tools; others refuse the field. */
const THINKING_ALOUD = new Set(["DEEPSEEK", "KIMI", "GLM"]);
const INTERRUPTED = "This tool was interrupted, and its outcome is unknown.";

const toolCall = ({ id, name, input }: ToolRequest) => ({
  id,
  type: "function",
  function: { name, arguments: input || "{}" },
});

function userContent(text: string, images: readonly string[]): unknown {
  if (!images.length) return text;
  return [{ type: "text", text }, ...images.map((url) => ({ type: "image_url", image_url: { url } }))];
}

/** The messages in the common form. A tool whose end is missing gets one: a request without it is refused. */
function* chatMessages({ system, messages }: ModelRequest, thinksAloud: boolean): Generator<object> {
  yield { role: "system", content: system };
  const ended = new Set(messages.flatMap((message) => (message.role === "tool" ? [message.id] : [])));
  for (const message of messages) {
    switch (message.role) {
      case "user":
        yield { role: "user", content: userContent(message.text, message.images ?? []) };
        break;
      case "assistant": {
        const { text, thought, tools } = message;
        yield {
          role: "assistant",
          content: text,
          reasoning_content: thinksAloud ? thought : undefined,
          tool_calls: tools.length ? tools.map(toolCall) : undefined,
        };
        for (const { id } of tools) {
          if (!ended.has(id)) yield { role: "tool", tool_call_id: id, content: INTERRUPTED };
        }
        break;
      }
      case "tool":
        yield { role: "tool", tool_call_id: message.id, content: message.text };
        break;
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
    messages: [...chatMessages(request, THINKING_ALOUD.has(profile))],
    tools: tools.length ? tools : undefined,
    reasoning_effort: reasoningEffort,
    thinking: reasoningEffort && profile === "DEEPSEEK" ? thinking : undefined,
  };
}
