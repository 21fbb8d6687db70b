import { actionCardText } from "@corvane/client-sdk/toolCalls/actionCard.ts";
import { toolCallCard } from "@corvane/client-sdk/toolCalls/toolCallCard.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { createTranslator } from "@corvane/localization";
import { parseToolCall } from "../../../src/host/acp/updates/toolCalls.ts";
import { startModel, type Reply } from "./model.ts";
import { startRuntime, temporaryFolder, type Options } from "./runtime.ts";

interface ConversationOptions extends Options {
  readonly sessionSettings?: Readonly<Record<string, string>>;
  readonly mcpServers?: readonly object[];
}

/** A session in an empty folder, with a model that gives these replies. */
export async function startConversation(
  replies: readonly Reply[],
  { sessionSettings, mcpServers, ...options }: ConversationOptions = {},
) {
  const [cwd, home, model, runtime] = await Promise.all([
    temporaryFolder(),
    temporaryFolder(),
    startModel(replies),
    startRuntime(options),
  ]);
  const settings = { ...model.environment, CORVANE_SESSION_HOME: home, ...sessionSettings };
  const session = await runtime.open(cwd, settings, mcpServers);
  return {
    cwd,
    home,
    model,
    runtime,
    session,
    settings,
    prompt: (text: string, corvane?: ValueRecord) => runtime.prompt(session, text, corvane),
    /** The names of the tools that the latest request offered. */
    offeredTools: () =>
      (model.requests.at(-1)?.tools ?? []).map((tool) => (tool.function as ValueRecord).name),
    /** The tool results that the model received in its latest request. */
    toolResults: () => {
      const messages = model.requests.at(-1)?.messages ?? [];
      return messages.filter(({ role }) => role === "tool").map(({ content }) => content);
    },
  };
}

/** Responds to every permission request, and rejects all other requests of the runtime. */
export const permit =
  (optionId: string) =>
  (method: string): unknown => {
    if (method !== "session/request_permission") throw new Error("CLIENT_METHOD_UNKNOWN");
    return { outcome: { outcome: "selected", optionId } };
  };

/** What the user reads when the runtime asks for permission. */
export const askedText = ({ toolCall }: ValueRecord): string =>
  actionCardText(toolCallCard(parseToolCall(toolCall, true), createTranslator("en-US"), "en-US"));
