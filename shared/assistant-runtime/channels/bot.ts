import type { AssistantChannelProvider } from "@corvane/client-sdk/assistantChannels/channels.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import type { MessengerAddresses } from "./addresses.ts";
import type { ChannelFile } from "./contract.ts";

/** An attempt to sign a bot in with a code that the user scans. */
export interface Scan<Credential> {
  /** What the code holds. */
  readonly url: string;
  /** A page that shows the code. */
  readonly page?: string;
  readonly expiresAt: number;
  /** Settles with the next step, which waits for the user. Rejects once the signal is aborted. */
  next(signal: AbortSignal, verificationCode?: string): Promise<ScanStep<Credential>>;
}

export type ScanStep<Credential> =
  | { readonly kind: "signedIn"; readonly credential: Credential }
  /** The phone shows digits, which the next call takes. */
  | { readonly kind: "verification" }
  | { readonly kind: "expired" };

export interface ReceivedMessage {
  readonly id: string;
  readonly senderId: string;
  readonly text: string;
  readonly files: readonly string[];
  /** See `ChannelMessage`, also for `sentAt`. */
  readonly quoted?: string | undefined;
  readonly sentAt?: number | undefined;
  readonly replyContext: string;
}

export interface BotEvents<Credential> {
  connected(): void;
  reconnecting(): void;
  /** With an "errorCode" of the snapshot. It holds until the user acts, or it is connected after all. */
  ended(code: string): void;
  /** Settles when the message may be acknowledged. */
  received(message: ReceivedMessage): Promise<void>;
  /** A message that can't be read is left out, since the service would bring it again and again. */
  passedOver(failure: unknown): void;
  /** What has to outlive a restart has changed. */
  store(credential: Credential): Promise<void>;
}

export interface SendTarget {
  readonly senderId: string;
  readonly replyContext: string;
  /** The same when the part is sent again after a lost response. */
  readonly key: string;
}

export interface BotConnection {
  /** In characters. */
  readonly maxTextLength: number;
  download(file: string): Promise<ChannelFile>;
  /** Fails with `unfitFile`. */
  upload(senderId: string, file: ChannelFile): Promise<string>;
  sendText(target: SendTarget, text: string): Promise<void>;
  sendFile(target: SendTarget, fileId: string): Promise<void>;
  close(): void | Promise<void>;
}

/** How one messaging service speaks. */
export interface BotProtocol<Credential> {
  readonly provider: AssistantChannelProvider;
  /** It never sends a message again, whether or not that was stored. */
  readonly deliversOnce?: true;
  beginScan(addresses: MessengerAddresses, signal: AbortSignal): Promise<Scan<Credential>>;
  connect(
    addresses: MessengerAddresses,
    credential: Credential,
    events: BotEvents<Credential>,
  ): BotConnection | Promise<BotConnection>;
  /** Writes to the bound person without receiving anything. */
  tell(addresses: MessengerAddresses, credential: Credential, text: string): Promise<void>;
  botId(credential: Credential): string;
  /** The one person whom the bot answers, once somebody is bound. */
  boundSender(credential: Credential): string | undefined;
  bind(credential: Credential, senderId: string): Credential;
}

/** What the service never takes, whoever tries again. The answer and its other files arrive all the same. */
export const unfitFile = (): Error =>
  Object.assign(new Error("ASSISTANT_MESSENGER_FILE_UNFIT"), { status: 413 });

/** The service has refused it for good. One that only has too much to do takes it later. */
export function isRefused(failure: unknown): boolean {
  const status = failureField(failure, "status");
  return typeof status === "number" && status >= 400 && status < 500 && status !== 408 && status !== 429;
}

export function readable<Message>(
  read: () => Message,
  { passedOver }: Pick<BotEvents<never>, "passedOver">,
): Message | undefined {
  try {
    return read();
  } catch (failure) {
    passedOver(failure);
    return undefined;
  }
}
