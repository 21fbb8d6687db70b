import type { Message } from "../sessions/messages.ts";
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

type Answer = Extract<Message, { role: "assistant" }>;

/** What one provider has given with an answer means nothing to another, which may reject the fields. */
const isOwnAnswer = ({ model, profile }: Answer, settings: ModelSettings): boolean =>
  model === settings.model && (profile ?? settings.profile) === settings.profile;

/** The ids under which the model knows its calls. Some providers give several calls the same one. */
function callIds({ tools }: Answer, isOwn: boolean): string[] {
  const given = tools.map(({ callId }) => callId);
  const isUsable = isOwn && new Set(given).size === given.length;
  return tools.map(({ id, callId }) => (isUsable && callId) || id);
}

function userContent(text: string, images: readonly string[]): unknown {
  if (!images.length) return text;
  return [{ type: "text", text }, ...images.map((url) => ({ type: "image_url", image_url: { url } }))];
}

/**
 * The messages in chat-completions format. Providers reject a tool result that doesn't directly follow its
 * call, and a call without a result. What has been sent once is sent the same way again: the model has read it,
 * and some refuse a conversation with another beginning.
 */
function* chatMessages({ system, messages }: ModelRequest, settings: ModelSettings): Generator<object> {
  yield { role: "system", content: system };
  const outcomes = new Map(
    messages.flatMap((message) => (message.role === "tool" ? [[message.id, message.text] as const] : [])),
  );
  for (const message of messages) {
    if (message.role === "user") {
      yield { role: "user", content: userContent(message.text, message.images ?? []) };
    } else if (message.role === "assistant" && (message.text || message.tools.length)) {
      const { text, thought, opening = "", tools, extraContent } = message;
      const isOwn = isOwnAnswer(message, settings);
      const ids = callIds(message, isOwn);
      yield {
        role: "assistant",
        content: isOwn ? opening + text : text,
        // The provider's own items hold its thoughts already.
        reasoning_content: (isOwn && !extraContent && thought) || undefined,
        extra_content: isOwn ? extraContent : undefined,
        tool_calls: tools.length
          ? tools.map(({ name, input, extraContent: callExtra }, index) => ({
              id: ids[index],
              type: "function",
              function: { name, arguments: input },
              extra_content: isOwn ? callExtra : undefined,
            }))
          : undefined,
      };
      for (const [index, { id }] of tools.entries()) {
        yield { role: "tool", tool_call_id: ids[index], content: outcomes.get(id) ?? "" };
      }
    }
  }
}

/** A chat-completions request. The gateway gives it the form that the model's provider wants. */
export function chatRequest(settings: ModelSettings, request: ModelRequest): object {
  const { model, reasoningEffort } = settings;
  const tools = request.tools.map((tool) => ({ type: "function", function: tool }));
  return {
    model,
    stream: true,
    stream_options: { include_usage: true },
    reasoning_effort: reasoningEffort,
    // What never changes comes first.
    tools: tools.length ? tools : undefined,
    messages: [...chatMessages(request, settings)],
  };
}
