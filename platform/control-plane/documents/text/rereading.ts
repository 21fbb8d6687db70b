/*
 * Works through a queue table that names stored documents whose text has to be read again. The
 * migrations create that table and fill it, for all documents or by media type, and a queued row
 * goes away with its record. `resume` starts a background loop that takes one document, hands it
 * to the `read` callback and then deletes its row. `stop` aborts the loop and waits for it, so a
 * document interrupted midway stays queued for a later `Rereader`.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { DOCX_MEDIA_TYPE, XLSX_MEDIA_TYPE } from "@corvane/client-sdk/files/documentPreview.ts";
import type { ControlPlane } from "../../module.ts";
import { allRows, fragment, runStatement, sqlName } from "../../storage/fragments.ts";
import type { RecordMetadata } from "../../storage/records.ts";

const queueOf = (records: string) => `${records}_to_read_again`;

/** Migrations for stored documents whose files are now read in another way than when they came. */
export const rereadingMigrations = (records: string) => ({
  createQueue: `
    CREATE TABLE "${queueOf(records)}" (
      workspace_id TEXT NOT NULL,
      id TEXT NOT NULL,
      PRIMARY KEY (workspace_id, id),
      FOREIGN KEY (workspace_id, id) REFERENCES "${records}" (workspace_id, id) ON DELETE CASCADE
    ) STRICT, WITHOUT ROWID`,
  /** One more of these, under a name of its own, has every document read once more. */
  readAllAgain: `INSERT OR IGNORE INTO "${queueOf(records)}" SELECT workspace_id, id FROM "${records}"`,
  readWorkbooksAgain: `
    INSERT OR IGNORE INTO "${queueOf(records)}" SELECT workspace_id, id FROM "${records}"
    WHERE data ->> '$.mediaType' = '${XLSX_MEDIA_TYPE}'`,
  readOfficeTablesAgain: `
    INSERT OR IGNORE INTO "${queueOf(records)}" SELECT workspace_id, id FROM "${records}"
    WHERE data ->> '$.mediaType' IN ('${XLSX_MEDIA_TYPE}', '${DOCX_MEDIA_TYPE}')`,
  readListsAgain: `
    INSERT OR IGNORE INTO "${queueOf(records)}" SELECT workspace_id, id FROM "${records}"
    WHERE data ->> '$.mediaType' = 'text/csv'`,
  readPdfsAgain: `
    INSERT OR IGNORE INTO "${queueOf(records)}" SELECT workspace_id, id FROM "${records}"
    WHERE data ->> '$.mediaType' = 'application/pdf'`,
});

/** Reads queued documents again, one after the other beside the day's work. Until then their old text is found. */
export class Rereader<Stored extends RecordMetadata> {
  readonly #plane: ControlPlane;
  readonly #records: string;
  readonly #read: (document: Stored, signal: AbortSignal) => Promise<void>;
  /**
   * Aborted once and never renewed: after `stop`, a further `resume` reads nothing.
   */
  readonly #stopping = new AbortController();
  /**
   * Set while a loop runs, so that another `resume` meanwhile does not start a second one.
   */
  #running: Promise<void> | undefined;

  constructor(
    plane: ControlPlane,
    records: string,
    read: (document: Stored, signal: AbortSignal) => Promise<void>,
  ) {
    this.#plane = plane;
    this.#records = records;
    this.#read = read;
  }

  resume(): void {
    // The reset in `finally` comes in a later microtask even if the queue is empty, so it cannot
    // run before this assignment. If a query fails, the loop ends with its rows still queued, and
    // the next `resume` tries again.
    this.#running ??= this.#run()
      .catch((failure: unknown) => console.error("[control-plane] Reading documents again failed.", failure))
      .finally(() => (this.#running = undefined));
  }

  async stop(): Promise<void> {
    this.#stopping.abort();
    await this.#running;
  }

  async #run(): Promise<void> {
    const { signal } = this.#stopping;
    const [records, queue] = [sqlName(this.#records), sqlName(queueOf(this.#records))];
    while (!signal.aborted) {
      // Asked anew for each document, so that it gets the record as it is now, and none that was
      // deleted during the last read.
      const [row] = allRows(
        this.#plane,
        fragment`SELECT data FROM ${queue} JOIN ${records} USING (workspace_id, id) LIMIT 1`,
      );
      if (!row) return;
      const document = JSON.parse(row["data"] as string) as Stored;
      try {
        // oxlint-disable-next-line no-await-in-loop -- one at a time leaves the computer usable
        await this.#read(document, signal);
      } catch (failure) {
        // A failed document is still taken off the queue below. Left there, it could be selected
        // again and again and hold up the rest.
        console.error("[control-plane] A document could not be read again.", failure);
      }
      // The read may have been cut short by the abort, so its row has to stay.
      if (signal.aborted) return;
      runStatement(
        this.#plane,
        fragment`DELETE FROM ${queue} WHERE workspace_id = ${document.workspaceId} AND id = ${document.id}`,
      );
      // oxlint-disable-next-line no-await-in-loop -- requests come first
      await nextTurn();
    }
  }
}
