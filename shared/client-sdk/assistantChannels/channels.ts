import type { Locale } from "@corvane/localization/locales.ts";

/** The messaging services that can carry a workspace's assistant. */
export const ASSISTANT_CHANNEL_PROVIDERS = ["WECOM", "WEIXIN", "FEISHU"] as const;
export type AssistantChannelProvider = (typeof ASSISTANT_CHANNEL_PROVIDERS)[number];

/** Who runs the bot: the account's desktop, or the control plane. */
export const ASSISTANT_EXECUTION_HOSTS = ["LOCAL", "CLOUD"] as const;
export type AssistantExecutionHost = (typeof ASSISTANT_EXECUTION_HOSTS)[number];

export type AssistantChannelState =
  | "DISCONNECTED"
  /** `authorization.url` waits to be scanned. */
  | "AWAITING_SCAN"
  /** The phone shows digits, which `refreshAuthorization` takes. */
  | "AWAITING_VERIFICATION"
  /** The bot is there, but answers nobody until `bindingCode` has been written to it. */
  | "AWAITING_BINDING"
  | "CONNECTING"
  | "RECONNECTING"
  | "CONNECTED"
  | "ERROR";

export interface AssistantChannelSnapshot {
  readonly provider: AssistantChannelProvider;
  readonly state: AssistantChannelState;
  readonly executionHost?: AssistantExecutionHost;
  /** Epoch milliseconds. Until then neither side may receive messages. */
  readonly handoffUntil?: number;
  /** The cloud assistant's conversation. */
  readonly cloudSessionId?: string;
  readonly cloudAvailable?: boolean;
  /** Another desktop of the account runs the bot; for this one the host is "CLOUD". */
  readonly hostedElsewhere?: boolean;
  /** Nobody runs the bot. The desktop that connects it, or still has its sign-in, first asks to be the host. */
  readonly unclaimed?: boolean;
  /** The desktop that ran the bot has disconnected it, so that another one takes it over only when asked to. */
  readonly released?: boolean;
  /**
   * How many hosts the channel has had, up to this desktop. One that finds more than one new host has missed that it
   * was answered elsewhere; a new sign-in counts as one.
   */
  readonly hostCount?: number;
  /** This desktop takes over once the user has scanned its code, and the earlier host answers until then. */
  readonly answeredAsBefore?: boolean;
  readonly errorCode?: string;
  /** What the code to scan holds, and until when. Epoch milliseconds. */
  readonly authorization?: { readonly url: string; readonly expiresAt: number };
  /** To be written to the bot, as it stands, by the person whom it shall answer. */
  readonly bindingCode?: string;
  /** ISO 8601. */
  readonly connectedAt?: string;
}

/** "errorCode" of a channel whose sign-in the service no longer accepts: only a new scan helps. */
export const ASSISTANT_SIGN_IN_EXPIRED = "ASSISTANT_SIGN_IN_EXPIRED";
/** "errorCode" of a channel whose code was not scanned in time. */
export const ASSISTANT_SCAN_EXPIRED = "ASSISTANT_SCAN_EXPIRED";
/** "errorCode" of a channel that another program has taken over with the same credential. */
export const ASSISTANT_CONNECTION_TAKEN = "ASSISTANT_CONNECTION_TAKEN";
/** "errorCode" of a channel whose service takes no connection at present. */
export const ASSISTANT_CONNECTION_REFUSED = "ASSISTANT_CONNECTION_REFUSED";

/** What the control plane is asked to do with a channel. */
export type AssistantChannelCommand =
  | { readonly operation: "host"; readonly executionHost: AssistantExecutionHost }
  | { readonly operation: "begin"; readonly locale: Locale }
  | { readonly operation: "verify"; readonly locale: Locale; readonly verificationCode: string }
  | { readonly operation: "disconnect" };
