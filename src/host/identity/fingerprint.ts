/*
 * Loads a random identifier from its file, or draws and stores one at the first call, so that
 * later loads give the same value.
 */
import { randomUUID } from "node:crypto";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { readTextIfPresent } from "../files/readText.ts";

const FINGERPRINT = /^desktop-[0-9a-f-]{36}$/;

/** Names this desktop to the control plane. It outlasts logins and sign-outs. */
export class DesktopFingerprintStore {
  readonly #file: string;
  /**
   * Without the queue, two first loads could each draw a name, and one caller would hold a name
   * that the other had overwritten.
   */
  readonly #serialized = createSerialQueue();

  constructor(file: string) {
    this.#file = file;
  }

  load(): Promise<string> {
    return this.#serialized(async () => {
      const stored = (await readTextIfPresent(this.#file))?.trim();
      // Text of another shape is treated like a missing file and replaced.
      if (stored !== undefined && FINGERPRINT.test(stored)) return stored;
      const drawn = `desktop-${randomUUID()}`;
      // Stored before it is returned: if the write fails, the load rejects and no unsaved name
      // gets out.
      await writeFileAtomically(this.#file, drawn);
      return drawn;
    });
  }
}
