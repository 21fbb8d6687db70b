/*
 * Keeps a few sets of redacted files in memory for a limited time. artifactBatchKey derives the
 * key from the context and the input files; get looks it up and set stores a result under it.
 * Entries leave by expiry, by eviction or through clear, and #bytes must change together with
 * #entries because eviction relies on it.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import type { DesensitizationFile } from "@corvane/client-sdk/desensitization/types.ts";
import { digestParts } from "@corvane/node/digest.ts";

const MAX_ENTRIES = 8;

interface Entry {
  readonly files: readonly DesensitizationFile[];
  readonly expiresAt: number;
  readonly bytes: number;
}

/** Identifies files in this order together with everything that decides their redaction. */
export async function artifactBatchKey(
  context: unknown,
  inputs: readonly Pick<DesensitizationFile, "bytes" | "fileName" | "mediaType">[],
): Promise<string> {
  const files: string[][] = [];
  for (const { fileName, mediaType, bytes } of inputs) {
    // There may be thousands.
    if (files.length > 0) await nextTurn();
    files.push([fileName, mediaType, await digestParts(bytes)]);
  }
  // JSON keeps the boundaries between parts, so names and types such as "ab", "c" and "a", "bc"
  // can't produce the same text.
  return digestParts(JSON.stringify([context, files]));
}

/** Redacted copies that were just made, for the next step that sends the same files. Only in memory. */
export class DesensitizationArtifactCache {
  readonly #maxBytes: number;
  readonly #ttlMs: number;
  /** The least recently used first. */
  readonly #entries = new Map<string, Entry>();
  #bytes = 0;
  #expiry: NodeJS.Timeout | undefined;

  constructor(maxBytes = 64 * 1024 * 1024, ttlMs = 5 * 60_000) {
    this.#maxBytes = maxBytes;
    this.#ttlMs = ttlMs;
  }

  get(key: string): DesensitizationFile[] | undefined {
    this.#dropExpired();
    const entry = this.#entries.get(key);
    if (!entry) return undefined;
    // A Map iterates in insertion order, so reinserting marks the entry as most recently used. Its
    // expiry stays the same.
    this.#entries.delete(key);
    this.#entries.set(key, entry);
    // A clone, so that callers can't alter the cached files.
    return structuredClone([...entry.files]);
  }

  set(key: string, files: readonly DesensitizationFile[]): void {
    this.#dropExpired();
    const bytes = files.reduce((sum, file) => sum + file.bytes.length, 0);
    // A batch that could never fit is turned away before it evicts others.
    if (bytes > this.#maxBytes) return;
    // Removed first, so that replacing a key doesn't count its bytes twice.
    this.#remove(key);
    for (const oldest of this.#entries.keys()) {
      // With a limit of 64 and entries of 30 and 30, adding 10 removes the oldest, as 70 is too
      // much and 40 fits. Eight small entries also lose one.
      if (this.#bytes + bytes <= this.#maxBytes && this.#entries.size < MAX_ENTRIES) break;
      this.#remove(oldest);
    }
    // Lasting copies: a clone of a view would hold the memory that it is a part of.
    const own = files.map((file) => ({
      ...structuredClone({ ...file, bytes: undefined }),
      bytes: new Uint8Array(file.bytes),
    }));
    this.#entries.set(key, { files: own, expiresAt: Date.now() + this.#ttlMs, bytes });
    this.#bytes += bytes;
    this.#schedule();
  }

  clear(): void {
    clearTimeout(this.#expiry);
    this.#entries.clear();
    this.#bytes = 0;
  }

  #remove(key: string): void {
    this.#bytes -= this.#entries.get(key)?.bytes ?? 0;
    this.#entries.delete(key);
  }

  #dropExpired(): void {
    const now = Date.now();
    for (const [key, { expiresAt }] of this.#entries) if (expiresAt <= now) this.#remove(key);
  }

  #schedule(): void {
    clearTimeout(this.#expiry);
    // Without entries the minimum below would be Infinity.
    if (this.#entries.size === 0) return;
    const next = Math.min(...this.#entries.values().map(({ expiresAt }) => expiresAt));
    const expire = () => {
      this.#dropExpired();
      this.#schedule();
    };
    // unref keeps this timer from holding the process open.
    this.#expiry = setTimeout(expire, Math.max(1, next - Date.now())).unref();
  }
}
