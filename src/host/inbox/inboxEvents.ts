import { DatabaseSync } from "node:sqlite";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { workbenchOwnerKey, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { prepareOnce, type Statements } from "@corvane/node/statements.ts";
import type { WorkbenchInboxEvent } from "../../main/workbench/ports.ts";

const WAITING = 0;
/** A delivered permission request whose outcome is still to come. */
const MARKER = 1;
const REFUSED = -1;
/** The conversation is deleted, whatever else is waiting. */
const DELETION = "DELETION";

// A permission request dies with the runtime that asked, so what is open after a restart is cancelled.
const OPEN_SQL = `
  PRAGMA secure_delete = ON;
  CREATE TABLE IF NOT EXISTS events (
    owner TEXT NOT NULL,
    session TEXT NOT NULL,
    kind TEXT NOT NULL,
    event_key TEXT NOT NULL,
    state TEXT NOT NULL,
    title TEXT,
    acknowledged INTEGER NOT NULL DEFAULT 0,
    UNIQUE (owner, session, kind, event_key, state)
  );
  CREATE INDEX IF NOT EXISTS events_pending ON events (owner, acknowledged);
  INSERT OR IGNORE INTO events (owner, session, kind, event_key, state, title)
    SELECT owner, session, kind, event_key, 'CANCELLED', title FROM events AS request
    WHERE kind IN ('AUTHORIZATION', 'COMPANION_AUTHORIZATION') AND state = 'PENDING' AND NOT EXISTS (
      SELECT 1 FROM events AS outcome
      WHERE (outcome.owner, outcome.session, outcome.kind, outcome.event_key)
          = (request.owner, request.session, request.kind, request.event_key)
        AND outcome.state IN ('HANDLED', 'CANCELLED'))
    ORDER BY rowid`;

type Send = (owner: WorkbenchOwnerScope, event: WorkbenchInboxEvent) => Promise<void>;
type Withdraw = (owner: WorkbenchOwnerScope, sessionId: string) => Promise<void>;
type WaitingRow = Omit<WorkbenchInboxEvent, "sessionTitle" | "kind"> & {
  kind: WorkbenchInboxEvent["kind"] | typeof DELETION;
  id: number;
  title: string | null;
};

/** The outbox of the workbench's inbox reports. They survive restarts and go out in order, owner by owner. */
export class WorkbenchInboxEvents {
  readonly #file: string;
  readonly #send: Send;
  readonly #withdraw: Withdraw;
  readonly #onFailure: (cause: unknown) => void;
  readonly #drains = new Map<string, Promise<void>>();
  #store: Statements | undefined;

  /** `withdraw` takes a deleted conversation out of what the control plane keeps of it. */
  constructor(file: string, send: Send, withdraw: Withdraw, onFailure: (cause: unknown) => void) {
    this.#file = file;
    this.#send = send;
    this.#withdraw = withdraw;
    this.#onFailure = onFailure;
  }

  /** Never throws, and doesn't wait for the delivery. */
  record(owner: WorkbenchOwnerScope, event: WorkbenchInboxEvent): void {
    const { sessionId, kind, eventKey, state, sessionTitle = null } = event;
    try {
      this.#sql.run`INSERT OR IGNORE INTO events (owner, session, kind, event_key, state, title)
        VALUES (${workbenchOwnerKey(owner)}, ${sessionId}, ${kind}, ${eventKey}, ${state}, ${sessionTitle})`;
      void this.flush(owner);
    } catch (failure) {
      this.#onFailure(failure);
    }
  }

  /** Its events still go out, so that none stays open in the inbox. Never throws. */
  forgetSession(owner: WorkbenchOwnerScope, sessionId: string): void {
    const key = workbenchOwnerKey(owner);
    try {
      this.#sql.run`UPDATE events SET title = NULL WHERE owner = ${key} AND session = ${sessionId}`;
      this.#sql.run`INSERT OR IGNORE INTO events (owner, session, kind, event_key, state)
        VALUES (${key}, ${sessionId}, ${DELETION}, '', 'COMPLETED')`;
      void this.flush(owner);
    } catch (failure) {
      this.#onFailure(failure);
    }
  }

  /** For a deleted owner, whose inbox is gone, too. */
  forgetOwner(owner: WorkbenchOwnerScope): void {
    this.#sql.run`DELETE FROM events WHERE owner = ${workbenchOwnerKey(owner)}`;
  }

  /** Resolves when the owner's events are delivered or one has failed; never rejects. */
  flush(owner: WorkbenchOwnerScope): Promise<void> {
    const key = workbenchOwnerKey(owner);
    const drain = this.#drains.get(key) ?? Promise.resolve().then(() => this.#drain(owner, key));
    this.#drains.set(key, drain);
    return drain;
  }

  get #sql(): Statements {
    if (this.#store) return this.#store;
    const database = new DatabaseSync(this.#file);
    try {
      database.exec(OPEN_SQL);
    } catch (failure) {
      database.close();
      throw failure;
    }
    return (this.#store = prepareOnce(database));
  }

  async #drain(owner: WorkbenchOwnerScope, key: string): Promise<void> {
    try {
      for (let row = this.#oldest(key); row; row = this.#oldest(key)) await this.#deliver(owner, key, row);
    } catch (failure) {
      this.#onFailure(failure);
    } finally {
      // In the same step as the last read, so that no event recorded in between is left waiting.
      this.#drains.delete(key);
    }
  }

  #oldest(key: string): WaitingRow | undefined {
    return this.#sql.get`SELECT rowid AS id, session AS sessionId, kind, event_key AS eventKey, state, title
      FROM events WHERE owner = ${key} AND acknowledged = ${WAITING} ORDER BY rowid LIMIT 1` as
      | WaitingRow
      | undefined;
  }

  async #deliver(
    owner: WorkbenchOwnerScope,
    key: string,
    { id, title, kind, ...rest }: WaitingRow,
  ): Promise<void> {
    const sql = this.#sql;
    if (kind === DELETION) {
      await this.#withdraw(owner, rest.sessionId);
      sql.run`DELETE FROM events WHERE rowid = ${id}`;
      return;
    }
    const event = { ...rest, kind };
    try {
      await this.#send(owner, title === null ? event : { ...event, sessionTitle: title });
    } catch (failure) {
      if (failureField(failure, "code") !== "NOTIFICATION_EVENT_INVALID") throw failure;
      sql.run`UPDATE events SET acknowledged = ${REFUSED} WHERE rowid = ${id}`;
      return this.#onFailure(failure);
    }
    if (event.kind.endsWith("AUTHORIZATION") && event.state === "PENDING") {
      sql.run`UPDATE events SET acknowledged = ${MARKER} WHERE rowid = ${id}`;
    } else {
      sql.run`DELETE FROM events WHERE rowid = ${id} OR (owner = ${key} AND session = ${event.sessionId}
        AND kind = ${event.kind} AND event_key = ${event.eventKey} AND acknowledged = ${MARKER})`;
    }
  }
}
