import { hash } from "node:crypto";
import { isPromise } from "node:util/types";
import { ApiError, controlPlaneModule, type ControlPlane } from "../module.ts";
import { provide, serviceKey } from "../services.ts";
import { openSecret, sealSecret } from "./sealedSecrets.ts";

/** A closed lid may cut off a response, and the retry comes once it is open again: after the night, or a few days. */
const RETENTION_MS = 7 * 24 * 60 * 60_000;

export interface IdempotentRequest {
  readonly actorId: string;
  /** Keys of different operations don't collide. */
  readonly operation: string;
  readonly key: string;
  /** What a retry must repeat. The same key with other input is a conflict. */
  readonly input: unknown;
  /** Seals the result. The key must then be a random one, as it keeps the input from being guessed. */
  readonly isConfidential?: true | undefined;
}

interface Attempt {
  readonly inputHash: string;
  readonly result: unknown;
}

/** Asynchronous actions that haven't settled. A concurrent retry joins them. */
const runningAttempts = serviceKey<Map<string, Attempt>>("running idempotent requests");

export const idempotency = controlPlaneModule({
  name: "idempotency",
  migrations: {
    "create-idempotency-keys": `
      CREATE TABLE idempotency_keys (
        key_hash TEXT PRIMARY KEY,
        input_hash TEXT NOT NULL,
        result TEXT,
        expires_at INTEGER NOT NULL
      ) STRICT;
      CREATE INDEX idempotency_keys_by_expiry ON idempotency_keys (expires_at)`,
  },
  provides: [provide(runningAttempts, () => new Map())],
});

const sealContext = (keyHash: string) => `idempotency-key:${keyHash}`;

function findAttempt(plane: ControlPlane, keyHash: string, isConfidential = false): Attempt | undefined {
  const { sql, now } = plane;
  const row = sql.get`SELECT input_hash, result FROM idempotency_keys
    WHERE key_hash = ${keyHash} AND expires_at > ${now()}`;
  if (!row) return undefined;
  const { input_hash: inputHash, result } = row as { input_hash: string; result: string | null };
  if (result === null) return { inputHash, result: undefined };
  const json = isConfidential ? openSecret(plane, sealContext(keyHash), result) : result;
  return { inputHash, result: JSON.parse(json) };
}

/**
 * Runs the action once per key and returns its first result to retries; a failure is not remembered. A
 * synchronous action commits together with its key. The result is stored as JSON, so it must hold no secret
 * unless the request is confidential.
 *
 * The server does this for creations and for operations with an `idempotencyKey` argument. Call it for a key
 * in the body.
 */
export function idempotent<Result>(
  plane: ControlPlane,
  request: IdempotentRequest,
  action: () => Result,
): Result {
  const { sql, now } = plane;
  const { key, input, isConfidential } = request;
  const keyHash = hash("sha256", JSON.stringify([request.actorId, request.operation, key]));
  const inputHash = hash("sha256", JSON.stringify(isConfidential ? [input, key] : [input]));
  const running = plane.service(runningAttempts);
  const earlier = running.get(keyHash) ?? findAttempt(plane, keyHash, isConfidential);
  if (earlier) {
    if (earlier.inputHash !== inputHash) throw new ApiError(409, "IDEMPOTENCY_KEY_CONFLICT");
    return earlier.result as Result;
  }
  const remember = <Value>(result: Value): Value => {
    sql.run`DELETE FROM idempotency_keys WHERE expires_at <= ${now()}`;
    const json = JSON.stringify(result) ?? null;
    const stored = isConfidential && json !== null ? sealSecret(plane, sealContext(keyHash), json) : json;
    sql.run`INSERT INTO idempotency_keys
      VALUES (${keyHash}, ${inputHash}, ${stored}, ${now() + RETENTION_MS})`;
    return result;
  };
  const { result } = plane.transaction(() => {
    const value = action();
    return { result: isPromise(value) ? value : remember(value) };
  });
  if (!isPromise(result)) return result;
  const settled = result.then(remember).finally(() => running.delete(keyHash));
  running.set(keyHash, { inputHash, result: settled });
  return settled as Result;
}
