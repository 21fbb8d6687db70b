import type {
  AssistantChannelProvider,
  AssistantChannelSnapshot,
} from "@corvane/client-sdk/assistantChannels/channels.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { Locale } from "@corvane/localization/locales.ts";

/** Who is signed in, as far as a channel needs to know. */
export type ChannelAuthState =
  | { readonly authenticated: false }
  | {
      readonly authenticated: true;
      readonly actorId: string;
      readonly locale: Locale;
      readonly currentWorkspaceId?: string;
      readonly selectionVersion: number;
      readonly workspaces: readonly { readonly id: string; readonly tenantId: string }[];
    };

/** Fails while the channel isn't hosted here; then nothing may be received or sent. */
export interface ChannelIdentity {
  status(): Promise<ChannelAuthState>;
}

/** `scope` is the owner's `assistantChannelCredentialScope`. */
export interface ChannelCredentials<Credential> {
  load(scope: string): Promise<Credential | undefined>;
  /** May wait until the other host has let go, and fails with the credential removed when it doesn't. */
  save(scope: string, credential: Credential): Promise<void>;
  remove(scope: string): Promise<void>;
}

/** Shows the page with the code to scan. */
export interface ChannelAuthorization {
  open(url: string): void | Promise<void>;
  connected(locale: Locale): void | Promise<void>;
}

/** One messaging service's bot on this host. Everything is about the current workspace of who is signed in. */
export interface AssistantChannelService {
  /** Also begins to receive when a credential is stored. For `hostCount` see the snapshot's. */
  snapshot(workspaceId: string, hostCount?: number): Promise<AssistantChannelSnapshot>;
  beginAuthorization(workspaceId: string): Promise<AssistantChannelSnapshot>;
  /** Settles with the authorization's next step, which may wait for the user's scan. */
  refreshAuthorization(
    workspaceId: string,
    provider: AssistantChannelProvider,
    verificationCode?: string,
  ): Promise<AssistantChannelSnapshot>;
  disconnect(workspaceId: string): Promise<AssistantChannelSnapshot>;
  reconcile(state: ChannelAuthState): Promise<void>;
  /**
   * Another host runs the channel, with a bot of its own. Once that one answers, the person is told so here, where
   * nobody reads any more. Call it as often as the host is looked up.
   */
  leave(credentialScope: string, locale: Locale, isAnswered: boolean): Promise<void>;
  /** Ends authorization and receiving; settles after work in flight, a credential's save included. */
  prepareForQuit(): Promise<void>;
}

export interface ChannelFile {
  readonly fileName: string;
  readonly mediaType: string;
  readonly bytes: Uint8Array;
}

/** What the bound user has written. */
export interface ChannelMessage {
  /** Unique among all channels, and the same when the service delivers the message again. */
  readonly sourceMessageId: string;
  /** One for each pair of bot and user. */
  readonly roomId: string;
  readonly text: string;
  /** Each for `download`. Some are only good for minutes. */
  readonly files: readonly string[];
  /** An earlier message that this one refers to; empty when the service doesn't give its text. */
  readonly quoted?: string | undefined;
  /** By the service's own clock, where it tells: a message may be on its way for long. */
  readonly sentAt?: number | undefined;
  /** What the channel needs to answer this message. Kept with it, and given back to the transport. */
  readonly replyContext: string;
}

export type ChannelReplyTarget = Pick<ChannelMessage, "sourceMessageId" | "roomId" | "replyContext">;

export interface ChannelReply {
  /** Unique among the replies to one message, and the same when it is sent again. */
  readonly id: string;
  /** Markdown. */
  readonly content: string;
  /** As `upload` has returned them. */
  readonly fileIds: readonly string[];
}

/** Which parts of the replies to a message have reached the user, so that a second attempt sends the rest. */
export interface ChannelProgress {
  has(part: string): boolean;
  /** Settles once it is stored. */
  add(part: string): Promise<void>;
}

/**
 * The way to the user's phone. Everything fails while the channel isn't hosted here, and is to be tried again.
 * A failure with a `status` from 400 to 499 is final: the bot or the user is gone.
 */
export interface ChannelTransport {
  download(owner: WorkbenchOwnerScope, file: string): Promise<ChannelFile>;
  upload(owner: WorkbenchOwnerScope, target: ChannelReplyTarget, file: ChannelFile): Promise<string>;
  update(
    owner: WorkbenchOwnerScope,
    target: ChannelReplyTarget,
    replies: readonly ChannelReply[],
    progress: ChannelProgress,
  ): Promise<void>;
}

/** Has an agent answer the messages of one channel. */
export interface ChannelMessageWorkbench {
  /** Called once, by the channel's service. */
  connect(transport: ChannelTransport): void;
  /**
   * Settles when the message is stored durably, so that it can be acknowledged; its files and its answer follow
   * through the transport. A message that is known already is ignored.
   */
  start(owner: WorkbenchOwnerScope, message: ChannelMessage): Promise<void>;
  /**
   * Only stores it, for `start` or a later `resume` to take up: for a message that its service never sends again,
   * before it is known whether this host may answer.
   */
  keep(owner: WorkbenchOwnerScope, message: ChannelMessage): Promise<void>;
  /**
   * Takes up the owner's messages that a restart or a sign-out has left unanswered. Those on which nobody had begun to
   * work when another host took over aren't done after its return at `returnedAt`, and their sender is told so.
   */
  resume(owner: WorkbenchOwnerScope, returnedAt?: number): Promise<void>;
  /** For the log. */
  passedOver(failure: unknown): void;
}
