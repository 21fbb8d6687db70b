import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { CONVERSATION_CONTEXT_KINDS } from "@corvane/client-sdk/conversations/records.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { failureChain, failureText } from "@corvane/client-sdk/errors/failures.ts";
import { ownText } from "@corvane/client-sdk/text/ownText.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { useSyncExternalStore } from "react";
import * as z from "zod/mini";
import { keepFiles, readKeptFiles } from "../../attachments/keptFiles.ts";
import { draftIdOf, readDraft, writeDraft } from "../../data/drafts.ts";
import { inTime, keepOutgoingText, type OutgoingText } from "../../data/outgoingText.ts";
import { createSignal, type Subscribe } from "../../data/signal.ts";
import type { ChatMessage } from "../types.ts";
import { changeChatDraft, readChatDraft } from "./drafts.ts";

const messageSchema = z.object({
  clientMessageId: z.string(),
  conversationId: z.string(),
  content: z.string(),
  /** What its sender has typed of it. Older versions didn't ask. */
  userText: z.optional(z.string()),
  replyTo: z.optional(z.string()),
  context: z.optional(z.object({ kind: z.enum(CONVERSATION_CONTEXT_KINDS), id: z.string() })),
  /** What the orchestrations that it mentions want to know. */
  orchestrationInputs: z.optional(
    z.record(
      z.string(),
      z.object({
        snapshotId: z.string(),
        input: z.string(),
        fields: z.record(z.string(), z.string()),
        bodyFileReferences: z.optional(z.array(z.string())),
      }),
    ),
  ),
  fileNames: z.array(z.string()),
  /** The field where it was written, and which of its drafts it was. */
  draftKey: z.optional(z.string()),
  draftId: z.optional(z.string()),
  createdAt: z.string(),
  state: z.enum(["SENDING", "WAITING", "FAILED"]),
  /** The code of the last failure. */
  problem: z.optional(z.string()),
  /** What one that waits will go out with: the connection, the server's recovery, or the application's own start. */
  waitsFor: z.optional(z.enum(["CONNECTION", "SERVER", "START"])),
});

export type OutgoingMessage = Readonly<z.infer<typeof messageSchema>>;
export type NewMessage = Pick<
  OutgoingMessage,
  "conversationId" | "content" | "replyTo" | "context" | "orchestrationInputs" | "draftKey"
> & { readonly userText: string };

const storedSchema = z.array(messageSchema);

/** Whatever it was doing, it waits for the next attempt after a restart. */
const asStored = (message: OutgoingMessage): OutgoingMessage =>
  message.state === "FAILED"
    ? message
    : { ...message, state: "WAITING", waitsFor: undefined, problem: undefined };

const RETRY_MS = [1000, 2000, 5000, 15_000, 30_000];
/** The application itself is asked, which costs nothing and is ready any moment. */
const START_RETRY_MS = 1000;

type WaitsFor = NonNullable<OutgoingMessage["waitsFor"]>;

/** The application may be starting, closing or being updated, or its user be in another workspace. */
const TEMPORARY: Readonly<Record<WaitsFor, RegExp>> = {
  CONNECTION: /^(?:DESKTOP_)?RUNTIME_IDENTITY_NETWORK_FAILED\b/,
  SERVER: /^(?:CONTROL_PLANE|RUNTIME_IDENTITY)_HTTP_5\d\d\b/,
  START:
    /^(?:HOST_GONE|DESKTOP_(?:HOST|RUNTIME)_\w*NOT_READY|(?:DESKTOP_)?RUNTIME_IDENTITY_SCOPE_REQUIRED|DESKTOP_(?:GROUP|DIRECT)_CHAT_WORKSPACE_SCOPE_DENIED|EXECUTION_LOCATION_POLICY_UNAVAILABLE|RUNTIME_REGISTRATION_PREVIOUS_BOOT_\w+)\b/,
};

/** Undefined when waiting doesn't help. */
function temporaryReason(error: unknown): WaitsFor | undefined {
  if (isNetworkConnectionFailure(error)) return "CONNECTION";
  const texts = failureChain(error).map(failureText);
  return (["CONNECTION", "SERVER", "START"] as const).find((reason) =>
    texts.some((text) => TEMPORARY[reason].test(text)),
  );
}

export interface OutboxPort {
  /**
   * Resolves to the stored message when the response has it. What is sent twice under one `clientMessageId` must be
   * stored once, since a lost response is answered by sending again.
   */
  readonly send: (message: OutgoingMessage, files: readonly File[]) => Promise<ChatMessage | undefined>;
}

interface Delivery {
  readonly conversationId: string;
  readonly message: ChatMessage | undefined;
}

/** What has been written and not been accepted yet. This machine keeps it until then, in order. */
export class Outbox {
  readonly #key: string;
  readonly #port: OutboxPort;
  readonly #changes = createSignal();
  readonly #receivers = new Set<(delivery: Delivery) => Promise<void>>();
  readonly #busy = new Set<string>();
  readonly #disk: OutgoingText;
  #messages: readonly OutgoingMessage[];
  /** Those that the disk doesn't have yet. They don't show before. */
  #added: readonly OutgoingMessage[] = [];
  #lastAdded: Promise<unknown> = Promise.resolve();
  #failures = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;

  /** The key names the account. */
  constructor(key: string, port: OutboxPort) {
    this.#key = key;
    this.#port = port;
    // Here are those of earlier versions, and what the database didn't take.
    this.#messages = (readDraft(key, storedSchema) ?? []).map(asStored);
    this.#disk = keepOutgoingText(key, this.#asText, (left) => {
      const stored = tryParse(storedSchema, parseJson(left)) ?? [];
      for (const message of stored) void this.#clearSent(message);
      const ids = new Set(stored.map(({ clientMessageId }) => clientMessageId));
      this.#set([...stored, ...this.#messages.filter(({ clientMessageId }) => !ids.has(clientMessageId))]);
    });
    if (this.#messages.length > 0) void this.#store();
  }

  readonly getSnapshot = (): readonly OutgoingMessage[] => this.#messages;

  readonly subscribe: Subscribe = (listener) => this.#changes.subscribe(listener);

  /** The message stays in the outbox until the receivers have it. */
  receive(receiver: (delivery: Delivery) => Promise<void>): () => void {
    this.#receivers.add(receiver);
    return () => void this.#receivers.delete(receiver);
  }

  /** Messages show in their order, each once it outlives a crash. */
  add(message: NewMessage, files: readonly File[] = []): void {
    const clientMessageId = crypto.randomUUID();
    const fileNames = files.map(({ name }) => name);
    const createdAt = new Date().toISOString();
    const draftId = message.draftKey === undefined ? undefined : draftIdOf(message.draftKey);
    const added = { ...message, draftId, clientMessageId, fileNames, createdAt, state: "SENDING" } as const;
    const keptFiles = files.length > 0 && keepFiles(this.#filesKey(clientMessageId), files);
    this.#added = [...this.#added, added];
    const stored = inTime(Promise.all([keptFiles, this.#store()]));
    this.#lastAdded = Promise.all([stored, this.#lastAdded]).then(() => {
      this.#added = this.#added.filter((each) => each !== added);
      this.#set([...this.#messages, added]);
      void this.#send(message.conversationId);
    });
  }

  retry(clientMessageId: string): void {
    const message = this.#change(clientMessageId, { state: "SENDING", problem: undefined });
    if (message) void this.#send(message.conversationId);
  }

  discard(clientMessageId: string): void {
    const message = this.#messages.find((each) => each.clientMessageId === clientMessageId);
    this.#set(this.#messages.filter((each) => each !== message));
    if (!message?.fileNames.length) return;
    for (const key of [this.#filesKey(clientMessageId), clientMessageId]) void keepFiles(key, []);
  }

  /** It names the account and the workspace, with which the files have to go. */
  readonly #filesKey = (clientMessageId: string): string => `${this.#key}:${clientMessageId}`;

  async #filesOf({ clientMessageId, fileNames }: OutgoingMessage): Promise<readonly File[]> {
    if (fileNames.length === 0) return [];
    const files = await readKeptFiles(this.#filesKey(clientMessageId));
    // Earlier versions kept them under the message's id alone.
    return files.length > 0 ? files : readKeptFiles(clientMessageId);
  }

  /** Browsers store late: after a crash, a message that has left its field may stand there again. */
  async #clearSent(message: OutgoingMessage): Promise<void> {
    const { draftKey, draftId, content, fileNames } = message;
    if (draftKey === undefined || draftId === undefined || draftIdOf(draftKey) !== draftId) return;
    // Its files may be left only there.
    if ((await this.#filesOf(message)).length < fileNames.length) return;
    if (draftIdOf(draftKey) !== draftId || !content.startsWith(trimText(readChatDraft(draftKey).text)))
      return;
    void keepFiles(draftKey, []);
    changeChatDraft(draftKey, { ...ownText(""), replyTo: undefined, fileNames: [] });
  }

  /** Sends what waits: after a start, and when the connection is back. */
  resume(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    void this.#disk.restored.then(() => {
      for (const { conversationId } of this.#messages) void this.#send(conversationId);
    });
  }

  async #send(conversationId: string): Promise<void> {
    if (this.#busy.has(conversationId)) return;
    this.#busy.add(conversationId);
    await this.#disk.restored;
    const next = () =>
      this.#messages.find((each) => each.conversationId === conversationId && each.state !== "FAILED");
    for (let message = next(); message; message = next()) {
      if (!(await this.#deliver(message))) break;
    }
    this.#busy.delete(conversationId);
  }

  /** Resolves to whether the next message may go. */
  async #deliver(message: OutgoingMessage): Promise<boolean> {
    const { clientMessageId, conversationId, waitsFor } = message;
    // It is tried so often that its row would flicker.
    if (waitsFor !== "START") this.#change(clientMessageId, { state: "SENDING" });
    try {
      const files = await this.#filesOf(message);
      if (files.length < message.fileNames.length) throw new Error("CHAT_FILES_LOST");
      const stored = await this.#port.send(message, files);
      this.#failures = 0;
      const delivery = { conversationId, message: stored };
      await Promise.allSettled([...this.#receivers].map((receive) => receive(delivery)));
      this.discard(clientMessageId);
      return true;
    } catch (error) {
      const waitsFor = temporaryReason(error);
      const state = waitsFor ? "WAITING" : "FAILED";
      this.#change(clientMessageId, { state, waitsFor, problem: failureText(error) });
      if (waitsFor) this.#retryLater(waitsFor);
      return !waitsFor;
    }
  }

  #retryLater(waitsFor: WaitsFor): void {
    const isStarting = waitsFor === "START";
    const delay = isStarting ? START_RETRY_MS : RETRY_MS[Math.min(this.#failures, RETRY_MS.length - 1)];
    if (!isStarting) this.#failures += 1;
    this.#timer ??= setTimeout(() => this.resume(), delay);
  }

  #change(id: string, change: Partial<OutgoingMessage>): OutgoingMessage | undefined {
    this.#set(this.#messages.map((each) => (each.clientMessageId === id ? { ...each, ...change } : each)));
    return this.#messages.find(({ clientMessageId }) => clientMessageId === id);
  }

  #set(messages: readonly OutgoingMessage[]): void {
    this.#messages = messages;
    void this.#store();
    this.#changes.emit();
  }

  readonly #asText = (): string => {
    const all = [...this.#messages, ...this.#added];
    return all.length > 0 ? JSON.stringify(all.map(asStored)) : "";
  };

  async #store(): Promise<void> {
    const isStored = (await inTime(this.#disk.store())) === true;
    const all = [...this.#messages, ...this.#added];
    if (!isStored && all.length > 0) writeDraft(this.#key, all);
    else if (readDraft(this.#key, storedSchema)) writeDraft(this.#key, undefined);
  }
}

/** Says how it is with a message that nobody else has yet. */
export function outgoingStateKey({ state, waitsFor = "START" }: OutgoingMessage) {
  if (state === "WAITING") return `groupChat.outbox.waiting.${waitsFor}` as const;
  return state === "FAILED" ? "groupChat.outbox.failed" : "groupChat.outbox.sending";
}

/** What a chat's list says of its own messages: the last that could not be sent yet. */
export const useUnsentMessage = (
  { subscribe, getSnapshot }: Pick<Outbox, "subscribe" | "getSnapshot">,
  conversationId: string,
): OutgoingMessage | undefined =>
  useSyncExternalStore(subscribe, () =>
    getSnapshot().findLast(
      (message) =>
        message.conversationId === conversationId &&
        // One that is only being tried again is still unsent.
        (message.state !== "SENDING" || message.problem !== undefined),
    ),
  );
