import { createKeyedQueue } from "../../../shared/async/keyedQueue.ts";
import type { KeptAttachment } from "../ports.ts";
import type { ChannelWorkbenchSetup } from "./ports.ts";
import type { ChannelTurn } from "./turn.ts";

/** Older versions tell what was typed only where something has been added. */
type StoredTurn = Omit<ChannelTurn, "userText"> & Partial<Pick<ChannelTurn, "userText">>;

/** What is known of a message only until the application ends. */
export interface OpenTurn {
  readonly turn: ChannelTurn;
  /** False for a message that was known already. */
  readonly stored: Promise<boolean>;
  attachments: readonly KeptAttachment[];
  missingFiles: number;
  /** Waits for its turn. */
  isQueued: boolean;
}

/** The messages that are still to be answered. They go by `turnName`. */
export class ChannelJournal {
  readonly #files: ChannelWorkbenchSetup["files"];
  /** In the order of their arrival. */
  readonly open = new Map<string, OpenTurn>();
  readonly #finished = new Set<string>();
  readonly #writing = createKeyedQueue();

  constructor({ files }: Pick<ChannelWorkbenchSetup, "files">) {
    this.#files = files;
  }

  add(name: string, turn: ChannelTurn, stored: Promise<boolean>, isQueued: boolean): OpenTurn {
    const open: OpenTurn = { turn, stored, attachments: [], missingFiles: 0, isQueued };
    this.open.set(name, open);
    return open;
  }

  async readStored(name: string): Promise<ChannelTurn | undefined> {
    const turn = (await this.#files.read("active", name)) as StoredTurn | undefined;
    return turn && { userText: turn.text, ...turn };
  }

  async isDone(name: string): Promise<boolean> {
    return (await this.#files.read("bindings", name)) !== undefined;
  }

  /** A message that is done stays so, whoever still notes something about it. */
  save(name: string, turn: ChannelTurn): Promise<void> {
    return this.#writing(name, async () => {
      if (!this.#finished.has(name)) await this.#files.write("active", name, turn);
    });
  }

  async finish(name: string): Promise<void> {
    this.#finished.add(name);
    await this.#writing(name, async () => {
      // First of all, so that the message can't be answered again.
      await this.#files.write("bindings", name, { at: Date.now() });
      await this.#files.remove("active", name);
      await this.#files.remove("queued", name);
    });
    this.open.delete(name);
  }
}
