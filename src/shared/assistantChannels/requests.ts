/*
 * Declares the requests that inspect, authorize and disconnect the assistant's messaging channels.
 * Most share one provider field that may be left out and then means WECOM; choosing the execution
 * host instead requires a provider. Apart from the local conversation, they return a channel
 * snapshot.
 */
import {
  ASSISTANT_CHANNEL_PROVIDERS,
  ASSISTANT_EXECUTION_HOSTS,
  type AssistantChannelProvider,
  type AssistantChannelSnapshot,
} from "@corvane/client-sdk/assistantChannels/channels.ts";
import {
  argument,
  first,
  oneOf,
  optional,
  request,
  requestGroup,
  text,
  type Field,
} from "../ipc/contract.ts";
import { readAssistantChannelProvider, readAssistantVerificationCode } from "./payloadFields.ts";

const workspaceId = text("workspaceId");

/**
 * The later `take` replaces the one from optional, which is why the two type arguments differ:
 * undefined may go in, but a provider always comes out.
 */
const provider: Field<"provider", AssistantChannelProvider | undefined, AssistantChannelProvider> = {
  ...optional(oneOf("provider", ASSISTANT_CHANNEL_PROVIDERS)),
  take: readAssistantChannelProvider,
};

/**
 * Its reader also looks at the provider in the same payload, so a code accompanies a refresh only
 * when WEIXIN is named explicitly.
 */
const verificationCode = argument("verificationCode", readAssistantVerificationCode);

/** The messaging services through which the assistant can be reached. */
export const assistantChannelsRequests = requestGroup("assistantChannels", {
  snapshot: request(workspaceId, provider).returns<AssistantChannelSnapshot>(),
  localConversation: request(first(workspaceId)).returns<{
    readonly sessionId: string;
    readonly directory: { readonly path: string; readonly bookmark: string };
  }>(),
  setExecutionHost: request(
    workspaceId,
    oneOf("provider", ASSISTANT_CHANNEL_PROVIDERS),
    first(oneOf("host", ASSISTANT_EXECUTION_HOSTS)),
  ).returns<AssistantChannelSnapshot>(),
  beginAuthorization: request(workspaceId, provider).returns<AssistantChannelSnapshot>(),
  refreshAuthorization: request(
    workspaceId,
    provider,
    optional(verificationCode),
  ).returns<AssistantChannelSnapshot>(),
  disconnect: request(workspaceId, provider).returns<AssistantChannelSnapshot>(),
});
