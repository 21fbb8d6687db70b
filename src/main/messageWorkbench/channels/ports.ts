import type { CollectWindows } from "@corvane/assistant-runtime/channels/collecting.ts";
import type { ChannelTransport } from "@corvane/assistant-runtime/channels/contract.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { DirectorySelection } from "../../../shared/directories/types.ts";
import type { MessageWorkbenchFiles, MessageWorkbenchSetup } from "../ports.ts";
import type { ChannelTurn } from "./turn.ts";

export interface ChannelWorkbenchSetup extends MessageWorkbenchSetup {
  readonly files: Omit<MessageWorkbenchFiles, "roomDirectory">;
  /** The owner's one conversation with the assistant, whichever channel a message comes from. */
  readonly conversation: (
    owner: WorkbenchOwnerScope,
  ) => Promise<{ readonly sessionId: string; readonly directory: DirectorySelection }>;
  readonly collectWindowMs?: CollectWindows;
}

/** The way to the phone from which the message came. Throws while its channel has stopped. */
export type FindTransport = (turn: Pick<ChannelTurn, "provider">) => ChannelTransport;
