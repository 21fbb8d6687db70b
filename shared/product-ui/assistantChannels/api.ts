import type { assistantChannelsRequests } from "../../../src/shared/assistantChannels/requests.ts";
import type { InWorkspace } from "../../../src/shared/ipc/contract.ts";

/** The assistant's channels as the screens use them. */
export type AssistantChannelsApi = InWorkspace<typeof assistantChannelsRequests>;
