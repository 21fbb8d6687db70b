/*
 * Keeps a SQLite history of when each owner's personal skills were observed and last used, and
 * switches off those idle for over seven days. `observe` matches the rows to the catalogue, `run`
 * records uses, `page` lists idle skills with a selection token, and `close` accepts that token
 * only while the history is unchanged. Rows outlast the process, but tokens, counters and flags
 * live in memory per scope, so a restart voids earlier selections.
 */
import { createHmac, randomUUID } from "node:crypto";
import { mkdirSync } from "node:fs";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import {
  SKILL_CLEANUP_PAGE_SIZES,
  type SkillCleanupPage,
  type SkillCleanupQuery,
  type SkillCleanupResult,
  type SkillCleanupSelection,
} from "@corvane/client-sdk/skills/pageModels.ts";
import { prepareOnce, type Statements } from "@corvane/node/statements.ts";
import { eraseDeleted } from "../files/eraseDeleted.ts";
import type { DisableSkills, ObservedSkill, SkillActivity, SkillVersion } from "../../main/skills/ports.ts";

const IDLE_MS = 7 * 24 * 60 * 60 * 1000;
const CHANGED = "DESKTOP_SKILL_CLEANUP_CHANGED";

/** Normal synchronisation in WAL mode: a use is recorded on the event loop, and losing the last one is harmless. */
const SCHEMA = `
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = NORMAL;
  CREATE TABLE IF NOT EXISTS skill_activity (
    scope TEXT NOT NULL,
    id TEXT NOT NULL,
    name TEXT NOT NULL,
    version INTEGER NOT NULL,
    observed INTEGER NOT NULL,
    used INTEGER,
    PRIMARY KEY (scope, id)
  );
  CREATE TEMP TABLE catalog_ids (id TEXT PRIMARY KEY)`;

interface ScopeState {
  readonly key: string;
  /** Replaced whenever the rows change, which invalidates every selection made before. */
  changeToken: string;
  /**
   * Set by a successful `observe` and cleared by a partial cleanup; until then the catalogue size
   * is unknown.
   */
  isInitialized: boolean;
  /** A write has failed, so the history is incomplete. */
  isUnreliable: boolean;
  /**
   * A use is recorded only after its action ends, so cleanup must refuse while this is above zero.
   */
  usesInFlight: number;
  closing: Promise<unknown> | undefined;
}

/**
 * Keying the hash with `changeToken` ties a selection to both its evaluation time and the current
 * rows, without storing the selections handed out.
 */
const selectionToken = ({ changeToken }: ScopeState, evaluatedAt: string) =>
  createHmac("sha256", changeToken).update(evaluatedAt).digest("hex");

const isoTime = (time: unknown) => new Date(time as number).toISOString();

export class SkillActivityStore implements SkillActivity {
  readonly #path: string;
  readonly #now: () => number;
  readonly #scopes = new Map<string, ScopeState>();
  #statements: Statements | undefined;

  constructor(file: string, now: () => number = Date.now) {
    this.#path = file;
    this.#now = now;
  }

  observeCatalog(scope: WorkbenchOwnerScope, skills: readonly ObservedSkill[]): void {
    try {
      this.observe(scope, skills);
    } catch {
      // The caller is spared the failure; the next successful `observe` rebuilds the scope's rows.
      this.#state(scope).isUnreliable = true;
    }
  }

  observe(scope: WorkbenchOwnerScope, skills: readonly ObservedSkill[]): void {
    const state = this.#state(scope);
    const { key } = state;
    const sql = this.#sql;
    const now = this.#now();
    const changes = this.#transaction(() => {
      // Incomplete history could make a used skill look idle, so the rows are dropped and each
      // skill's idle time starts again from now.
      if (state.isUnreliable) sql.run`DELETE FROM skill_activity WHERE scope = ${key}`;
      // The temporary table lives as long as the connection, so ids from the previous call must go
      // first.
      sql.run`DELETE FROM catalog_ids`;
      let count = 0;
      for (const { id, name, version, layer, ownerActorId, ownerWorkerId, enabled } of skills) {
        // A skill skipped here is missing from `catalog_ids`, so its row is deleted below.
        // Enabling it again later starts a new history.
        if (layer !== "PERSONAL" || ownerActorId !== scope.actorId || ownerWorkerId || !enabled) continue;
        // A duplicate id breaks the primary key, and the whole transaction rolls back.
        sql.run`INSERT INTO catalog_ids VALUES (${id})`;
        // A newer version resets both times. The same or an older version changes nothing and
        // counts as 0, so observing an unchanged catalogue keeps selections valid.
        const upserted = sql.run`INSERT INTO skill_activity VALUES (${key}, ${id}, ${name}, ${version}, ${now}, NULL)
          ON CONFLICT DO UPDATE SET name = excluded.name, version = excluded.version, observed = excluded.observed, used = NULL
          WHERE excluded.version > version`;
        count += Number(upserted.changes);
      }
      const gone = sql.run`DELETE FROM skill_activity WHERE scope = ${key} AND id NOT IN (SELECT id FROM catalog_ids)`;
      return count + Number(gone.changes);
    });
    if (changes > 0 || state.isUnreliable) state.changeToken = randomUUID();
    // Cleared only after the commit, so a failed rebuild is tried again.
    state.isUnreliable = false;
    state.isInitialized = true;
  }

  catalogSize(scope: WorkbenchOwnerScope): number | undefined {
    const { key, isInitialized, isUnreliable } = this.#state(scope);
    if (!isInitialized || isUnreliable) return undefined;
    return Number(
      this.#sql.get`SELECT count(*) AS total FROM skill_activity WHERE scope = ${key}`?.["total"],
    );
  }

  async run<Result extends { readonly name: string }>(
    scope: WorkbenchOwnerScope,
    { id, version }: SkillVersion,
    action: () => Promise<Result>,
  ): Promise<Result> {
    const state = this.#state(scope);
    // Loops because another cleanup may have begun by the time this one resumes. No await
    // separates the last check from the increment, so `close` can't slip in between.
    while (state.closing) await state.closing.catch(() => undefined);
    state.usesInFlight += 1;
    try {
      const result = await action();
      const now = this.#now();
      try {
        // A failed write must not lose the action's result. With version 3 stored, a use of
        // version 4 sets both times to now, another use of 3 moves only `used`, and a use of 2
        // changes nothing.
        this.#sql
          .run`INSERT INTO skill_activity VALUES (${state.key}, ${id}, ${result.name}, ${version}, ${now}, ${now})
          ON CONFLICT DO UPDATE SET used = excluded.used, version = excluded.version,
            observed = iif(version = excluded.version, observed, excluded.observed)
          WHERE excluded.version >= version`;
      } catch {
        state.isUnreliable = true;
      }
      state.changeToken = randomUUID();
      return result;
    } finally {
      state.usesInFlight -= 1;
    }
  }

  page(scope: WorkbenchOwnerScope, query: SkillCleanupQuery, enabledCount: number): SkillCleanupPage {
    const { pageSize } = query;
    if (!Number.isSafeInteger(query.page) || query.page < 1 || !SKILL_CLEANUP_PAGE_SIZES.includes(pageSize)) {
      throw new Error("DESKTOP_SKILL_CLEANUP_QUERY_INVALID");
    }
    const state = this.#state(scope);
    const now = this.#now();
    // `ifnull` is needed because SQLite's `max` of several arguments is null if one of them is.
    // Activity exactly seven days ago is not yet idle.
    const counted = this.#sql.get`SELECT count(*) AS total FROM skill_activity
      WHERE scope = ${state.key} AND max(observed, ifnull(used, observed)) < ${now - IDLE_MS}`;
    const idleCount = Number(counted?.["total"]);
    // Clamps to the last page: 45 idle skills at 20 a page make 3 pages, so a request for page 5
    // returns page 3. With none idle it is page 1.
    const page = Math.min(query.page, Math.max(1, Math.ceil(idleCount / pageSize)));
    // Ordering by `id` as well fixes the order of equal times, so pages don't overlap.
    const rows = this.#sql.all`SELECT *, max(observed, ifnull(used, observed)) AS active FROM skill_activity
      WHERE scope = ${state.key} AND active < ${now - IDLE_MS}
      ORDER BY active, id LIMIT ${pageSize} OFFSET ${(page - 1) * pageSize}`;
    const evaluatedAt = isoTime(now);
    return {
      page,
      pageSize,
      enabledCount,
      idleCount,
      evaluatedAt,
      selectionToken: selectionToken(state, evaluatedAt),
      items: rows.map(({ id, name, version, observed, used }) => ({
        id: id as string,
        name: name as string,
        version: version as number,
        observedAt: isoTime(observed),
        lastUsedAt: used === null ? null : isoTime(used),
      })),
    };
  }

  /** Switches off exactly the skills that were idle at the evaluation that the user saw. */
  async close(
    scope: WorkbenchOwnerScope,
    request: SkillCleanupSelection,
    disable: DisableSkills,
  ): Promise<SkillCleanupResult> {
    const state = this.#state(scope);
    if (state.usesInFlight > 0 || state.closing) throw new Error("DESKTOP_SKILL_CLEANUP_ACTIVE_TASK");
    const evaluatedAt = Date.parse(request.evaluatedAt);
    // An unreadable date parses to NaN, which fails the comparison and so counts as not current.
    const isCurrent =
      request.selectionToken === selectionToken(state, request.evaluatedAt) && evaluatedAt <= this.#now();
    if (state.isUnreliable || !isCurrent) throw new Error(CHANGED);
    // Uses the cutoff from the user's evaluation, not the present time, and takes the idle skills
    // of all pages, not just the one shown.
    const candidates = this.#sql.all`SELECT id, version FROM skill_activity
      WHERE scope = ${state.key} AND max(observed, ifnull(used, observed)) < ${evaluatedAt - IDLE_MS} ORDER BY id`.map(
      ({ id, version }) => ({ id: id as string, version: version as number }),
    );
    if (candidates.length === 0) throw new Error(CHANGED);
    const closing = this.#disable(state, candidates, disable).finally(() => (state.closing = undefined));
    // There is no await between the check of `closing` and this line, so two cleanups can't both
    // start.
    state.closing = closing;
    return closing;
  }

  /** For a deleted owner. */
  forget(scope: WorkbenchOwnerScope): void {
    const { run, db } = this.#sql;
    run`DELETE FROM skill_activity WHERE scope = ${this.#state(scope).key}`;
    eraseDeleted(db);
  }

  /**
   * A later call reopens the database through `#sql`.
   */
  dispose(): void {
    this.#statements?.db.close();
    this.#statements = undefined;
  }

  async #disable(state: ScopeState, candidates: readonly SkillVersion[], disable: DisableSkills) {
    // If `disable` rejects, the rows and the token stay as they were.
    const disabled = new Set((await disable(candidates)).disabledIds);
    state.changeToken = randomUUID();
    // After a partial result, `catalogSize` returns undefined until the catalogue is observed
    // again.
    if (disabled.size < candidates.length) state.isInitialized = false;
    this.#transaction(() => {
      // Skills that weren't disabled keep their rows. With 5 candidates and 3 disabled, the result
      // is 3 disabled and 2 retained.
      for (const { id, version } of candidates.filter((each) => disabled.has(each.id))) {
        this.#sql
          .run`DELETE FROM skill_activity WHERE scope = ${state.key} AND id = ${id} AND version = ${version}`;
      }
    });
    return { disabledCount: disabled.size, retainedCount: candidates.length - disabled.size };
  }

  #state({ tenantId, workspaceId, actorId }: WorkbenchOwnerScope): ScopeState {
    // Encoding the ids as a JSON array keeps their boundaries, so different triples can't produce
    // the same key.
    const key = JSON.stringify([tenantId, workspaceId, actorId]);
    const state = this.#scopes.get(key) ?? {
      key,
      changeToken: randomUUID(),
      isInitialized: false,
      isUnreliable: false,
      usesInFlight: 0,
      closing: undefined,
    };
    this.#scopes.set(key, state);
    return state;
  }

  /**
   * Opens the database on first use. If the schema fails, `#statements` stays unset and the next
   * access tries again.
   */
  get #sql(): Statements {
    if (this.#statements) return this.#statements;
    if (this.#path !== ":memory:") mkdirSync(path.dirname(this.#path), { recursive: true, mode: 0o700 });
    const database = new DatabaseSync(this.#path);
    try {
      database.exec(SCHEMA);
    } catch (failure) {
      database.close();
      throw failure;
    }
    return (this.#statements = prepareOnce(database));
  }

  /**
   * `work` must be synchronous, since a returned promise would be committed before it settled.
   * Calls can't be nested, because SQLite refuses a second `BEGIN`.
   */
  #transaction<Result>(work: () => Result): Result {
    const { db } = this.#sql;
    db.exec("BEGIN");
    try {
      const result = work();
      db.exec("COMMIT");
      return result;
    } catch (failure) {
      // SQLite ends the transaction itself on some errors, and a `ROLLBACK` after that would throw
      // and hide the original failure.
      if (db.isTransaction) db.exec("ROLLBACK");
      throw failure;
    }
  }
}
