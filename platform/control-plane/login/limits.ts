import { hash } from "node:crypto";
import { ApiError, type ControlPlane } from "../module.ts";

/** How often something may be tried. Restarts don't reset it, and it opens again by itself. */
export interface Limit {
  readonly name: string;
  readonly maximum: number;
  /** From the first try on. */
  readonly withinMs: number;
  readonly code: string;
}

export const rateLimit = (name: string, maximum: number, withinMs: number): Limit => ({
  name,
  maximum,
  withinMs,
  code: "IDENTITY_RATE_LIMITED",
});

/** Subjects are kept as hashes: what people type as their name is at times their password. */
export const limitMigration = `
  CREATE TABLE login_limits (
    subject TEXT PRIMARY KEY,
    tries INTEGER NOT NULL,
    ends_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX login_limits_by_end ON login_limits (ends_at)`;

const subjectOf = ({ name }: Limit, subject: string) => hash("sha256", `${name}:${subject}`);

/** Returns the number of attempts so far; throws when the limit is reached. */
export function requireAttemptsLeft({ sql, now }: ControlPlane, limit: Limit, subject: string): number {
  const row = sql.get`SELECT tries, ends_at FROM login_limits
    WHERE subject = ${subjectOf(limit, subject)} AND ends_at > ${now()}`;
  const attempts = Number(row?.["tries"] ?? 0);
  if (attempts < limit.maximum) return attempts;
  throw new ApiError(429, limit.code, { retryAt: new Date(Number(row?.["ends_at"])).toISOString() });
}

/** Counts an attempt before its outcome is known, so that concurrent attempts cannot exceed the limit. */
export function countAttempt(plane: ControlPlane, limit: Limit, subject: string): void {
  const { sql, now, transaction } = plane;
  transaction(() => {
    requireAttemptsLeft(plane, limit, subject);
    sql.run`DELETE FROM login_limits WHERE ends_at <= ${now()}`;
    sql.run`INSERT INTO login_limits VALUES (${subjectOf(limit, subject)}, 1, ${now() + limit.withinMs})
      ON CONFLICT DO UPDATE SET tries = tries + 1`;
  });
}

export function resetAttempts({ sql }: ControlPlane, limit: Limit, subject: string): void {
  sql.run`DELETE FROM login_limits WHERE subject = ${subjectOf(limit, subject)}`;
}
