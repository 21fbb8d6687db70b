import { randomBytes, randomUUID } from "node:crypto";
import { EventEmitter } from "node:events";
import { mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";

export type Messenger = "wecom" | "weixin" | "feishu";

/** Who can write. The first one is whoever scans a code. */
export const people = [
  { id: "lin", name: "林晓 · Lin" },
  { id: "stranger", name: "陌生人 · Stranger" },
] as const;

export interface Bot {
  readonly id: string;
  readonly messenger: Messenger;
  readonly secret: string;
  readonly ownerId: string;
}

export interface StoredFile {
  readonly id: string;
  readonly name: string;
  readonly base64: string;
}

export interface ChatMessage {
  /** Counts from 1 over all chats. */
  readonly number: number;
  readonly botId: string;
  readonly personId: string;
  readonly isFromBot: boolean;
  readonly sentAt: number;
  text: string;
  readonly fileId?: string;
  /** The number of the message that it quotes. */
  readonly quotes?: number;
  /** The bot's own name for it: sent again, it changes the message instead of adding one. */
  readonly key?: string;
  /** The bot has it. */
  isDelivered?: boolean;
}

interface MessengerState {
  readonly bots: Bot[];
  readonly messages: ChatMessage[];
  readonly files: Record<string, StoredFile>;
}

/** A code that waits to be scanned. */
export interface PendingScan {
  readonly code: string;
  readonly messenger: Messenger;
  state: "waiting" | "verifying" | "confirmed";
  /** The phone shows these digits, which the desktop has to send. */
  digits?: string;
  personId?: string;
  bot?: Bot;
}

const read = (file: string | undefined): MessengerState | undefined => {
  try {
    return file === undefined ? undefined : (JSON.parse(readFileSync(file, "utf8")) as MessengerState);
  } catch {
    return undefined;
  }
};

/** Everything that the three messengers know. It is small enough to be written as a whole. */
export class MessengerStore {
  readonly state: MessengerState;
  readonly scans = new Map<string, PendingScan>();
  /** "changed" after every change. */
  readonly events = new EventEmitter().setMaxListeners(0);
  readonly #file: string | undefined;

  constructor(folder?: string) {
    if (folder !== undefined) {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      this.#file = path.join(folder, "messengers.json");
    }
    this.state = read(this.#file) ?? { bots: [], messages: [], files: {} };
  }

  #changed(): void {
    if (this.#file !== undefined) {
      writeFileSync(`${this.#file}.tmp`, JSON.stringify(this.state), { mode: 0o600 });
      renameSync(`${this.#file}.tmp`, this.#file);
    }
    this.events.emit("changed");
  }

  /** Settles after the next change, or when the time is over or the caller is gone. */
  async nextChange(milliseconds: number, signal?: AbortSignal): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    const done = () => resolve();
    const timer = setTimeout(done, milliseconds).unref();
    this.events.once("changed", done);
    signal?.addEventListener("abort", done, { once: true });
    await promise;
    clearTimeout(timer);
    this.events.off("changed", done);
    signal?.removeEventListener("abort", done);
  }

  // Scanning

  openScan(messenger: Messenger): PendingScan {
    const scan: PendingScan = { code: randomBytes(12).toString("hex"), messenger, state: "waiting" };
    this.scans.set(scan.code, scan);
    this.events.emit("changed");
    return scan;
  }

  confirm(scan: PendingScan, personId: string): void {
    const id = scan.messenger === "feishu" ? `cli_${randomBytes(8).toString("hex")}` : randomUUID();
    scan.bot = { id, messenger: scan.messenger, secret: randomBytes(24).toString("hex"), ownerId: personId };
    scan.state = "confirmed";
    this.state.bots.push(scan.bot);
    this.#changed();
  }

  askForDigits(scan: PendingScan, personId: string, digits: string): void {
    Object.assign(scan, { state: "verifying", personId, digits });
    this.events.emit("changed");
  }

  findBot(messenger: Messenger, id: unknown, secret?: unknown): Bot | undefined {
    return this.state.bots.find(
      (bot) =>
        bot.messenger === messenger && bot.id === id && (secret === undefined || bot.secret === secret),
    );
  }

  /** Its credential is worth nothing any more. */
  removeBot(id: string): void {
    const keep = <Item>(list: Item[], isKept: (item: Item) => boolean) =>
      list.splice(0, list.length, ...list.filter(isKept));
    keep(this.state.bots, (bot) => bot.id !== id);
    keep(this.state.messages, ({ botId }) => botId !== id);
    this.#changed();
  }

  // Messages

  addFile(name: string, bytes: Uint8Array): StoredFile {
    const file = { id: randomUUID(), name, base64: Buffer.from(bytes).toString("base64") };
    this.state.files[file.id] = file;
    return file;
  }

  add(message: Omit<ChatMessage, "number" | "sentAt">): ChatMessage {
    const { messages } = this.state;
    const known =
      message.key === undefined
        ? undefined
        : messages.find(({ botId, key }) => botId === message.botId && key === message.key);
    const stored = known ?? { ...message, number: (messages.at(-1)?.number ?? 0) + 1, sentAt: Date.now() };
    if (known) known.text = message.text;
    else messages.push(stored);
    this.#changed();
    return stored;
  }

  quotedBy({ quotes }: ChatMessage): ChatMessage | undefined {
    return quotes === undefined ? undefined : this.state.messages.find(({ number }) => number === quotes);
  }

  /** What people have written to the bot and it has not got yet. */
  undelivered(botId: string): readonly ChatMessage[] {
    return this.state.messages.filter(
      (message) => message.botId === botId && !message.isFromBot && !message.isDelivered,
    );
  }

  delivered(message: ChatMessage): void {
    message.isDelivered = true;
    this.#changed();
  }
}
