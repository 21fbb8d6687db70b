import { newId } from "../ids.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { appendEvent, type NewEvent } from "../events/eventLog.ts";
import { removeDeletedContents } from "../storage/deletedContent.ts";
import { rememberDeletedLogins, revokeCredentials } from "./sessions.ts";

/**
 * Whom a login belongs to. Everything else that is known of a person hangs on this record: tables that
 * refer to it with ON DELETE CASCADE are cleared with it.
 */
export const accountMigration = `
  CREATE TABLE accounts (
    id TEXT PRIMARY KEY,
    tenant_id TEXT NOT NULL,
    email TEXT NOT NULL UNIQUE,
    disabled INTEGER NOT NULL DEFAULT 0,
    created_at INTEGER NOT NULL
  ) STRICT`;

/** `managed_by` is the workspace that created the account, until somebody proves that the address is theirs. */
export const loginNameMigration = `
  ALTER TABLE accounts ADD COLUMN login_name TEXT;
  ALTER TABLE accounts ADD COLUMN managed_by TEXT;
  CREATE UNIQUE INDEX accounts_by_login_name ON accounts (login_name)`;

export interface Account {
  /** The actor's id. */
  readonly id: string;
  readonly tenantId: string;
  /** In lower case. */
  readonly email: string;
  readonly isDisabled: boolean;
}

type Row = Readonly<Record<string, unknown>> | undefined;

const accountFrom = (row: Row): Account | undefined =>
  row && {
    id: row["id"] as string,
    tenantId: row["tenant_id"] as string,
    email: row["email"] as string,
    isDisabled: row["disabled"] === 1,
  };

export const findAccount = ({ sql }: ControlPlane, actorId: string): Account | undefined =>
  accountFrom(sql.get`SELECT * FROM accounts WHERE id = ${actorId}`);

export const findAccountByEmail = ({ sql }: ControlPlane, email: string): Account | undefined =>
  accountFrom(sql.get`SELECT * FROM accounts WHERE email = ${email.toLowerCase()}`);

/** By login name or by address. */
export const findAccountByName = (plane: ControlPlane, name: string): Account | undefined =>
  name.includes("@")
    ? findAccountByEmail(plane, name)
    : accountFrom(plane.sql.get`SELECT * FROM accounts WHERE login_name = ${name.toLowerCase()}`);

export function setLoginName(plane: ControlPlane, actorId: string, name: string): void {
  if ((findAccountByName(plane, name)?.id ?? actorId) !== actorId)
    throw new ApiError(409, "IDENTITY_USERNAME_TAKEN");
  plane.sql.run`UPDATE accounts SET login_name = ${name} WHERE id = ${actorId}`;
}

/**
 * For somebody who has proved their address. An administrator who created the account for that address may
 * know its password, so the password and all sessions end.
 */
export function claimAccount(plane: ControlPlane, actorId: string): void {
  plane.transaction(() => {
    const { changes } = plane.sql
      .run`UPDATE accounts SET managed_by = NULL WHERE id = ${actorId} AND managed_by IS NOT NULL`;
    if (changes === 0) return;
    plane.sql.run`DELETE FROM passwords WHERE actor_id = ${actorId}`;
    revokeCredentials(plane, actorId);
  });
}

export function createAccount({ sql, now }: ControlPlane, email: string): Account {
  const account = { id: newId(), tenantId: newId(), email: email.toLowerCase(), isDisabled: false };
  sql.run`INSERT INTO accounts (id, tenant_id, email, created_at)
    VALUES (${account.id}, ${account.tenantId}, ${account.email}, ${now()})`;
  return account;
}

/** Logs an event that only this account sees, in whichever workspace it works. */
export function appendAccountEvent(plane: ControlPlane, actorId: string, event: NewEvent): void {
  const account = findAccount(plane, actorId);
  if (account) appendEvent(plane, { tenantId: account.tenantId, targetUserId: actorId }, event);
}

/** Revokes all of the account's sessions. */
export function disableAccount(plane: ControlPlane, actorId: string): void {
  plane.transaction(() => {
    plane.sql.run`UPDATE accounts SET disabled = 1 WHERE id = ${actorId}`;
    revokeCredentials(plane, actorId);
  });
}

/** The address can be used for a new account. */
export function deleteAccount(plane: ControlPlane, actorId: string): void {
  rememberDeletedLogins(plane, actorId);
  plane.sql.run`DELETE FROM accounts WHERE id = ${actorId}`;
  removeDeletedContents(plane);
}
