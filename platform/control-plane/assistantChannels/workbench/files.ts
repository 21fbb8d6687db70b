/*
 * Fetches the files that came with a phone's messages, keeps them in the file store, and turns the
 * outcome into file ids and notes for the agent. The first call to receive starts the downloads;
 * later calls for the same message share that work or read the outcome stored in the journal. When
 * a turn is due, of waits for its messages and merges what they yielded. Ids turn back into
 * attachments when the conversation is written.
 */
import { receiveFile } from "@corvane/assistant-runtime/channels/receivedFiles.ts";
import type { WorkbenchMessageAttachment } from "@corvane/client-sdk/workbench/history.ts";
import { createTranslator } from "@corvane/localization";
import { findFile, receiveFile as keepFile } from "../../files/fileStore.ts";
import type { ControlPlane } from "../../module.ts";
import type { MessageJournal, ReceivedFiles, StoredMessage } from "./journal.ts";
import type { CloudWorkbenchSetup } from "./ports.ts";

/** As the conversation's readers open them. */
export const attachmentsOf = (
  plane: ControlPlane,
  fileIds: readonly string[],
): WorkbenchMessageAttachment[] =>
  fileIds.flatMap((id) => {
    // An id without a file is left out, so the result may be shorter than fileIds.
    const file = findFile(plane, id);
    return file ? [{ id, name: file.fileName, mediaType: file.mediaType, size: file.length }] : [];
  });

export interface MessageInputs {
  readonly fileIds: readonly string[];
  /** What has become of those that aren't there. */
  readonly notes: readonly string[];
}

/** Takes in what is sent with messages. */
export class MessageFiles {
  readonly #setup: CloudWorkbenchSetup;
  readonly #journal: MessageJournal;
  /** By message. */
  readonly #receiving = new Map<number, Promise<ReceivedFiles>>();

  constructor(setup: CloudWorkbenchSetup, journal: MessageJournal) {
    this.#setup = setup;
    this.#journal = journal;
  }

  /** Call it at once, since their addresses are only good for minutes and the message may wait for its turn. */
  receive(stored: StoredMessage): Promise<ReceivedFiles> {
    const { id, message } = stored;
    // Looked up before the journal, which knows nothing of a download until it has ended.
    const known = this.#receiving.get(id);
    if (known) return known;
    const kept = this.#journal.receivedFiles(stored);
    if (kept) return Promise.resolve(kept);
    const receiving = (async () => {
      const found = await Promise.all(message.files.map((file) => this.#receiveFile(stored, file)));
      const received: ReceivedFiles = {
        fileIds: found.flatMap((each) => each?.id ?? []),
        forbidden: found.flatMap((each) => each?.forbidden ?? []),
        missing: found.filter((each) => !each).length,
      };
      // Once the channel has stopped, the outcome isn't stored, so a later call starts afresh
      // instead of reading losses that the stop has caused.
      if (this.#setup.findTransport(stored)) this.#journal.keepReceivedFiles(stored, received);
      return received;
    })()
      // Another host runs the channel by now.
      .catch(() => ({ fileIds: [], forbidden: [], missing: message.files.length }))
      .finally(() => this.#receiving.delete(id));
    // The cleanup above can't run before this line, since promise callbacks wait until the present
    // call has returned. So no finished entry stays behind.
    this.#receiving.set(id, receiving);
    return receiving;
  }

  #findTransport(stored: StoredMessage) {
    const transport = this.#setup.findTransport(stored);
    if (!transport) throw new Error("ASSISTANT_CHANNEL_STOPPED");
    return transport;
  }

  async #receiveFile(
    stored: StoredMessage,
    reference: string,
  ): Promise<{ readonly id?: string; readonly forbidden?: string } | undefined> {
    const file = await receiveFile(() => this.#findTransport(stored), stored, reference);
    if (!file) return undefined;
    // Asked again just for its throw: the channel may have stopped during the download, and then
    // the file must not reach the store. The throw makes receive count all of the message's files
    // as missing.
    this.#findTransport(stored);
    const { fileName, mediaType, bytes: content } = file;
    const keeper = { type: "ACTOR", id: stored.actorId };
    try {
      return { id: (await keepFile(this.#setup.plane, stored, keeper, { fileName, mediaType, content })).id };
    } catch (failure) {
      // Of three files, one kept, one refused with a GOVERNANCE_ message and one failing
      // otherwise, receive reports one id, one forbidden name and missing: 1.
      return (failure as Error).message.startsWith("GOVERNANCE_") ? { forbidden: fileName } : undefined;
    }
  }

  async of(members: readonly [StoredMessage, ...StoredMessage[]]): Promise<MessageInputs> {
    const received = await Promise.all(members.map((member) => this.receive(member)));
    const forbidden = received.flatMap((each) => each.forbidden);
    // Two members that miss 1 and 2 files give a single note with the count 3.
    const missing = received.reduce((sum, each) => sum + each.missing, 0);
    const t = createTranslator(this.#setup.localeOf(members[0]));
    return {
      fileIds: received.flatMap((each) => each.fileIds),
      notes: [
        ...(missing > 0 ? [t("assistantChannels.reply.fileMissing", { count: missing })] : []),
        ...(forbidden.length > 0
          ? [t("assistantChannels.reply.fileForbidden", { names: forbidden.join(", ") })]
          : []),
      ],
    };
  }
}
