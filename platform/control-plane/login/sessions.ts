import { randomUUID } from "node:crypto";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { DELETED } from "@corvane/client-sdk/identity/deletion.ts";
import { CLIENT_TOKEN_PREFIX, REFRESH_TOKEN_PREFIX } from "@corvane/client-sdk/text/redaction.ts";
import { ApiError, type Caller, type ControlPlane, type Principal } from "../module.ts";
import { serviceKey } from "../services.ts";
import { hashOf, newToken } from "./secrets.ts";

/**
 * A login session has pairs of tokens, of which only the hashes are stored. Each refresh issues a new pair.
 * Its response may get lost, so the old refresh token stays valid until a token of a new pair has been used.
 * An older refresh token is then rejected. Within a grace period it may be a delayed first attempt whose retry
 * has succeeded; after that it is a sign of theft, and ends the session.
 */
export const sessionMigration = `
  CREATE TABLE login_sessions (
    id TEXT PRIMARY KEY,
    actor_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    version INTEGER NOT NULL,
    created_at INTEGER NOT NULL,
    desktop_bound_at INTEGER
  ) STRICT;
  CREATE INDEX login_sessions_of_account ON login_sessions (actor_id);
  CREATE TABLE login_tokens (
    access_hash TEXT PRIMARY KEY,
    refresh_hash TEXT NOT NULL UNIQUE,
    session_id TEXT NOT NULL REFERENCES login_sessions ON DELETE CASCADE,
    state TEXT NOT NULL CHECK (state IN ('ISSUED', 'USED', 'REPLACED')),
    access_expires_at INTEGER NOT NULL,
    refresh_expires_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX login_tokens_of_session ON login_tokens (session_id);
  CREATE INDEX login_tokens_by_end ON login_tokens (refresh_expires_at)`;

export const replacedAtMigration = "ALTER TABLE login_tokens ADD COLUMN replaced_at INTEGER";

/** The refresh tokens of deleted accounts, whose other desktops still come with them. */
export const deletedLoginsMigration = `
  CREATE TABLE deleted_logins (refresh_hash TEXT PRIMARY KEY, expires_at INTEGER NOT NULL) STRICT, WITHOUT ROWID`;

/** Whether the login is one of the desktop that belongs to this control plane. */
export const ownDesktopMigration =
  "ALTER TABLE login_sessions ADD COLUMN own_desktop INTEGER NOT NULL DEFAULT 0";

/** Modules that issue credentials of their own provide the function that revokes an account's. */
export const credentialRevokers = serviceKey<(actorId: string) => void>("credential revokers");

const REUSE_GRACE_MS = 60_000;
const ACCESS_MS = 15 * 60_000;
const REFRESH_MS = 30 * 24 * 60 * 60_000;

function issueTokens(plane: ControlPlane, sessionId: string, actorId: string, version: number): LoginSession {
  const { sql, now } = plane;
  const accessToken = newToken(CLIENT_TOKEN_PREFIX);
  const refreshToken = newToken(REFRESH_TOKEN_PREFIX);
  const accessExpiresAt = now() + ACCESS_MS;
  const refreshExpiresAt = now() + REFRESH_MS;
  sql.run`INSERT INTO login_tokens
    VALUES (${hashOf(accessToken)}, ${hashOf(refreshToken)}, ${sessionId}, 'ISSUED', ${accessExpiresAt}, ${refreshExpiresAt}, NULL)`;
  return {
    sessionId,
    actorId,
    accessToken,
    refreshToken,
    accessExpiresAt: new Date(accessExpiresAt).toISOString(),
    refreshExpiresAt: new Date(refreshExpiresAt).toISOString(),
    version,
  };
}

/** Whoever opens one without a request has the control plane itself in hand. */
export function openLoginSession(
  plane: ControlPlane,
  actorId: string,
  { isOwnDesktop = false }: Pick<Caller, "isOwnDesktop"> = { isOwnDesktop: true },
): LoginSession {
  const { sql, now, transaction } = plane;
  const sessionId = randomUUID();
  return transaction(() => {
    sql.run`DELETE FROM login_tokens WHERE refresh_expires_at <= ${now()}`;
    sql.run`DELETE FROM deleted_logins WHERE expires_at <= ${now()}`;
    sql.run`DELETE FROM login_sessions WHERE id NOT IN (SELECT session_id FROM login_tokens)`;
    sql.run`INSERT INTO login_sessions VALUES (${sessionId}, ${actorId}, 1, ${now()}, NULL, ${Number(isOwnDesktop)})`;
    return issueTokens(plane, sessionId, actorId, 1);
  });
}

/** From now on the session is that of a desktop, which says so each time it starts. */
export function bindToDesktop(
  { sql, now }: ControlPlane,
  { sessionId, isOwnDesktop = false }: Pick<Caller, "sessionId" | "isOwnDesktop">,
): void {
  sql.run`UPDATE login_sessions
    SET desktop_bound_at = ${now()}, own_desktop = max(own_desktop, ${Number(isOwnDesktop)})
    WHERE id = ${sessionId}`;
}

export const isOfOwnDesktop = ({ sql }: ControlPlane, { sessionId }: Principal): boolean =>
  sql.get`SELECT 1 FROM login_sessions WHERE id = ${sessionId} AND own_desktop = 1` !== undefined;

export const isLoginSessionOpen = ({ sql }: ControlPlane, sessionId: string): boolean =>
  sql.get`SELECT 1 FROM login_sessions WHERE id = ${sessionId}` !== undefined;

/** Whether the account is signed in on a desktop besides these. */
export const hasOtherDesktop = (
  { sql }: ControlPlane,
  actorId: string,
  sessionIds: readonly string[],
): boolean =>
  sql.get`SELECT 1 FROM login_sessions WHERE actor_id = ${actorId} AND desktop_bound_at IS NOT NULL
    AND id NOT IN (SELECT value FROM json_each(${JSON.stringify(sessionIds)}))` !== undefined;

export function endLoginSession({ sql }: ControlPlane, sessionId: string): void {
  sql.run`DELETE FROM login_sessions WHERE id = ${sessionId}`;
}

export function endOtherLoginSessions({ sql }: ControlPlane, actorId: string, keptSessionId: string): void {
  sql.run`DELETE FROM login_sessions WHERE actor_id = ${actorId} AND id <> ${keptSessionId}`;
}

/** Ends all sessions of the account and revokes every other credential that it has issued. */
export function revokeCredentials(plane: ControlPlane, actorId: string): void {
  plane.sql.run`DELETE FROM login_sessions WHERE actor_id = ${actorId}`;
  for (const revoke of plane.services(credentialRevokers)) revoke(actorId);
}

/** Call it before the account goes: whoever comes with one of its logins can then be told. */
export function rememberDeletedLogins({ sql }: ControlPlane, actorId: string): void {
  sql.run`INSERT OR IGNORE INTO deleted_logins
    SELECT refresh_hash, refresh_expires_at FROM login_tokens JOIN login_sessions ON id = session_id
    WHERE actor_id = ${actorId}`;
}

/** The client has these tokens, so it got no others since the last ones. */
function settle({ sql, now }: ControlPlane, sessionId: string, accessHash: string): void {
  sql.run`UPDATE login_tokens SET
      state = iif(access_hash = ${accessHash}, 'USED', 'REPLACED'),
      replaced_at = iif(access_hash = ${accessHash}, NULL, ${now()}),
      access_expires_at = iif(access_hash <> ${accessHash} AND state = 'ISSUED', 0, access_expires_at)
    WHERE session_id = ${sessionId} AND state <> 'REPLACED'`;
}

/** Signing out is allowed with an expired token. */
export function callerOf(plane: ControlPlane, accessToken: string, mayBeOld: boolean): Principal | undefined {
  const accessHash = hashOf(accessToken);
  const row = plane.sql.get`SELECT session_id, actor_id, state, access_expires_at
    FROM login_tokens JOIN login_sessions ON id = session_id WHERE access_hash = ${accessHash}`;
  if (!row || ((row["access_expires_at"] as number) <= plane.now() && !mayBeOld)) return undefined;
  const sessionId = row["session_id"] as string;
  if (row["state"] === "ISSUED") settle(plane, sessionId, accessHash);
  return { actorId: row["actor_id"] as string, sessionId };
}

export function refreshLoginSession(plane: ControlPlane, refreshToken: string): LoginSession {
  const { sql, now, transaction } = plane;
  const next = transaction(() => {
    const row = sql.get`SELECT access_hash, session_id, actor_id, version, state, replaced_at
      FROM login_tokens JOIN login_sessions ON id = session_id
      WHERE refresh_hash = ${hashOf(refreshToken)} AND refresh_expires_at > ${now()}`;
    if (!row) return undefined;
    const sessionId = row["session_id"] as string;
    if (row["state"] === "REPLACED") {
      if (Number(row["replaced_at"]) + REUSE_GRACE_MS <= now()) endLoginSession(plane, sessionId);
      return undefined;
    }
    if (row["state"] === "ISSUED") settle(plane, sessionId, row["access_hash"] as string);
    const version = (row["version"] as number) + 1;
    sql.run`UPDATE login_sessions SET version = ${version} WHERE id = ${sessionId}`;
    return issueTokens(plane, sessionId, row["actor_id"] as string, version);
  });
  if (next) return next;
  const isDeleted = sql.get`SELECT 1 FROM deleted_logins WHERE refresh_hash = ${hashOf(refreshToken)}`;
  throw new ApiError(401, "IDENTITY_TOKEN_INVALID", isDeleted && DELETED);
}
