import { stat } from "node:fs/promises";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { GivenCopy, OutdatedAttachment } from "../../../../main/workbench/filePorts.ts";
import { isInside } from "../../../files/containment.ts";
import { sha256 } from "../../../files/digests.ts";

type Attachments = readonly GivenCopy[];

/** The user waits for the answer. */
const MAX_WAIT_MS = 1000;
/** An attached folder may hold hundreds. */
const MAX_LOOKED_AT = 500;
const MAX_COMPARED_BYTES = 16 * 1024 * 1024;

/** Which copies lack what the user has saved in their own file since. Each reader is told once of each version. */
export class OutdatedCopies {
  readonly #originOf: (copy: string) => Promise<string | undefined>;
  /** When the own file was saved that was told, by the reader and the copy. */
  readonly #told = new Map<string, number>();
  /** When the copies of what agents have sent were saved, while they were still the same. */
  readonly #unchanged = new Map<string, number>();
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
    const looking = this.#look(root, attachments.slice(-MAX_LOOKED_AT), copiedAt);
    const found = await Promise.race([looking, delay(MAX_WAIT_MS, undefined, { ref: false })]);
    if (!found) {
      this.#isHeldUp = true;
      void looking.then(() => (this.#isHeldUp = false));
      return [];
    }
    return found.flatMap(({ copy, savedAt, ...attachment }) => {
      const key = `${reader} ${copy}`;
      if (this.#told.get(key) === savedAt) return [];
      this.#told.set(key, savedAt);
      return [attachment];
    });
  }

  async #look(root: string, attachments: Attachments, copiedAt: (copy: string) => number | undefined) {
    // Whoever attaches the new version has the earlier copies replaced.
    const latest = new Map<string, Attachments[number] & { readonly copy: string }>();
    const sent = attachments.filter(({ sentSha256 }) => sentSha256 !== undefined);
    for (const each of attachments) {
      if (each.sentSha256 !== undefined) continue;
      const copy = path.resolve(root, each.path);
      const own = await this.#originOf(copy);
      if (own !== undefined && own !== copy) latest.set(own, { ...each, copy });
    }
    const looks = Array.from(latest, async ([own, { copy, name, isNew }]) => {
      const isInFolder = isInside(root, own);
      // What an agent has been given of its own folder, it watches itself.
      if (isInFolder && !isNew) return [];
      const [now, given] = await Promise.all([stat(own), stat(copy)]);
      if (now.mtimeMs <= (copiedAt(copy) ?? given.ctimeMs)) return [];
      // Another computer's clock may be ahead.
      const isComparable = now.size === given.size && now.size <= MAX_COMPARED_BYTES;
      if (isComparable && (await sha256(own)) === (await sha256(copy))) return [];
      return [{ copy, savedAt: now.mtimeMs, name, isInFolder }];
    });
    looks.push(...sent.map((each) => this.#lookAtSent(root, each)));
    return (await Promise.all(looks.map((look) => look.catch(() => [])))).flat();
  }

  /** There is no other file of the user's: what they have opened and saved is the copy itself. */
  async #lookAtSent(root: string, { name, path: place, sentSha256 }: GivenCopy) {
    const copy = path.resolve(root, place);
    const { mtimeMs: savedAt } = await stat(copy);
    if (this.#unchanged.get(copy) === savedAt) return [];
    if ((await sha256(copy)) !== sentSha256) return [{ copy, savedAt, name, isInFolder: false }];
    this.#unchanged.set(copy, savedAt);
    return [];
  }
}
