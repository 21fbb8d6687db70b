import { stat } from "node:fs/promises";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { OutdatedAttachment, WorkbenchAttachmentPort } from "../../../../main/workbench/filePorts.ts";
import { isInside } from "../../../files/containment.ts";
import { sha256 } from "../../../files/digests.ts";

type Attachments = Parameters<WorkbenchAttachmentPort["outdated"]>[1];

/** The user waits for the answer. */
const MAX_WAIT_MS = 1000;
const MAX_LOOKED_AT = 50;
const MAX_COMPARED_BYTES = 16 * 1024 * 1024;

/** Which copies lack what the user has saved in their own file since. Each reader is told once of each version. */
export class OutdatedCopies {
  readonly #originOf: (copy: string) => Promise<string | undefined>;
  /** When the own file was saved that was told, by the reader and the copy. */
  readonly #told = new Map<string, number>();
  /** A drive that doesn't answer holds up one look. */
  #isHeldUp = false;

  constructor(originOf: (copy: string) => Promise<string | undefined>) {
    this.#originOf = originOf;
  }

  async find(
    root: string,
    attachments: Attachments,
    reader: string,
    copiedAt: (copy: string) => number | undefined,
  ): Promise<readonly OutdatedAttachment[]> {
    if (this.#isHeldUp) return [];
    const looking = Promise.all(
      attachments
        .slice(-MAX_LOOKED_AT)
        .map((each) => this.#look(root, each, reader, copiedAt).catch(() => [])),
    );
    const found = await Promise.race([looking, delay(MAX_WAIT_MS, undefined, { ref: false })]);
    if (found) return found.flat();
    this.#isHeldUp = true;
    void looking.then(() => (this.#isHeldUp = false));
    return [];
  }

  async #look(
    root: string,
    { name, path: place, isNew }: Attachments[number],
    reader: string,
    copiedAt: (copy: string) => number | undefined,
  ): Promise<readonly OutdatedAttachment[]> {
    const copy = path.resolve(root, place);
    const key = `${reader} ${copy}`;
    const own = await this.#originOf(copy);
    if (own === undefined || own === copy) return [];
    const isInFolder = isInside(root, own);
    // What an agent has been given of its own folder, it watches itself.
    if (isInFolder && !isNew) return [];
    const [now, sent] = await Promise.all([stat(own), stat(copy)]);
    if (now.mtimeMs <= (copiedAt(copy) ?? sent.ctimeMs) || this.#told.get(key) === now.mtimeMs) return [];
    // Another computer's clock may be ahead.
    const isComparable = now.size === sent.size && now.size <= MAX_COMPARED_BYTES;
    if (isComparable && (await sha256(own)) === (await sha256(copy))) return [];
    this.#told.set(key, now.mtimeMs);
    return [{ name, isInFolder }];
  }
}
