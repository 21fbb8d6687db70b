import {
  existsSync,
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  openSync,
  readdirSync,
  readSync,
  realpathSync,
  statSync,
  type Stats,
} from "node:fs";
import path from "node:path";
import type { DatabaseSync, SQLInputValue, StatementSync } from "node:sqlite";
import { setImmediate as nextTurn } from "node:timers/promises";
import { hasControlCharacter } from "@corvane/client-sdk/validation/values.ts";
import { extractPersonalWikiMarkdownLinks, hasUrlScheme } from "../../../shared/personalWiki/links.ts";
import {
  isMarkdownPath,
  joinWikiPath,
  nameOfWikiPath,
  parentOfWikiPath,
} from "@corvane/client-sdk/personalWiki/paths.ts";
import type {
  PersonalWikiEntryKind,
  PersonalWikiIndexStatus,
} from "../../../shared/personalWiki/wikiIndex.ts";
import { isInside, relativeSlashPath } from "../../files/containment.ts";
import { hasCode } from "../../files/durable.ts";
import { decodePersonalWikiMarkdown, isTemporaryWikiName } from "../markdownFiles.ts";
import { openIndexDatabase } from "./database.ts";
import { FolderWatch } from "./folderWatch.ts";
import { changedNameOf, keyOf, LinkResolver, linkTarget, stemKeyOf, type FindFiles } from "./names.ts";

export const PATH_DENIED = "DESKTOP_PERSONAL_WIKI_PATH_SCOPE_DENIED";
const MAX_PATH_LENGTH = 16_384;
const MAX_DEPTH = 256;
const MAX_DOCUMENT_BYTES = 2_000_000;
const RECONCILE_INTERVAL_MS = 600_000;
/** Queries wait no longer than this for the work in between. */
const SLICE_MS = 12;
const COUNTS_LIFETIME_MS = 200;
/** In `.trash` another editor keeps the notes that were deleted in it. */
const IGNORED_NAMES = new Set([".git", ".obsidian", ".trash", "node_modules", ".DS_Store"]);

export function requireIndexPath(relative: string): string {
  const isValid =
    relative.length <= MAX_PATH_LENGTH &&
    !relative.includes("\\") &&
    !hasControlCharacter(relative) &&
    !/^(?:\/|[a-z]:)/i.test(relative) &&
    !relative.split("/").some((segment) => segment === "." || segment === "..");
  if (!isValid) throw new Error(PATH_DENIED);
  return relative;
}

export const entryKind = (name: string, status: Stats): PersonalWikiEntryKind =>
  status.isDirectory() ? "DIRECTORY" : isMarkdownPath(name) ? "MARKDOWN" : "FILE";

const fingerprintOf = ({ size, mtimeMs, ctimeMs }: Stats) => `${size}:${mtimeMs}:${ctimeMs}`;

/** The planner would rather go through all documents than use the index of the few. */
const UNREAD = "entries INDEXED BY entries_unread WHERE kind = 'MARKDOWN' AND linksOf <> fingerprint";

/** Of a name that isn't UTF-8, and that nothing can be opened by. */
const NAME_UNREADABLE = "NAME_UNREADABLE";
/** What stands in such a name for each byte that is no character. */
const isGarbled = (name: string) => name.includes("\uFFFD");

const warningCode = (failure: unknown) => (failure as NodeJS.ErrnoException).code ?? "ENTRY_UNAVAILABLE";

interface StoredEntry {
  readonly kind: PersonalWikiEntryKind;
  readonly fingerprint: string;
}

/**
 * Keeps the names of a folder's files and the links between its notes in a database, for a thread of its own.
 * The folder is never written to, and the database can always be made anew from it.
 *
 * Work waits in memory, as every start compares the whole folder anyway: first folders are listed, then notes
 * with new text are read, and last those links are resolved again that a changed name could mean.
 */
export class PersonalWikiIndex {
  readonly root: string;
  readonly database: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();
  readonly #ignoredPath: string | undefined;
  readonly #watch: FolderWatch;
  readonly #links = new LinkResolver(
    (column, key, limit = -1) =>
      this.all(
        `SELECT path, pathKey FROM entries WHERE ${column} = ? AND kind <> 'DIRECTORY' LIMIT ?`,
        key,
        limit,
      ) as unknown as ReturnType<FindFiles>,
  );
  readonly #reconciling: NodeJS.Timeout;
  /** Paths to look at again, and whether all folders below are listed too. */
  readonly #queue = new Map<string, boolean>();
  #running: Promise<void> | undefined;
  #closed = false;
  #paused: boolean;
  #indexed: boolean;
  #failure: "DISK_FULL" | "INDEX_UNAVAILABLE" | undefined;
  /** The whole folder was pulled away, as with its drive. */
  #isAway = false;
  #revision = 0;
  #entries: { all: number; documents: number };
  #counts = { revision: -1, at: 0, discovered: 0, processed: 0, skipped: 0, garbled: 0 };

  constructor(root: string, databaseFile: string) {
    this.root = realpathSync.native(root);
    if (!statSync(this.root).isDirectory()) throw new Error("DESKTOP_PERSONAL_WIKI_REPOSITORY_UNAVAILABLE");
    this.database = openIndexDatabase(databaseFile);
    const cache = realpathSync.native(path.dirname(databaseFile));
    if (isInside(this.root, cache) && cache !== this.root)
      this.#ignoredPath = relativeSlashPath(this.root, cache);
    this.#paused = this.#meta("paused") === "1";
    this.#indexed = this.#meta("indexed") === "1";
    this.#entries = this.#countEntries();
    // A name whose links were being resolved when the process ended.
    this.run("INSERT OR IGNORE INTO changedNames SELECT value FROM meta WHERE key = 'resolving'");
    this.#watch = new FolderWatch(this.root, (changed, isRenamed) => this.#onChange(changed, isRenamed));
    this.#reconciling = setInterval(() => {
      if (!this.#running) this.enqueue("", true);
    }, RECONCILE_INTERVAL_MS).unref();
    this.enqueue("", true);
  }

  get closed(): boolean {
    return this.#closed;
  }

  get isScanning(): boolean {
    return !this.#closed && !this.#failure && !this.#paused && this.#running !== undefined;
  }

  all(sql: string, ...values: SQLInputValue[]) {
    return this.#statement(sql).all(...values);
  }

  get(sql: string, ...values: SQLInputValue[]) {
    return this.#statement(sql).get(...values);
  }

  run(sql: string, ...values: SQLInputValue[]): boolean {
    return Number(this.#statement(sql).run(...values).changes) > 0;
  }

  isIgnored(relative: string): boolean {
    const own = this.#ignoredPath;
    return (
      relative.split("/").some((name) => IGNORED_NAMES.has(name) || isTemporaryWikiName(name)) ||
      (own !== undefined && (relative === own || relative.startsWith(`${own}/`)))
    );
  }

  /** The real path, which links may not lead out of the folder. */
  resolve(relative: string): string {
    const file = realpathSync.native(path.join(this.root, requireIndexPath(relative)));
    if (!isInside(this.root, file)) throw new Error("PATH_SCOPE_DENIED");
    return file;
  }

  enqueue(relative: string, reconcile = false): void {
    if (this.#closed || this.isIgnored(relative)) return;
    this.#queue.set(relative, reconcile || this.#queue.get(relative) === true);
    this.#start();
  }

  /** Looks again, even after a failure. A single path is up to date at once, except for its links. */
  refresh(relative: string, reconcile: boolean): void {
    const hasFailed = this.#failure !== undefined;
    this.#failure = undefined;
    this.#isAway = false;
    // The failure has undone work that no longer waits.
    if (hasFailed) this.enqueue("", true);
    if (hasFailed || reconcile || this.#paused || this.isIgnored(relative))
      return this.enqueue(relative, reconcile);
    try {
      this.#inTransaction(() => Array.from(this.#refreshPath(relative, false)));
    } catch (failure) {
      this.#fail(failure);
    }
    this.#start();
  }

  setPaused(paused: boolean): void {
    this.#paused = paused;
    this.#setMeta("paused", paused ? "1" : "0");
    if (!paused) this.refresh("", false);
  }

  status(): PersonalWikiIndexStatus {
    if (this.#isAway && existsSync(this.root)) {
      // Another folder than the one that was watched may have come back.
      this.#watch.remove("");
      this.refresh("", true);
    }
    const isBusy = this.#running !== undefined || this.#queue.size > 0;
    const { discovered, processed, skipped, garbled } = this.#countAll(isBusy);
    return {
      state: this.#failure ? "ERROR" : this.#paused ? "PAUSED" : isBusy ? "SCANNING" : "READY",
      discovered,
      processed,
      skipped,
      revision: this.#revision,
      ...(garbled > 0 && { garbledNames: garbled }),
      ...(isBusy && { activity: this.#indexed ? "SYNCING" : "BUILDING" }),
      ...(this.#failure && { errorCode: this.#failure }),
    };
  }

  /** The file that a link in the document at `source` means. */
  resolveLink(raw: string, source: string): string | undefined {
    return this.#links.resolve(raw, source);
  }

  async close(): Promise<void> {
    if (this.#closed) return;
    this.#closed = true;
    clearInterval(this.#reconciling);
    this.#watch.close();
    await this.#running;
    this.database.close();
  }

  #statement(sql: string): StatementSync {
    let statement = this.#statements.get(sql);
    if (!statement) this.#statements.set(sql, (statement = this.database.prepare(sql)));
    return statement;
  }

  #meta(key: string): unknown {
    return this.get("SELECT value FROM meta WHERE key = ?", key)?.["value"];
  }

  #setMeta(key: string, value: string): void {
    this.run("INSERT OR REPLACE INTO meta VALUES (?, ?)", key, value);
  }

  #count(from: string): number {
    return this.get(`SELECT count(*) AS count FROM ${from}`)?.["count"] as number;
  }

  #countOne(kind: PersonalWikiEntryKind, change: 1 | -1): void {
    this.#entries.all += change;
    if (kind === "MARKDOWN") this.#entries.documents += change;
  }

  /** Counting every entry after each change would take longer than the change. */
  #countEntries() {
    return { all: this.#count("entries"), documents: this.#count("entries WHERE kind = 'MARKDOWN'") };
  }

  #countAll(isBusy: boolean) {
    const { revision, at } = this.#counts;
    if (revision !== this.#revision && (!isBusy || performance.now() - at > COUNTS_LIFETIME_MS)) {
      const skipped = this.#count("warnings");
      const unread = this.#count(UNREAD);
      const unreadable =
        skipped &&
        this.#count("warnings JOIN entries USING (path) WHERE kind = 'MARKDOWN' AND linksOf = fingerprint");
      this.#counts = {
        revision: this.#revision,
        at: performance.now(),
        discovered: this.#entries.all,
        processed: this.#entries.documents - unread - unreadable,
        skipped,
        garbled: skipped && this.#count(`warnings WHERE code = '${NAME_UNREADABLE}'`),
      };
    }
    return this.#counts;
  }

  #onChange(changed: string | undefined, isRenamed: boolean): void {
    if (this.#failure) return;
    if (changed === undefined) return this.enqueue("", true);
    if (this.isIgnored(changed)) return;
    const isFolder = this.#stored(changed)?.kind === "DIRECTORY";
    // A folder reports its content itself, but another one may have taken its place.
    if (!isFolder || isRenamed) this.enqueue(changed, isFolder);
  }

  #start(): void {
    if (this.#running || this.#closed || this.#paused || this.#failure) return;
    this.#running = this.#work()
      .catch((failure: unknown) => this.#fail(failure))
      .finally(() => {
        this.#running = undefined;
        if (this.#queue.size > 0) this.#start();
      });
  }

  #fail(failure: unknown): void {
    const isFull = hasCode(failure, "ENOSPC") || /disk is full/i.test(String(failure));
    this.#failure = isFull ? "DISK_FULL" : "INDEX_UNAVAILABLE";
    this.#isAway = !isFull && !existsSync(this.root);
    this.#revision += 1;
  }

  #inTransaction<Result>(work: () => Result): Result {
    this.database.exec("BEGIN");
    try {
      const result = work();
      this.database.exec("COMMIT");
      return result;
    } catch (failure) {
      if (this.database.isTransaction) this.database.exec("ROLLBACK");
      this.#entries = this.#countEntries();
      this.#links.forget();
      throw failure;
    }
  }

  /** Does the work in slices, each of which is one transaction. */
  async #work(): Promise<void> {
    const steps = this.#steps();
    for (let done = false; !done && !this.#closed && !this.#paused;) {
      // Lets a burst of changes arrive, and queries be answered.
      await nextTurn();
      const end = performance.now() + SLICE_MS;
      done = this.#inTransaction(() => {
        let isDone = false;
        while (!isDone && performance.now() < end) isDone = steps.next().done ?? false;
        return isDone;
      });
    }
  }

  *#steps(): Generator<void> {
    for (;;) {
      const [next] = this.#queue;
      if (next) {
        const [relative, reconcile] = next;
        yield* this.#refreshPath(relative, reconcile);
        // Taken off only now, so that a pause in between loses nothing.
        if (this.#queue.get(relative) === reconcile) this.#queue.delete(relative);
        yield;
        continue;
      }
      const unread = this.all(`SELECT path, fingerprint FROM ${UNREAD} ORDER BY path LIMIT 100`);
      for (const { path: document, fingerprint } of unread) {
        this.#readLinks(document as string, fingerprint as string);
        yield;
      }
      if (unread.length > 0 || this.#queue.size > 0) continue;
      const name = this.get("SELECT name FROM changedNames LIMIT 1")?.["name"] as string | undefined;
      if (name === undefined) break;
      yield* this.#resolveAgain(name);
    }
    if (!this.#indexed) this.#setMeta("indexed", "1");
    this.#indexed = true;
  }

  #stored(relative: string): StoredEntry | undefined {
    return this.get("SELECT kind, fingerprint FROM entries WHERE path = ?", relative) as
      | StoredEntry
      | undefined;
  }

  *#refreshPath(relative: string, reconcile: boolean): Generator<void> {
    if (relative === "") return yield* this.#list("", reconcile);
    const parent = parentOfWikiPath(relative);
    try {
      // What lies behind a link has another path, under which it is listed.
      if (keyOf(this.resolve(parent)) !== keyOf(path.join(this.root, parent))) return;
      const kind = this.#refreshEntry(relative);
      if (kind === "DIRECTORY") yield* this.#list(relative, reconcile);
    } catch (failure) {
      if (isFatal(failure)) throw failure;
      if (!hasCode(failure, "ENOENT", "ENOTDIR")) return this.#warn(relative, warningCode(failure));
      // Only its folder tells whether it is still there.
      if (isGarbled(nameOfWikiPath(relative))) return yield* this.#list(parent, false);
      // When the whole folder is gone, its notes are not deleted.
      statSync(this.root);
      this.#remove(relative);
    }
  }

  /** Stores one file or folder as it is now. */
  #refreshEntry(relative: string): PersonalWikiEntryKind | undefined {
    const known = this.#stored(relative);
    const status = lstatSync(path.join(this.root, requireIndexPath(relative)));
    const name = nameOfWikiPath(relative);
    if (!status.isFile() && !status.isDirectory()) {
      if (known) this.#remove(relative);
      return undefined;
    }
    const kind = entryKind(name, status);
    const fingerprint = fingerprintOf(status);
    if (known?.kind === kind && known.fingerprint === fingerprint) return kind;
    if (known && known.kind !== kind) this.#remove(relative);
    const pathKey = keyOf(relative);
    this.run(
      `INSERT INTO entries (path, parentPath, name, kind, size, modifiedAt, fingerprint, pathKey, nameKey, stem)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
        ON CONFLICT (path) DO UPDATE SET
          size = excluded.size, modifiedAt = excluded.modifiedAt, fingerprint = excluded.fingerprint`,
      relative,
      parentOfWikiPath(relative),
      name,
      kind,
      status.size,
      status.mtime.toISOString(),
      fingerprint,
      pathKey,
      keyOf(name),
      stemKeyOf(name),
    );
    this.#revision += 1;
    if (known?.kind !== kind) this.#countOne(kind, 1);
    if (known?.kind !== kind && kind !== "DIRECTORY") this.#nameChanged(pathKey);
    if (kind !== "MARKDOWN") this.#forgetWarning(relative);
    return kind;
  }

  /** Links that could mean this name are resolved again, and no others. */
  #nameChanged(pathKey: string): void {
    this.#links.forget();
    this.run(
      `INSERT OR IGNORE INTO changedNames
        SELECT ?1 WHERE EXISTS (SELECT 1 FROM links WHERE name = ?1)
        UNION ALL SELECT '' WHERE EXISTS (SELECT 1 FROM links WHERE name = '')`,
      changedNameOf(pathKey),
    );
  }

  *#list(folder: string, reconcile: boolean): Generator<void> {
    const depth = folder === "" ? 0 : folder.split("/").length;
    if (depth > MAX_DEPTH) return this.#warn(folder, "TOO_DEEP");
    let names: string[];
    try {
      const directory = this.resolve(folder);
      this.#watch.add(folder);
      names = readdirSync(directory);
    } catch (failure) {
      if (folder === "") throw failure;
      this.#warn(folder, warningCode(failure));
      return this.#setComplete(folder, 0);
    }
    const unseen = new Set(
      this.all("SELECT path FROM entries WHERE parentPath = ?", folder).map((row) => row["path"] as string),
    );
    const present = new Set(names);
    const garbled = new Set<string>();
    for (const name of names) {
      const child = joinWikiPath(folder, name);
      if (this.isIgnored(child)) continue;
      try {
        const kind = this.#refreshEntry(child);
        unseen.delete(child);
        const isNew = kind === "DIRECTORY" && !this.get("SELECT 1 FROM directories WHERE path = ?", child);
        if (kind === "DIRECTORY" && (reconcile || isNew)) this.#queue.set(child, reconcile);
      } catch (failure) {
        if (isFatal(failure)) throw failure;
        // Gone since the folder was read: as if it had never been there.
        if (hasCode(failure, "ENOENT", "ENOTDIR") && !isGarbled(name)) continue;
        if (hasCode(failure, "ENOENT")) {
          // Several such names often read the same.
          let shown = name;
          while (garbled.has(shown)) shown += "\uFFFD";
          garbled.add(shown);
          present.add(shown);
          this.#warn(joinWikiPath(folder, shown), NAME_UNREADABLE);
          continue;
        }
        unseen.delete(child);
        this.#warn(child, warningCode(failure));
      }
      yield;
    }
    for (const gone of unseen) {
      // One that went and came back while the folder was being listed stays.
      const isBack =
        !this.isIgnored(gone) &&
        present.has(nameOfWikiPath(gone)) &&
        lstatSync(path.join(this.root, gone), { throwIfNoEntry: false }) !== undefined;
      if (!isBack) this.#remove(gone);
      yield;
    }
    this.#forgetGoneWarnings(folder, present);
    this.#setComplete(folder, 1);
    this.#forgetWarning(folder);
  }

  #setComplete(folder: string, complete: 0 | 1): void {
    const isChanged = this.run(
      `INSERT INTO directories VALUES (?, ?) ON CONFLICT (path) DO UPDATE SET complete = excluded.complete
        WHERE complete <> excluded.complete`,
      folder,
      complete,
    );
    if (isChanged) this.#revision += 1;
  }

  #forgetGoneWarnings(folder: string, present: ReadonlySet<string>): void {
    const [from, to] = folder === "" ? ["", "\u{10FFFF}"] : [`${folder}/`, `${folder}0`];
    const warnings = this.all("SELECT path FROM warnings WHERE path >= ? AND path < ?", from, to);
    for (const { path: warned } of warnings as { path: string }[]) {
      if (parentOfWikiPath(warned) === folder && !present.has(nameOfWikiPath(warned)))
        this.#forgetWarning(warned);
    }
  }

  #readLinks(document: string, fingerprint: string): void {
    try {
      const text = this.#readText(document, fingerprint);
      if (text === undefined) return;
      const links = new Set<string>();
      for (const raw of text === "" ? [] : extractPersonalWikiMarkdownLinks(text)) {
        if (!hasUrlScheme(raw)) links.add(raw);
      }
      // Most edits leave most links as they are.
      for (const { raw } of this.all("SELECT raw FROM links WHERE source = ?", document) as { raw: string }[])
        if (!links.delete(raw)) this.run("DELETE FROM links WHERE source = ? AND raw = ?", document, raw);
      for (const raw of links) {
        const { name } = linkTarget(raw);
        const target = this.resolveLink(raw, document) ?? null;
        this.run("INSERT INTO links VALUES (?, ?, ?, ?)", document, raw, name, target);
      }
      this.#forgetWarning(document);
    } catch (failure) {
      if (isFatal(failure)) throw failure;
      if (hasCode(failure, "ENOENT", "ENOTDIR")) return this.enqueue(document);
      this.#warn(document, warningCode(failure));
    } finally {
      // A document that can't be read is tried again when it changes.
      this.run("UPDATE entries SET linksOf = ? WHERE path = ?", fingerprint, document);
      this.#revision += 1;
    }
  }

  /** Nothing when it is too large to have its links read. */
  #readText(document: string, fingerprint: string): string | undefined {
    const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
    const file = openSync(
      path.join(this.resolve(parentOfWikiPath(document)), nameOfWikiPath(document)),
      flags,
    );
    try {
      const { size } = fstatSync(file);
      if (size > MAX_DOCUMENT_BYTES) {
        this.run("DELETE FROM links WHERE source = ?", document);
        this.#warn(document, "DOCUMENT_TOO_LARGE");
        return undefined;
      }
      const bytes = Buffer.allocUnsafe(size + 1);
      let length = 0;
      for (let read = -1; read !== 0 && length < bytes.length; length += read)
        read = readSync(file, bytes, length, bytes.length - length, null);
      // Written meanwhile: it is looked at again, and may then have other links.
      if (fingerprintOf(fstatSync(file)) !== fingerprint) this.enqueue(document);
      return decodePersonalWikiMarkdown(bytes.subarray(0, Math.min(length, size)));
    } finally {
      closeSync(file);
    }
  }

  *#resolveAgain(name: string): Generator<void> {
    // Whatever changes from now on counts again.
    this.run("DELETE FROM changedNames WHERE name = ?", name);
    this.#setMeta("resolving", name);
    for (const row of this.all("SELECT source, raw, target FROM links WHERE name = ?", name)) {
      const { source, raw, target } = row as { source: string; raw: string; target: string | null };
      const found = this.resolveLink(raw, source) ?? null;
      if (found !== target) {
        this.run("UPDATE links SET target = ? WHERE source = ? AND raw = ?", found, source, raw);
        this.#revision += 1;
      }
      yield;
    }
    this.run("DELETE FROM meta WHERE key = 'resolving'");
  }

  #remove(relative: string): void {
    const range = [`${relative}/`, `${relative}0`] as const;
    const below = "path = ?1 OR (path >= ?2 AND path < ?3)";
    const gone = this.all(`SELECT pathKey, kind FROM entries WHERE ${below}`, relative, ...range);
    if (gone.length > 0) this.#revision += 1;
    for (const table of ["entries", "directories", "warnings"])
      this.run(`DELETE FROM ${table} WHERE ${below}`, relative, ...range);
    this.run("DELETE FROM links WHERE source = ?1 OR (source >= ?2 AND source < ?3)", relative, ...range);
    for (const { pathKey, kind } of gone) {
      this.#countOne(kind as PersonalWikiEntryKind, -1);
      if (kind !== "DIRECTORY") this.#nameChanged(pathKey as string);
    }
    this.#watch.remove(relative);
  }

  #warn(relative: string, code: string): void {
    const isChanged = this.run(
      `INSERT INTO warnings VALUES (?, ?) ON CONFLICT (path) DO UPDATE SET code = excluded.code
        WHERE code <> excluded.code`,
      relative,
      code,
    );
    if (isChanged) this.#revision += 1;
  }

  #forgetWarning(relative: string): void {
    if (this.run("DELETE FROM warnings WHERE path = ?", relative)) this.#revision += 1;
  }
}

const isFatal = (failure: unknown) => hasCode(failure, "ENOSPC", "ERR_SQLITE_ERROR", "ERR_INVALID_STATE");
