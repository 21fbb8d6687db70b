/*
 * Keeps one text for each owner and orchestration in encrypted files. `keep` only notes the latest
 * text in memory and starts a timer; `flush` writes what waits, in turn with other flushes. Reads
 * take the waiting text into account: `load` looks there first, and `list` flushes before it reads
 * the folder. `forget` drops the owner's waiting text and leaves deleting the returned folder to
 * the caller.
 */
import { createHash } from "node:crypto";
import { readdir, readFile, rm } from "node:fs/promises";
import path from "node:path";
import { workbenchOwnerKey, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { UnsentEditsStore } from "../../main/orchestrations/unsentEdits.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { isMissing } from "../files/readText.ts";
import { ApplicationDesensitizationSecureStorage } from "../files/sealedStorage.ts";

const SUFFIX = ".sealed";
/** Most edits have been sent by then, and never reach the disk. */
const WRITE_DELAY_MS = 500;

const ifPresent = async <Value>(read: Promise<Value>): Promise<Value | undefined> =>
  read.catch((failure: unknown) => {
    if (isMissing(failure)) return undefined;
    throw failure;
  });

/** One file for each orchestration, sealed: edits can hold passwords. */
export class SealedUnsentEdits implements UnsentEditsStore {
  readonly #root: string;
  readonly #storage: ApplicationDesensitizationSecureStorage;
  readonly #report: (failure: unknown) => void;
  readonly #inTurn = createSerialQueue();
  /** What is still to be written, by its file. */
  readonly #waiting = new Map<string, string>();
  #timer: ReturnType<typeof setTimeout> | undefined;

  private constructor(
    root: string,
    storage: ApplicationDesensitizationSecureStorage,
    report: (failure: unknown) => void,
  ) {
    this.#root = root;
    this.#storage = storage;
    this.#report = report;
  }

  static async open(root: string, report: (failure: unknown) => void): Promise<SealedUnsentEdits> {
    const storage = await ApplicationDesensitizationSecureStorage.open(path.join(root, "keys"));
    return new SealedUnsentEdits(root, storage, report);
  }

  async list(owner: WorkbenchOwnerScope): Promise<readonly string[]> {
    await this.flush();
    const names = await ifPresent(readdir(this.#folderOf(owner)));
    return (names ?? []).flatMap((name) => (name.endsWith(SUFFIX) ? [path.basename(name, SUFFIX)] : []));
  }

  async load(owner: WorkbenchOwnerScope, orchestrationId: string): Promise<string | undefined> {
    const file = this.#fileOf(owner, orchestrationId);
    const waiting = this.#waiting.get(file);
    // A waiting empty text means that the edits are to go, so it counts as none and must not fall
    // through to the older file on disk.
    if (waiting !== undefined) return waiting || undefined;
    const sealed = await ifPresent(readFile(file));
    try {
      // A Buffer is truthy even when empty, so only a missing file skips the decryption.
      return sealed && this.#storage.decrypt(sealed);
    } catch (failure) {
      // Sealed with another key, or damaged: nobody can read it any more.
      this.#report(failure);
      return undefined;
    }
  }

  keep(owner: WorkbenchOwnerScope, orchestrationId: string, edits: string): void {
    this.#waiting.set(this.#fileOf(owner, orchestrationId), edits);
    // A running timer is kept, not restarted: edits at 0, 200 and 400 ms lead to one write at 500
    // ms, with the last text.
    this.#timer ??= setTimeout(() => void this.flush(), WRITE_DELAY_MS);
  }

  flush(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    return this.#inTurn(async () => {
      for (const [file, edits] of this.#waiting) {
        try {
          if (edits === "") await rm(file, { force: true });
          else await writeFileAtomically(file, this.#storage.encrypt(edits));
          // Text that arrived during the write stays: if "ab" was kept while "a" was being
          // written, the entry no longer matches and waits for the timer that `keep` has started.
          if (this.#waiting.get(file) === edits) this.#waiting.delete(file);
        } catch (failure) {
          // They wait for the next attempt.
          this.#report(failure);
        }
      }
    });
  }

  /** Returns the folder that is the owner's alone. */
  async forget(owner: WorkbenchOwnerScope): Promise<string> {
    const folder = this.#folderOf(owner);
    for (const file of this.#waiting.keys()) if (path.dirname(file) === folder) this.#waiting.delete(file);
    // An empty turn lets a write that is already under way end first. Otherwise it could put a
    // file back after the caller has deleted the folder.
    await this.#inTurn(() => undefined);
    return folder;
  }

  #folderOf(owner: WorkbenchOwnerScope): string {
    // The digest gives a name of fixed length and plain characters, whatever the owner's key
    // contains.
    return path.join(this.#root, createHash("sha256").update(workbenchOwnerKey(owner)).digest("hex"));
  }

  #fileOf(owner: WorkbenchOwnerScope, orchestrationId: string): string {
    return path.join(this.#folderOf(owner), orchestrationId + SUFFIX);
  }
}
