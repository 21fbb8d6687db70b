import type { DesensitizationFile } from "@corvane/client-sdk/desensitization/types.ts";
import { MAX_WORKBENCH_ATTACHMENT_TOTAL_BYTES } from "@corvane/client-sdk/files/attachmentFiles.ts";

const ORIGINAL_TTL_MS = 3_600_000;

/** A file as the user chose it, before redaction. */
export interface UnredactedFile {
  readonly lineageId: string;
  readonly fileName: string;
  readonly mediaType: string;
  readonly bytes: Uint8Array;
}

export interface HeldUnredactedFile {
  readonly file: UnredactedFile;
  /** What redaction last returned for it. It recognises that very object, and asks nothing twice. */
  readonly output: DesensitizationFile;
  readonly relativePath: string | undefined;
  /** The desensitization scope in which it was chosen. */
  readonly scope: string;
  readonly expiresAt: number;
}

/**
 * Keeps unredacted files in memory, so that a submission can prepare them under the policy then in force.
 * A bounded cache, not a quota: an evicted file has to be chosen again if redaction needs it.
 */
export class HeldOriginals {
  /** By attachment id, least recently used first. */
  readonly #held = new Map<string, HeldUnredactedFile>();
  readonly #maxBytes: number;
  #timer: NodeJS.Timeout | undefined;

  constructor(maxBytes = MAX_WORKBENCH_ATTACHMENT_TOTAL_BYTES) {
    this.#maxBytes = maxBytes;
  }

  hold(id: string, original: Omit<HeldUnredactedFile, "expiresAt">): void {
    const now = Date.now();
    let total = original.file.bytes.byteLength;
    for (const [heldId, { file, scope, expiresAt }] of this.#held) {
      if (heldId === id || scope !== original.scope || expiresAt <= now) this.#held.delete(heldId);
      else total += file.bytes.byteLength;
    }
    for (const [heldId, { file }] of this.#held) {
      if (total <= this.#maxBytes) break;
      this.#held.delete(heldId);
      total -= file.bytes.byteLength;
    }
    this.#held.set(id, { ...original, expiresAt: now + ORIGINAL_TTL_MS });
    this.#scheduleExpiry();
  }

  get(id: string): HeldUnredactedFile | undefined {
    const held = this.#held.get(id);
    return held && held.expiresAt > Date.now() ? held : undefined;
  }

  drop(id: string): void {
    this.#held.delete(id);
  }

  /** Makes the file the last to be evicted; its expiry stays. */
  touch(id: string): void {
    const held = this.#held.get(id);
    if (held && this.#held.delete(id)) this.#held.set(id, held);
  }

  #scheduleExpiry(): void {
    clearTimeout(this.#timer);
    const now = Date.now();
    let earliest = Infinity;
    for (const [id, { expiresAt }] of this.#held) {
      if (expiresAt <= now) this.#held.delete(id);
      else earliest = Math.min(earliest, expiresAt);
    }
    if (this.#held.size > 0) this.#timer = setTimeout(() => this.#scheduleExpiry(), earliest - now).unref();
  }
}
