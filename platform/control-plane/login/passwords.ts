/*
 * Sets the rules for new passwords and keeps one hash for each account. newPasswordHash checks and
 * hashes without touching the database, setPassword stores the result, and checkPassword compares
 * against it. Hashing is asynchronous and storing is not, so a caller can hash first and store
 * within a transaction.
 */
import { productPasswordTooLong } from "@corvane/client-sdk/identity/passwordLength.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import type { Account } from "./accounts.ts";
import { hashPassword, isPassword } from "./passwordHash.ts";

export const passwordMigration = `
  CREATE TABLE passwords (
    actor_id TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
    hash TEXT NOT NULL,
    must_change INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID`;

export const PASSWORD_MINIMUM_LENGTH = 8;

/** The most commonly guessed words, with any digits and symbols around them. */
const COMMON_WORDS = ["password", "passwort", "qwerty", "welcome", "letmein", "iloveyou", "admin", "corvane"];
/**
 * A password is refused if it lies within one of these as a whole, as "Asdfghjk" does once
 * lowered. Digits run both ways.
 */
const RUNS = "0123456789012345678909876543210987654321 abcdefghijklmnopqrstuvwxyz qwertyuiopasdfghjklzxcvbnm";

function isEasyToGuess(password: string, email: string): boolean {
  const text = password.toLowerCase();
  // "Welcome2024!" leaves "welcome", which is refused. A password without letters leaves nothing,
  // and must not match an email name without letters.
  const word = text.replaceAll(/[^\p{L}]/gu, "");
  const [name = ""] = email.split("@");
  return (
    new Set(text).size < 4 ||
    RUNS.includes(text) ||
    COMMON_WORDS.includes(word) ||
    text === email ||
    (word !== "" && word === name.replaceAll(/[^\p{L}]/gu, ""))
  );
}

/** Hashes a new password, unless it is too weak. */
export async function newPasswordHash(
  { passwordHashCost }: ControlPlane,
  password: string,
  email: string,
): Promise<string> {
  // The first rule broken decides the code: "abc" is too short before it is easy to guess.
  const code =
    (password.length < PASSWORD_MINIMUM_LENGTH && "IDENTITY_PASSWORD_TOO_SHORT") ||
    (productPasswordTooLong(password) && "IDENTITY_PASSWORD_TOO_LONG") ||
    (isEasyToGuess(password, email) && "IDENTITY_PASSWORD_POLICY_INVALID");
  if (code) throw new ApiError(400, code);
  return await hashPassword(password, passwordHashCost);
}

/** With `mustChange`, the owner chooses another one at the next login. */
export function setPassword({ sql }: ControlPlane, actorId: string, hash: string, mustChange = false): void {
  // Replaces the whole row, so an earlier `must_change` doesn't survive.
  sql.run`INSERT OR REPLACE INTO passwords VALUES (${actorId}, ${hash}, ${Number(mustChange)})`;
}

/** Takes as long for an account that isn't there, or that has no password. */
export async function checkPassword(
  { sql, passwordHashCost }: ControlPlane,
  account: Account | undefined,
  password: string,
): Promise<"WRONG" | "RIGHT" | "MUST_CHANGE"> {
  // Without an account the id is NULL, which equals no row; the comparison below still runs, with
  // no hash.
  const stored = sql.get`SELECT hash, must_change FROM passwords WHERE actor_id = ${account?.id ?? null}`;
  if (!(await isPassword(password, stored?.["hash"] as string | undefined, passwordHashCost))) return "WRONG";
  return stored?.["must_change"] === 1 ? "MUST_CHANGE" : "RIGHT";
}
