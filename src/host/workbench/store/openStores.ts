import { makeDirectory } from "../../files/durable.ts";
import {
  fileIdentity,
  isCurrentIndex,
  placesOf,
  readTogether,
  transaction,
  type FailureReport,
  type SessionFolder,
} from "./folder.ts";
import { openDatabase } from "./index/database.ts";
import { INDEX_REPLACED, isDiskFull, isIndexLost, isRecoverableIndexOpenFailure } from "./indexFailures.ts";
import { importLegacySnapshots } from "./legacy/imports.ts";
import { cleanupLegacyTemporarySnapshots } from "./legacy/snapshots.ts";
import {
  assertSoundIndex,
  rebuildUnavailableIndex,
  recoverIndexFromLogs,
  removeAbandonedRebuilds,
} from "./writing/recovery.ts";
import { clearLeftovers } from "./writing/settle.ts";

const RECOVERY_FAILED = "WORKBENCH_SESSION_INDEX_RECOVERY_FAILED";

/** A host store, as described to its threads. */
export interface StoreHandle {
  readonly id: number;
  readonly root: string;
  /** When the host made the store. */
  readonly startedAt: number;
}

/** The folders that a thread has open. */
class OpenFolders {
  readonly #folders = new Map<number, SessionFolder>();

  find({ id }: StoreHandle): SessionFolder | undefined {
    return this.#folders.get(id);
  }

  use<Result>(
    { id }: StoreHandle,
    open: () => SessionFolder,
    work: (folder: SessionFolder) => Result,
  ): Result {
    const folder = this.#folders.get(id) ?? open();
    this.#folders.set(id, folder);
    try {
      return work(folder);
    } finally {
      if (!folder.isShared) this.close(id);
    }
  }

  close(id: number): void {
    this.#folders.get(id)?.database.close();
    this.#folders.delete(id);
  }
}

/** For the thread that writes: it alone brings a folder in order, before anything else is done with it. */
export class WritingStores {
  readonly #folders = new OpenFolders();
  readonly #rebuilt = new Set<number>();
  readonly #report: FailureReport;

  constructor(report: FailureReport) {
    this.#report = report;
  }

  use<Result>(handle: StoreHandle, work: (folder: SessionFolder) => Result): Result {
    const tryIt = () => this.#folders.use(handle, () => this.#initialize(handle, false), work);
    try {
      return tryIt();
    } catch (failure) {
      if (!isIndexLost(failure)) throw failure;
      this.repair(handle);
      return tryIt();
    }
  }

  /** Makes a new index if this one is damaged, however little of it. */
  repair(handle: StoreHandle): void {
    this.close(handle);
    this.#folders.use(
      handle,
      () => this.#initialize(handle, true),
      () => undefined,
    );
  }

  close({ id }: StoreHandle): void {
    this.#folders.close(id);
  }

  #initialize(handle: StoreHandle, isDoubtful: boolean): SessionFolder {
    makeDirectory(placesOf(handle.root).logs);
    try {
      return this.#start(handle, isDoubtful);
    } catch (failure) {
      if (!isRecoverableIndexOpenFailure(failure)) throw failure;
      this.#rebuild(handle, failure);
      return this.#start(handle, false);
    }
  }

  #start({ root, startedAt }: StoreHandle, isDoubtful: boolean): SessionFolder {
    cleanupLegacyTemporarySnapshots(root, startedAt);
    removeAbandonedRebuilds(root);
    const folder = openDatabase(root, this.#report);
    // There is no room to bring anything in order.
    if (!folder.isShared) return folder;
    try {
      // The reason may also be a file that must not grow.
      if (isDoubtful) folder.database.exec("PRAGMA wal_checkpoint(TRUNCATE)");
      if (isDoubtful) assertSoundIndex(folder.database);
      transaction(folder, () => clearLeftovers(folder));
      recoverIndexFromLogs(folder);
      importLegacySnapshots(folder);
      return folder;
    } catch (failure) {
      folder.database.close();
      throw failure;
    }
  }

  /** Once in a store's life: an index that breaks again has another reason. */
  #rebuild({ id, root }: StoreHandle, failure: unknown): void {
    if (this.#rebuilt.has(id)) throw new Error(RECOVERY_FAILED, { cause: failure });
    this.#rebuilt.add(id);
    try {
      rebuildUnavailableIndex(root, this.#report);
    } catch (cause) {
      // Once there is room again, it may well succeed.
      if (isDiskFull(cause)) this.#rebuilt.delete(id);
      this.#report(RECOVERY_FAILED, cause);
      throw new Error(RECOVERY_FAILED, { cause });
    }
  }
}

/** For the thread that reads what is there, beside a writing one. */
export class ReadingStores {
  readonly #folders = new OpenFolders();
  readonly #report: FailureReport;

  constructor(report: FailureReport) {
    this.#report = report;
  }

  use<Result>(handle: StoreHandle, work: (folder: SessionFolder) => Result): Result {
    const known = this.#folders.find(handle);
    if (known && !isCurrentIndex(known)) this.close(handle);
    return this.#folders.use(
      handle,
      () => this.#open(handle),
      (folder) => readTogether(folder, () => work(folder)),
    );
  }

  close({ id }: StoreHandle): void {
    this.#folders.close(id);
  }

  #open({ root }: StoreHandle): SessionFolder {
    if (fileIdentity(placesOf(root).indexFile) === undefined) throw new Error(INDEX_REPLACED);
    return openDatabase(root, this.#report);
  }
}
