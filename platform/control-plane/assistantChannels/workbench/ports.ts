import type { ChannelTransport } from "@corvane/assistant-runtime/channels/contract.ts";
import type { WorkbenchSessionState } from "@corvane/client-sdk/workbench/sessions.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { ControlPlane } from "../../module.ts";
import type { appendToConversation } from "../conversation.ts";
import type { StoredMessage } from "./journal.ts";

type AppendToConversation = typeof appendToConversation;

export interface CloudWorkbenchSetup {
  readonly plane: ControlPlane;
  /** The language in which the message's sender reads. */
  readonly localeOf: (message: StoredMessage) => Locale;
  /** The way to the phone from which the message came. Undefined while the cloud doesn't host its channel. */
  readonly findTransport: (message: StoredMessage) => ChannelTransport | undefined;
  /** Adds to the conversation of the message's sender. */
  readonly append: (
    message: StoredMessage,
    entries: Parameters<AppendToConversation>[3],
    state: WorkbenchSessionState,
  ) => ReturnType<AppendToConversation>;
}
