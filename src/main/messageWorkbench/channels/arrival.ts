import type { ChannelFile, ChannelMessage } from "@corvane/assistant-runtime/channels/contract.ts";
import { receiveFile } from "@corvane/assistant-runtime/channels/receivedFiles.ts";
import type { AssistantChannelProvider } from "@corvane/client-sdk/assistantChannels/channels.ts";
import { sanitizeAttachmentName } from "@corvane/client-sdk/files/attachmentNames.ts";
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { ChannelAnswers } from "./answering.ts";
import type { ChannelJournal, OpenTurn } from "./journal.ts";
import type { ChannelWorkbenchSetup, FindTransport } from "./ports.ts";
import type { ChannelStarts } from "./starting.ts";
import { newTurn, turnName, type ChannelTurn } from "./turn.ts";

/** Stores what comes from the phones, with its files, before its service hears that it has been received. */
export class ChannelArrivals {
  readonly #files: ChannelWorkbenchSetup["files"];
  readonly #journal: ChannelJournal;
  readonly #answers: ChannelAnswers;
  readonly #starts: ChannelStarts;
  readonly #findTransport: FindTransport;

  constructor(
    { files }: Pick<ChannelWorkbenchSetup, "files">,
    journal: ChannelJournal,
    answers: ChannelAnswers,
    starts: ChannelStarts,
    findTransport: FindTransport,
  ) {
    this.#files = files;
    this.#journal = journal;
    this.#answers = answers;
    this.#starts = starts;
    this.#findTransport = findTransport;
  }

  async accept(
    provider: AssistantChannelProvider,
    owner: WorkbenchOwnerScope,
    message: ChannelMessage,
  ): Promise<void> {
    const name = turnName(owner, message.sourceMessageId);
    const known = this.#journal.open.get(name);
    if (known) {
      await known.stored;
      return;
    }
    const turn = newTurn(provider, owner, message);
    const stored = (async () => {
      // The service may deliver it again before its channel resumes.
      const [isDone, left] = await this.#readKnown(name);
      if (isDone) return false;
      if (left) Object.assign(turn, left);
      else await this.#files.write("active", name, turn);
      return true;
    })();
    this.#enqueue(name, turn, stored);
    try {
      await stored;
    } catch (failure) {
      this.#journal.open.delete(name);
      throw failure;
    }
  }

  async keep(
    provider: AssistantChannelProvider,
    owner: WorkbenchOwnerScope,
    message: ChannelMessage,
  ): Promise<void> {
    const name = turnName(owner, message.sourceMessageId);
    if (this.#journal.open.has(name) || (await this.#readKnown(name)).some(Boolean)) return;
    await this.#files.write("active", name, newTurn(provider, owner, message));
  }

  #readKnown(name: string) {
    return Promise.all([this.#journal.isDone(name), this.#journal.readStored(name)]);
  }

  async resume(
    provider: AssistantChannelProvider,
    owner: WorkbenchOwnerScope,
    returnedAt = 0,
  ): Promise<void> {
    const { open } = this.#journal;
    const left: (readonly [string, ChannelTurn])[] = [];
    for (const name of await this.#files.list("active")) {
      if (open.has(name)) {
        this.#answers.hasten(name);
        continue;
      }
      if (await this.#journal.isDone(name)) {
        await this.#files.remove("active", name);
        continue;
      }
      const turn = await this.#journal.readStored(name);
      if (turn?.provider === provider && sameWorkbenchOwner(turn.owner, owner)) left.push([name, turn]);
    }
    this.#starts.takeUp(owner);
    const begun = [...open.values()].map(({ turn }) => turn);
    const joined = new Set([...begun, ...left.map(([, turn]) => turn)].flatMap((turn) => turn.joined));
    for (const [name, turn] of left.toSorted(([, one], [, other]) => one.receivedAt - other.receivedAt)) {
      if (open.has(name)) continue;
      if (!turn.place && turn.receivedAt < returnedAt) turn.isOutdated = true;
      if (joined.has(name)) turn.isMerged = true;
      if (turn.isOutdated || turn.isMerged || turn.hasStopped) this.#answers.close(name, turn);
      else this.#enqueue(name, turn, Promise.resolve(true));
    }
  }

  #enqueue(name: string, turn: ChannelTurn, stored: Promise<boolean>): void {
    const open = this.#journal.add(name, turn, stored, true);
    const ready = stored.then(async (isNew) => isNew && (await this.#fetchFiles(name, open), true));
    ready.catch(() => undefined);
    this.#starts.enqueue(name, open, ready);
  }

  /** At once, since their addresses are only good for minutes. */
  async #fetchFiles(name: string, open: OpenTurn): Promise<void> {
    const { turn } = open;
    if (turn.message.files.length === 0) return;
    const stored = (await this.#files.read("queued", name)) as
      | Pick<OpenTurn, "attachments" | "missingFiles">
      | undefined;
    if (stored) return void Object.assign(open, stored);
    const found = await Promise.all(turn.message.files.map((file) => this.#download(turn, file)));
    const attachments = found.flatMap((file) =>
      file
        ? {
            fileName: file.fileName,
            mediaType: file.mediaType,
            base64: Buffer.from(file.bytes).toString("base64"),
          }
        : [],
    );
    const missingFiles = found.length - attachments.length;
    Object.assign(open, { attachments, missingFiles });
    await this.#files.write("queued", name, { attachments, missingFiles });
  }

  async #download(turn: ChannelTurn, file: string): Promise<ChannelFile | undefined> {
    const received = await receiveFile(() => this.#findTransport(turn), turn.owner, file);
    // The name is the phone's, and may be none on this system.
    return received && { ...received, fileName: sanitizeAttachmentName(received.fileName) };
  }
}
