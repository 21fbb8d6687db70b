/*
 * Keeps finished copies and the list of their replacements in an in-memory SQLite database and
 * serves them in pages. A job's files are registered first; each then becomes original, failed or,
 * through `save`, ready. The summary is stored as JSON in the file's row, while entries and checks
 * have rows of their own that disappear with it. Most public operations prune first, so expired
 * records are gone before an answer is given. A file is found only by scope, job and id together.
 */
import { hash } from "node:crypto";
import { DatabaseSync, type SQLInputValue } from "node:sqlite";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { DesensitizationLocation } from "@corvane/client-sdk/desensitization/artifacts.ts";
import {
  resultPageSizes,
  resultSections,
  type DesensitizationResultPage,
  type DesensitizationResultQuery,
  type ResultCheckReason,
  type ResultFileSummary,
  type ResultLocation,
  type ShownLocation,
} from "@corvane/client-sdk/desensitization/results.ts";
import type {
  DesensitizationFile,
  DesensitizationSummary,
} from "@corvane/client-sdk/desensitization/types.ts";
import { isCount, isFilledText, isOneOf, isString, present } from "@corvane/client-sdk/validation/values.ts";
import type { PrivateResultDetails } from "./privateDetails.ts";

/**
 * Counted from the last change of a file, or from the last pruning at which its job was still
 * active.
 */
const KEPT_MS = 30 * 60_000;
/**
 * Limits both the names taken from one `register` call and the files kept over all scopes and
 * jobs.
 */
export const MAX_RESULT_FILES = 256;
const MAX_BYTES = 128 * 1024 * 1024;
const PRUNE_INTERVAL_MS = 60_000;
/** Rows written in one go. */
const CHUNK = 1000;

const SCHEMA = `
  PRAGMA foreign_keys = ON;
  CREATE TABLE files (
    scope TEXT, job TEXT, id TEXT, ordinal INTEGER, name TEXT, summary TEXT, bytes BLOB, media TEXT, sha TEXT,
    updated INTEGER, PRIMARY KEY (scope, job, id)
  );
  CREATE TABLE entries (
    scope TEXT, job TEXT, file TEXT, ordinal INTEGER, keyword TEXT, original TEXT, replacement TEXT,
    location TEXT, PRIMARY KEY (scope, job, file, ordinal),
    FOREIGN KEY (scope, job, file) REFERENCES files ON DELETE CASCADE
  );
  CREATE INDEX keywords ON entries (scope, job, file, keyword);
  CREATE TABLE checks (
    scope TEXT, job TEXT, file TEXT, id TEXT, reason TEXT, location TEXT, original TEXT, replacement TEXT,
    PRIMARY KEY (scope, job, file, id),
    FOREIGN KEY (scope, job, file) REFERENCES files ON DELETE CASCADE
  );`;

/**
 * An estimate of what is held, with 128 added per entry and check for overhead. `LENGTH` counts
 * characters in text and bytes in a blob. `SUM` over no rows is NULL, as is the length of a
 * missing text, and one NULL would make the whole sum NULL; `COALESCE` turns these into 0.
 */
const SIZE = `
  SELECT COALESCE((SELECT SUM(LENGTH(summary) + COALESCE(LENGTH(bytes), 0)) FROM files), 0)
    + COALESCE((SELECT SUM(LENGTH(original) + LENGTH(replacement) + LENGTH(location) + 128) FROM entries), 0)
    + COALESCE((SELECT SUM(
        LENGTH(location) + COALESCE(LENGTH(original), 0) + COALESCE(LENGTH(replacement), 0) + 128
      ) FROM checks), 0) AS size`;

/** What else a person should look at, by the engine's warnings. */
const NOTICES = new Map<string, Exclude<ResultCheckReason, "recognition">>([
  ["chart-reference-preserved", "coverage"],
  ["document-coverage-unverified", "coverage"],
  ["metadata-review-needed", "metadata"],
  ["ocr-coverage-unverified", "image"],
  ["ocr-disabled", "image"],
  ["ocr-low-confidence", "image"],
  ["office-metadata-preserved", "metadata"],
  ["replacement-region-masked", "layout"],
]);

/**
 * The values must be bound in this order: scope, job, file.
 */
const IN_FILE = "WHERE scope = ? AND job = ? AND file = ?";

type Row = Readonly<Record<string, SQLInputValue>>;
type Entry = Pick<PrivateResultDetails["entries"][number], "original" | "replacement">;

const text = (value: unknown): string => (typeof value === "string" ? value : "");

/**
 * The text depends on the order of members, so objects have to go through `locationOf` before they
 * are hashed.
 */
const digest = (value: unknown) => hash("sha256", JSON.stringify(value));

/**
 * An unknown job or file and one of another scope give the same error, so a caller can't tell them
 * apart.
 */
function denied(): never {
  throw new Error("DESENSITIZATION_SCOPE_DENIED");
}

function refuse(): never {
  throw new Error("DESENSITIZATION_INPUT_INVALID");
}

/** Their members in one order, so that equal locations have one text. */
const locationOf = ({ part, index, cell, segment, bounds }: ResultLocation): ResultLocation =>
  present({ part, index, cell, segment, bounds }) as ResultLocation;

/**
 * The replacement is passed on as `text`, and left out if there is nothing to show.
 */
const shown = ({ location, replacement }: Row): ShownLocation => ({
  ...(JSON.parse(text(location)) as ResultLocation),
  ...(isFilledText(replacement) && { text: replacement }),
});

/**
 * What was replaced where, for the user to look through. It is kept in this process's memory alone and a
 * page gets it one page at a time. Operations take the scope's key.
 */
export class DesensitizationResults {
  readonly #database = new DatabaseSync(":memory:");
  readonly #isActive: (scope: string, job: string) => boolean;

  constructor(isActive: (scope: string, job: string) => boolean = () => false) {
    this.#isActive = isActive;
    this.#database.exec(SCHEMA);
    // Records expire even if nobody calls the store again. `unref` lets the process end
    // regardless.
    setInterval(() => this.#prune(), PRUNE_INTERVAL_MS).unref();
  }

  #run(sql: string, ...values: SQLInputValue[]): void {
    this.#database.prepare(sql).run(...values);
  }

  #all(sql: string, ...values: SQLInputValue[]): Row[] {
    return this.#database.prepare(sql).all(...values) as Row[];
  }

  /**
   * `change` must be synchronous: a promise would not be awaited, and the commit would come before
   * its work was done. It must not call `#transaction` again either, as SQLite doesn't nest BEGIN.
   */
  #transaction(change: () => void): void {
    this.#database.exec("BEGIN");
    try {
      change();
      this.#database.exec("COMMIT");
    } catch (failure) {
      this.#database.exec("ROLLBACK");
      throw failure;
    }
  }

  /**
   * Also serves as the access check: it throws unless the file is registered under this scope and
   * job.
   */
  #summary(scope: string, job: string, id: string): ResultFileSummary {
    const [row] = this.#all(
      "SELECT summary FROM files WHERE scope = ? AND job = ? AND id = ?",
      scope,
      job,
      id,
    );
    return row ? (JSON.parse(text(row["summary"])) as ResultFileSummary) : denied();
  }

  /**
   * Setting `updated` starts the file's half hour again.
   */
  #writeSummary(scope: string, job: string, summary: ResultFileSummary): void {
    this.#run(
      "UPDATE files SET summary = ?, updated = ? WHERE scope = ? AND job = ? AND id = ?",
      JSON.stringify(summary),
      Date.now(),
      scope,
      job,
      summary.id,
    );
  }

  /** `firstIndex` is the first file's position in the job, from 1. More files than are kept are left out. */
  register(scope: string, job: string, firstIndex: number, names: readonly string[]): void {
    this.#prune();
    // A file that is already registered keeps its row and state, since a second insert with the
    // same key is ignored.
    const insert = this.#database.prepare(
      "INSERT OR IGNORE INTO files (scope, job, id, ordinal, name, summary, updated) VALUES (?, ?, ?, ?, ?, ?, ?)",
    );
    this.#transaction(() => {
      for (const [position, fileName] of names.slice(0, MAX_RESULT_FILES).entries()) {
        // With `firstIndex` 3 and two names, the ids are "3" and "4".
        const id = String(firstIndex + position);
        const summary: ResultFileSummary = {
          id,
          fileName,
          state: "pending",
          checkCount: 0,
          detailsComplete: false,
          convertedToPdf: false,
        };
        insert.run(scope, job, id, firstIndex + position, fileName, JSON.stringify(summary), Date.now());
      }
    });
  }

  /** The file leaves as it is. */
  original(scope: string, job: string, id: string): void {
    this.#writeSummary(scope, job, {
      ...this.#summary(scope, job, id),
      state: "original",
      matchedCount: 0,
      checkCount: 0,
      detailsComplete: true,
      convertedToPdf: false,
    });
  }

  /**
   * The rest of the summary stays as it was. An empty or missing `errorCode` is left out.
   */
  failed(scope: string, job: string, id: string, errorCode?: string): void {
    const summary = this.#summary(scope, job, id);
    this.#writeSummary(scope, job, { ...summary, state: "failed", ...(errorCode && { errorCode }) });
  }

  /**
   * The file must be registered. Details come from the engine's run or, without them, from an
   * equal copy. Checks are added before they are counted, and the summary is written last from
   * those counts.
   */
  async save(
    scope: string,
    job: string,
    id: string,
    output: DesensitizationFile & { readonly desensitization: DesensitizationSummary },
    details?: PrivateResultDetails,
  ): Promise<void> {
    const { fileName } = this.#summary(scope, job, id);
    const receipt = output.desensitization;
    const file = [scope, job, id] as const;
    const copied = details ? undefined : this.#copyDetails(file, receipt.sha256);
    if (details) await this.#insertDetails(file, details);
    // Issues are added for copied details as well. Those that came along with the copy have the
    // same id and are ignored.
    for (const { kind, part, index, cell } of receipt.issues) {
      this.#check(file, kind.includes("formula") ? "formula" : "coverage", { part, index, cell });
    }
    // Samples are only a fallback for when there is no list at all; otherwise the entries marked
    // for review have already given their checks.
    if (!details && !copied) {
      for (const sample of receipt.recognitionReview?.samples ?? []) this.#check(file, "recognition", sample);
    }
    const notices = this.#addNotices(file, output.mediaType, receipt.warnings);
    const count = (table: string) =>
      Number(this.#all(`SELECT COUNT(*) AS count FROM ${table} ${IN_FILE}`, ...file)[0]?.["count"]);
    const isComplete = details?.complete ?? copied?.detailsComplete ?? false;
    // Details count as complete only if their source says so and the numbers agree: with 15
    // matches and 14 stored entries, `detailsComplete` is false.
    const summary = present({
      id,
      fileName,
      outputName: output.fileName.replaceAll("＊", "*"),
      state: "ready",
      checkCount: count("checks"),
      notices,
      matchedCount: receipt.matchedCount,
      detailsComplete: isComplete && count("entries") === receipt.matchedCount,
      convertedToPdf: receipt.sourceFormat !== ".pdf" && output.mediaType === "application/pdf",
    }) as ResultFileSummary;
    // The hash is stored only now. On a first save, no other file can find this one as a source
    // while its entries are still being written in chunks.
    this.#run(
      "UPDATE files SET bytes = ?, media = ?, sha = ? WHERE scope = ? AND job = ? AND id = ?",
      output.bytes,
      output.mediaType,
      receipt.sha256,
      ...file,
    );
    this.#writeSummary(scope, job, summary);
    this.#prune();
  }

  /** From the latest copy with the same content, which was made when the engine last ran. */
  #copyDetails(file: readonly [string, string, string], sha256: string): ResultFileSummary | undefined {
    const [scope, job, id] = file;
    // The search stays within the scope and skips the file itself. Only files with stored bytes
    // qualify, and the one updated last wins.
    const [source] = this.#all(
      `SELECT job, id, summary FROM files WHERE scope = ? AND sha = ? AND bytes IS NOT NULL
        AND NOT (job = ? AND id = ?) ORDER BY updated DESC LIMIT 1`,
      scope,
      sha256,
      job,
      id,
    );
    if (!source) return undefined;
    const from = [scope, text(source["job"]), text(source["id"])];
    // Old details are cleared and new ones copied in one transaction, so a failure leaves the
    // former state.
    this.#transaction(() => {
      this.#clearDetails(file);
      this.#run(
        `INSERT INTO entries SELECT scope, ?, ?, ordinal, keyword, original, replacement, location
          FROM entries ${IN_FILE}`,
        job,
        id,
        ...from,
      );
      // Checks are listed by rowid, so they are inserted in the order of the source. Their ids
      // stay the same, too.
      this.#run(
        `INSERT INTO checks SELECT scope, ?, ?, id, reason, location, original, replacement
          FROM checks ${IN_FILE} ORDER BY rowid`,
        job,
        id,
        ...from,
      );
    });
    return JSON.parse(text(source["summary"])) as ResultFileSummary;
  }

  /**
   * Entries are keyed by file and ordinal, so a second save of a file would fail on leftovers of
   * the first.
   */
  #clearDetails(file: readonly [string, string, string]): void {
    this.#run(`DELETE FROM entries ${IN_FILE}`, ...file);
    this.#run(`DELETE FROM checks ${IN_FILE}`, ...file);
  }

  /** There may be tens of thousands; the host does other things in between. */
  async #insertDetails(
    file: readonly [string, string, string],
    details: PrivateResultDetails,
  ): Promise<void> {
    const insert = this.#database.prepare("INSERT INTO entries VALUES (?, ?, ?, ?, ?, ?, ?, ?)");
    this.#clearDetails(file);
    try {
      for (let start = 0; start < details.entries.length; start += CHUNK) {
        // The pause lies between two transactions, so none is open while other code uses the
        // database. 2,500 entries make three transactions and two pauses.
        if (start > 0) await nextTurn();
        this.#transaction(() => {
          for (const [position, entry] of details.entries.slice(start, start + CHUNK).entries()) {
            const { original, replacement, location, review } = entry;
            // Equal pairs of original and replacement share this keyword, which later groups them
            // into one row and serves as its id.
            const keyword = digest([original, replacement]);
            const place = JSON.stringify(locationOf(location));
            insert.run(...file, start + position, keyword, original, replacement, place);
            if (review) this.#check(file, "recognition", location, entry);
          }
        });
      }
    } catch (failure) {
      // The rollback undoes only the current chunk. Earlier ones are committed already and would
      // remain as a partial list.
      this.#clearDetails(file);
      throw failure;
    }
  }

  #addNotices(
    file: readonly [string, string, string],
    mediaType: string,
    warnings: readonly string[],
  ): ResultFileSummary["notices"] {
    const whole = mediaType.startsWith("image/") ? "image" : "document";
    const reasons = warnings.map((warning) => NOTICES.get(warning)).filter((reason) => reason !== undefined);
    for (const reason of reasons) {
      // Warnings name no place, so the check points at the whole: metadata, the document or, for
      // the other reasons, the image if the copy is one.
      const part = reason === "metadata" ? "metadata" : reason === "coverage" ? "document" : whole;
      this.#check(file, reason, { part, index: 1 });
    }
    // Read from the table, not from `warnings`, so that reasons from issues and copied checks are
    // included. That is why issues must be added before this runs.
    const listed = this.#all(
      `SELECT DISTINCT reason FROM checks ${IN_FILE} AND reason <> 'recognition' ORDER BY reason`,
      ...file,
    );
    return listed.map(({ reason }) => reason) as ResultFileSummary["notices"];
  }

  #check(
    file: readonly [string, string, string],
    reason: ResultCheckReason,
    location: DesensitizationLocation,
    entry?: Entry,
  ): void {
    const place = locationOf(location);
    const texts = [entry?.original ?? null, entry?.replacement ?? null] as const;
    this.#run(
      "INSERT OR IGNORE INTO checks VALUES (?, ?, ?, ?, ?, ?, ?, ?)",
      ...file,
      digest([reason, place, ...texts]),
      reason,
      JSON.stringify(place),
      ...texts,
    );
  }

  query(scope: string, job: string, query: DesensitizationResultQuery): DesensitizationResultPage {
    this.#prune();
    const { section, fileId, replacementId, page = 1, pageSize = 10 } = query;
    // Queries are checked at run time, whatever their declared type says. Only the listed page
    // sizes are accepted, which also bounds how much one answer holds.
    const isValid =
      isOneOf(section, resultSections) &&
      isCount(page) &&
      page >= 1 &&
      (resultPageSizes as readonly unknown[]).includes(pageSize);
    if (!isValid) refuse();
    const rows = this.#section(scope, job, query);
    // Sections other than "files" need a known file, and this is tested before their SQL runs. For
    // "files", an unknown job just gives an empty page.
    if (section !== "files") {
      this.#summary(scope, job, isString(fileId) ? fileId : refuse());
      if (section === "locations" && !isString(replacementId)) refuse();
    }
    const total = Number(
      this.#all(`SELECT COUNT(*) AS count FROM (${rows.sql})`, ...rows.values)[0]?.["count"],
    );
    // A page past the end becomes the last one: 12 rows at 10 a page give 2 pages, so page 99 is
    // served as 2 with offset 10. Without rows it is page 1.
    const served = Math.min(page, Math.max(1, Math.ceil(total / pageSize)));
    const found = this.#all(
      `${rows.sql} ORDER BY ${rows.order} LIMIT ? OFFSET ?`,
      ...rows.values,
      pageSize,
      (served - 1) * pageSize,
    );
    // All four lists are present in each answer, but only the requested one is filled.
    const lists = { files: [], replacements: [], checks: [], locations: [] };
    const start = (served - 1) * pageSize;
    return {
      total,
      page: served,
      pageSize,
      ...lists,
      [section]: found.map((row, index) => rows.read(row, start + index)),
    };
  }

  /**
   * The SQL consists of fixed text, with the caller's values bound separately. Each `order` names
   * a column that its query selects, and `read` turns a row into what the page gets.
   */
  #section(scope: string, job: string, { section, fileId, replacementId }: DesensitizationResultQuery) {
    const file = [scope, job, String(fileId)];
    switch (section) {
      case "files":
        return {
          sql: "SELECT summary, ordinal FROM files WHERE scope = ? AND job = ?",
          values: [scope, job],
          order: "ordinal",
          read: ({ summary }: Row): unknown => JSON.parse(text(summary)),
        };
      // Rows with one keyword have equal texts, so it doesn't matter which of them supplies
      // `original` and `replacement`. Groups are sorted by their first appearance in the file.
      case "replacements":
        return {
          sql: `SELECT keyword, original, replacement, COUNT(*) AS count, MIN(ordinal) AS first
            FROM entries ${IN_FILE} GROUP BY keyword`,
          values: file,
          order: "first",
          read: ({ keyword, original, replacement, count }: Row) => ({
            id: keyword,
            original,
            replacement,
            count,
          }),
        };
      case "checks":
        return {
          sql: `SELECT rowid AS place, id, reason, location, original, replacement FROM checks ${IN_FILE}`,
          values: file,
          order: "place",
          // `position` runs on over the pages: at 10 a page, the second starts with 11. The texts
          // are given only for checks made from an entry.
          read: (row: Row, index: number) => ({
            id: row["id"],
            reason: row["reason"],
            position: index + 1,
            location: shown(row),
            ...(row["original"] !== null && { original: row["original"], replacement: row["replacement"] }),
          }),
        };
      case "locations":
        return {
          sql: `SELECT ordinal, location, replacement FROM entries ${IN_FILE} AND keyword = ?`,
          values: [...file, String(replacementId)],
          order: "ordinal",
          read: shown,
        };
    }
  }

  output(
    scope: string,
    job: string,
    id: string,
  ): Pick<DesensitizationFile, "bytes" | "fileName" | "mediaType"> {
    this.#prune();
    const { outputName = "" } = this.#summary(scope, job, id);
    const [row] = this.#all(
      "SELECT bytes, media FROM files WHERE scope = ? AND job = ? AND id = ?",
      scope,
      job,
      id,
    );
    const bytes = row?.["bytes"];
    // A file without stored bytes, such as a pending one, is known but has nothing to hand out.
    if (!(bytes instanceof Uint8Array)) throw new Error("DESENSITIZATION_JOB_UNAVAILABLE");
    return { fileName: outputName, mediaType: text(row?.["media"]), bytes };
  }

  /** The jobs of which something is left. */
  available(scope: string): ReadonlySet<string> {
    this.#prune();
    return new Set(
      this.#all("SELECT DISTINCT job FROM files WHERE scope = ?", scope).map(({ job }) => text(job)),
    );
  }

  /**
   * Entries and checks go with their files through the cascade.
   */
  clear(): void {
    this.#run("DELETE FROM files");
  }

  /**
   * Renewal has to come before the deletion by age, or a job that runs for longer than half an
   * hour would lose its files. The limits on number and size come after it and apply to active
   * jobs as well.
   */
  #prune(): void {
    const now = Date.now();
    for (const { scope, job } of this.#all("SELECT DISTINCT scope, job FROM files")) {
      if (!this.#isActive(text(scope), text(job))) continue;
      this.#run("UPDATE files SET updated = ? WHERE scope = ? AND job = ?", now, text(scope), text(job));
    }
    this.#run("DELETE FROM files WHERE updated < ?", now - KEPT_MS);
    // The rowid decides between files updated in the same millisecond: the one inserted later
    // stays.
    this.#run(
      "DELETE FROM files WHERE rowid NOT IN (SELECT rowid FROM files ORDER BY updated DESC, rowid DESC LIMIT ?)",
      MAX_RESULT_FILES,
    );
    // The oldest file goes first, and the size is measured again after each. The loop ends at the
    // latest when no file is left, as the size is then 0.
    while (Number(this.#all(SIZE)[0]?.["size"]) > MAX_BYTES) {
      this.#run("DELETE FROM files WHERE rowid = (SELECT rowid FROM files ORDER BY updated, rowid LIMIT 1)");
    }
  }
}
