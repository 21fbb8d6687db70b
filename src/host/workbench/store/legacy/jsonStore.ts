/*
 * Stores each session as a JSON file that is first written under a temporary name and then renamed
 * into place. Where the rename is refused, the record stays beside its target as a pending
 * snapshot, and reads pick the latest among the file and its pending copies. Those copies are held
 * in a map that is filled from the folder on first use and updated by each save and delete.
 * Claiming hands records without an owner to a second store of the same class in the owner's
 * directory.
 */
import { randomUUID } from "node:crypto";
import { constants, copyFile, mkdir, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import {
  sameWorkbenchOwner,
  workbenchOwnerKey,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { isTransientWindowsRenameError } from "@corvane/node/sharingFailures.ts";
import { workbenchOwnerDirectory } from "../../../../main/identity/ownerAccess.ts";
import {
  isLegacyStoredWorkbenchSession,
  parseStoredWorkbenchSession,
} from "../../../../main/workbench/sessions/workbenchSession.ts";
import type { WorkbenchSessionStore } from "../../../../main/workbench/sessionStore.ts";
import { lazy } from "../../../../shared/async/lazy.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { recordDesktopError } from "../../../diagnostics/log.ts";
import { sha256Bytes } from "../../../files/digests.ts";
import { hasCode, temporaryName } from "../../../files/durable.ts";
import { isMissing, readTextIfPresent } from "../../../files/readText.ts";
import {
  isCanonicalWorkbenchSessionFilename,
  isWorkbenchPendingSessionSnapshot,
  latestWorkbenchSession,
  WINDOWS_WORKBENCH_SESSION_RENAME_RETRY_DELAYS_MS,
  WORKBENCH_SESSION_READ_RETRY_DELAYS_MS,
} from "./candidates.ts";
import { claimRootLegacySession } from "./claims.ts";
import { legacySnapshotName } from "./names.ts";
import { cleanupLegacyTemporarySnapshots, LEGACY_BACKUPS_DIRECTORY } from "./snapshots.ts";

interface Candidate {
  readonly session: StoredWorkbenchSession;
  readonly modifiedAt: number;
  readonly file: string;
}

/**
 * Can be replaced from outside, so that a refused rename can be played through on another
 * platform.
 */
interface Dependencies {
  readonly platform: NodeJS.Platform;
  readonly replaceFile: (source: string, target: string) => Promise<void>;
}

const READ_FAILED = "WORKBENCH_SESSION_READ_FAILED";
/**
 * The flag makes a write fail when the file exists, so nothing is overwritten; the mode keeps
 * other users of the machine out.
 */
const NEW_PRIVATE_FILE = { mode: 0o600, flag: "wx" };

/**
 * Clean-up must not turn a save that went well into a failure, nor cover up the error of one that
 * did not.
 */
const removeQuietly = (file: string) => rm(file, { force: true }).catch(() => undefined);

function ignoreExisting(error: unknown): void {
  if (!hasCode(error, "EEXIST")) throw error;
}

/**
 * Makes one attempt more than there are delays: two delays allow three, and an empty list just
 * one. The last attempt stands outside the try, so its error reaches the caller, as does an error
 * of another kind at once.
 */
async function retrySharing<Result>(delays: readonly number[], work: () => Promise<Result>): Promise<Result> {
  for (const delay of delays) {
    try {
      return await work();
    } catch (error) {
      if (!isTransientWindowsRenameError(error)) throw error;
      await wait(delay);
    }
  }
  return work();
}

const replaceWorkbenchSessionFile = (source: string, target: string) =>
  retrySharing(process.platform === "win32" ? WINDOWS_WORKBENCH_SESSION_RENAME_RETRY_DELAYS_MS : [], () =>
    rename(source, target),
  );

/** A file that holds no valid record counts as missing; one that cannot be read never does. */
async function readWorkbenchSessionCandidate(file: string): Promise<Candidate | undefined> {
  const found = await retrySharing(WORKBENCH_SESSION_READ_RETRY_DELAYS_MS, () =>
    Promise.all([readFile(file, "utf8"), stat(file)]),
  ).catch((error: NodeJS.ErrnoException) => {
    if (isMissing(error)) return undefined;
    // The log gets the error code, if it looks like one, and the start of a digest in place of the
    // path, which would show the session id.
    const code = /^[A-Z0-9_]+$/.test(error.code ?? "") ? error.code : "UNKNOWN";
    recordDesktopError(READ_FAILED, new Error(`${code}:${sha256Bytes(file).slice(0, 16)}`));
    throw new Error(READ_FAILED);
  });
  if (!found) return undefined;
  // Text that does not parse and a record that does not validate end alike, as no candidate.
  try {
    return { session: parseStoredWorkbenchSession(JSON.parse(found[0])), modifiedAt: found[1].mtimeMs, file };
  } catch {
    return undefined;
  }
}

/** Keeps the text of a record without a schema version, the first time a save replaces it. */
async function archiveLegacySession(file: string): Promise<void> {
  // Has to run before the rename, after which the old text is gone. The exclusive write keeps the
  // first archive when a later save comes by.
  const text = await readTextIfPresent(file);
  if (text === undefined || !isLegacyStoredWorkbenchSession(parseJson(text))) return;
  await writeFile(`${file}.legacy-v1`, text, NEW_PRIVATE_FILE).catch(ignoreExisting);
}

/** One JSON file per session, the layout of earlier releases. Live sessions are not kept in it. */
export class LegacyJsonWorkbenchSessionStore implements WorkbenchSessionStore {
  readonly #root: string;
  readonly #dependencies: Dependencies;
  /**
   * The age of temporary files is measured from here, not from the later moment of the scan.
   */
  readonly #startedAt = Date.now();
  /** By session id: complete records that could not be renamed into place. */
  readonly #pendingSnapshots = lazy(() => this.#scan());
  /**
   * Owner and file names of the last claim that ran to its end.
   */
  #completedClaim: string | undefined;

  constructor(root: string, dependencies: Partial<Dependencies> = {}) {
    this.#root = root;
    this.#dependencies = {
      platform: process.platform,
      replaceFile: replaceWorkbenchSessionFile,
      ...dependencies,
    };
  }

  /**
   * Encoding turns a:b into a%3Ab.json, and a slash into %2F, so an id cannot lead into another
   * folder.
   */
  path(sessionId: string): string {
    return path.join(this.#root, legacySnapshotName(sessionId));
  }

  /**
   * A folder that does not exist yet is an empty store, for only a save creates it.
   */
  names(): Promise<string[]> {
    return readdir(this.#root).catch((error: unknown) => (isMissing(error) ? [] : Promise.reject(error)));
  }

  async load(sessionId: string): Promise<StoredWorkbenchSession | null> {
    const pending = (await this.#pendingSnapshots.load()).get(sessionId) ?? [];
    const canonical = await readWorkbenchSessionCandidate(this.path(sessionId));
    return latestWorkbenchSession([canonical, ...pending])?.session ?? null;
  }

  async list(workspaceId: string, owner?: WorkbenchOwnerScope): Promise<StoredWorkbenchSession[]> {
    const pending = await this.#pendingSnapshots.load();
    // Single candidates and whole lists of pending ones are mixed here, and flat brings them to
    // one level.
    const candidates = [...(await this.#read(isCanonicalWorkbenchSessionFilename)), ...pending.values()]
      .flat()
      .filter(({ session }) => session.workspaceId === workspaceId)
      .filter(({ session }) => !owner || sameWorkbenchOwner(owner, session.ownerScope));
    // A session with a file and pending copies appears once, with its latest record.
    return [...Map.groupBy(candidates, ({ session }) => session.id).values()]
      .flatMap((copies) => latestWorkbenchSession(copies)?.session ?? [])
      .sort((one, other) => other.updatedAt - one.updatedAt);
  }

  async save(session: StoredWorkbenchSession): Promise<void> {
    // The scan must be over before this save writes a snapshot. Run later, it would find the new
    // snapshot and #replacePending would delete it as outdated.
    await this.#pendingSnapshots.load();
    const file = this.path(session.id);
    const temporary = temporaryName(file);
    const text = JSON.stringify(session);
    await mkdir(this.#root, { recursive: true, mode: 0o700 });
    await archiveLegacySession(file);
    try {
      await writeFile(temporary, text, NEW_PRIVATE_FILE);
      // Gives the pending copies that should remain: none after a rename, one where it was
      // blocked.
      const snapshots = await this.#dependencies.replaceFile(temporary, file).then(
        () => [],
        async (error: unknown) => {
          const isBlocked = this.#dependencies.platform === "win32" && isTransientWindowsRenameError(error);
          // Blocked means that Windows refused for the moment. A missing file is also made good
          // from the text in memory; other errors fail the save and leave the earlier file in
          // place.
          if (!isBlocked && !isMissing(error)) throw error;
          const modifiedAt = Date.now();
          // The name must keep to the form that the scan recognises: milliseconds, then a uuid of
          // 36 characters, then the ending.
          const snapshot = `${file}.${modifiedAt}.${randomUUID()}.pending.json`;
          await writeFile(snapshot, text, NEW_PRIVATE_FILE);
          return [{ session, modifiedAt, file: snapshot }];
        },
      );
      // Older copies go only now, when the new record is safely on disk in one place or the other.
      await this.#replacePending(session.id, snapshots);
    } finally {
      await removeQuietly(temporary);
    }
  }

  async delete(sessionId: string): Promise<void> {
    // Otherwise load would still find the deleted session among its pending copies.
    await this.#replacePending(sessionId, []);
    await rm(this.path(sessionId), { force: true });
  }

  /** Copies the root's records without an owner into this owner's store. The first claim stands. */
  async claimLegacy(owner: WorkbenchOwnerScope): Promise<void> {
    await this.#pendingSnapshots.load();
    const names = (await this.names()).filter(isCanonicalWorkbenchSessionFilename).sort();
    // Sorted names make this independent of the order in which the folder is read. A new file or
    // another owner changes it and causes a new run; changed content alone does not.
    const signature = [workbenchOwnerKey(owner), ...names].join("\n");
    if (signature === this.#completedClaim) return;
    const directory = workbenchOwnerDirectory(this.#root, owner);
    const destination = new LegacyJsonWorkbenchSessionStore(directory, this.#dependencies);
    for (const name of names) {
      const found = await readWorkbenchSessionCandidate(path.join(this.#root, name));
      // Damaged files and records that already name an owner are passed over.
      if (found && !found.session.ownerScope) await this.#claim(found, owner, destination);
    }
    // Set only at the end, so after a failure the next call goes through all the names again.
    this.#completedClaim = signature;
  }

  /**
   * The claim comes first, then the backup, then the copy into the owner's store. If a later step
   * fails, the owner can run it again, since the claim is already theirs. A claim that cannot be
   * used is thrown as an error instead of being reported.
   */
  async #claim({ session, file }: Candidate, owner: WorkbenchOwnerScope, destination: WorkbenchSessionStore) {
    const isOwn = claimRootLegacySession(this.#root, session.id, owner, (_code, cause) => {
      throw new Error("WORKBENCH_LEGACY_OWNER_CLAIM_INVALID", { cause });
    });
    if (!isOwn) return;
    const backups = path.join(this.#root, LEGACY_BACKUPS_DIRECTORY);
    await mkdir(backups, { recursive: true, mode: 0o700 });
    await copyFile(file, path.join(backups, path.basename(file)), constants.COPYFILE_EXCL).catch(
      ignoreExisting,
    );
    const stored = await destination.load(session.id);
    if (stored && !sameWorkbenchOwner(owner, stored.ownerScope)) {
      throw new Error("WORKBENCH_LEGACY_SESSION_COLLISION");
    }
    // Keeps what the owner has saved since: stored 6 against 5 stays, and so does an equal time,
    // which makes a repeated claim harmless.
    if (stored && stored.updatedAt >= session.updatedAt) return;
    await destination.save({ ...session, workspaceId: owner.workspaceId, ownerScope: owner });
  }

  async #scan(): Promise<Map<string, Candidate[]>> {
    cleanupLegacyTemporarySnapshots(this.#root, this.#startedAt);
    return Map.groupBy(await this.#read(isWorkbenchPendingSessionSnapshot), ({ session }) => session.id);
  }

  /**
   * One unreadable file fails the whole read, while missing and damaged ones just drop out.
   */
  async #read(isWanted: (name: string) => boolean): Promise<Candidate[]> {
    const files = (await this.names()).filter(isWanted).map((name) => path.join(this.#root, name));
    return (await Promise.all(files.map(readWorkbenchSessionCandidate))).filter((found) => !!found);
  }

  /**
   * The map changes before the files go, so a load in between does not meet the outdated copies.
   */
  async #replacePending(sessionId: string, snapshots: Candidate[]): Promise<void> {
    const pending = await this.#pendingSnapshots.load();
    const outdated = pending.get(sessionId) ?? [];
    pending.set(sessionId, snapshots);
    await Promise.all(outdated.map(({ file }) => removeQuietly(file)));
  }
}
