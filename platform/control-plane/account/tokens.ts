import {
  accountOperations,
  type IssuedTokenRecord,
  type PersonalTokenRecord,
} from "@corvane/client-sdk/controlPlane/operations/account.ts";
import { PERSONAL_TOKEN_PREFIX } from "@corvane/client-sdk/text/redaction.ts";
import { hashOf, newToken } from "../login/secrets.ts";
import { newId } from "../ids.ts";
import { controlPlaneModule, ApiError, requireVersion, type ControlPlane } from "../module.ts";
import { appendAccountEvent } from "../login/accounts.ts";
import { credentialRevokers } from "../login/sessions.ts";
import { provide } from "../services.ts";

const { listPersonalTokensV1, createPersonalTokenV1, renewPersonalTokenV1, revokePersonalTokenV1 } =
  accountOperations;

const migration = `
  CREATE TABLE personal_tokens (
    id TEXT PRIMARY KEY,
    actor_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    token_hash TEXT NOT NULL UNIQUE,
    name TEXT NOT NULL,
    scopes TEXT NOT NULL,
    expires_at INTEGER NOT NULL,
    created_at INTEGER NOT NULL,
    last_used_at INTEGER,
    revoked_at INTEGER,
    version INTEGER NOT NULL DEFAULT 1
  ) STRICT;
  CREATE INDEX personal_tokens_of_account ON personal_tokens (actor_id)`;

const DAY_MS = 24 * 60 * 60_000;
/** A year, and a little for clocks that differ. */
const MAX_LIFETIME_MS = 366 * DAY_MS;
const LAST_USED_INTERVAL_MS = 60_000;

const timeOf = (value: unknown) => (value === null ? null : new Date(value as number).toISOString());
const recordOf = (row: Readonly<Record<string, unknown>>): PersonalTokenRecord =>
  ({
    ...row,
    scopes: JSON.parse(row["scopes"] as string),
    expiresAt: timeOf(row["expiresAt"]),
    createdAt: timeOf(row["createdAt"]),
    lastUsedAt: timeOf(row["lastUsedAt"]),
    revokedAt: timeOf(row["revokedAt"]),
  }) as unknown as PersonalTokenRecord;

const readTokens = ({ sql }: ControlPlane, actorId: string) =>
  sql.all`SELECT id, name, scopes, expires_at AS expiresAt, created_at AS createdAt,
      last_used_at AS lastUsedAt, revoked_at AS revokedAt, version
    FROM personal_tokens WHERE actor_id = ${actorId} ORDER BY rowid DESC`.map(recordOf);

function requireToken(
  plane: ControlPlane,
  actorId: string,
  tokenId: string,
  tag: string,
): PersonalTokenRecord {
  const token = readTokens(plane, actorId).find(({ id }) => id === tokenId);
  if (!token) throw new ApiError(404, "PERSONAL_TOKEN_NOT_FOUND");
  requireVersion(tag, token.version);
  if (token.revokedAt) throw new ApiError(409, "PERSONAL_TOKEN_REVOKED");
  return token;
}

function requireExpiry({ now }: ControlPlane, expiresAt: string): number {
  const end = Date.parse(expiresAt);
  if (!(end > now() && end <= now() + MAX_LIFETIME_MS))
    throw new ApiError(400, "PERSONAL_TOKEN_EXPIRY_INVALID");
  return end;
}

const announce = (plane: ControlPlane, actorId: string, eventType: string, id: string, version: number) =>
  appendAccountEvent(plane, actorId, {
    aggregateType: "personal_token",
    aggregateId: id,
    aggregateVersion: version,
    eventType,
  });

function revoke(plane: ControlPlane, actorId: string, { id, version }: PersonalTokenRecord): void {
  plane.sql
    .run`UPDATE personal_tokens SET revoked_at = ${plane.now()}, version = version + 1 WHERE id = ${id}`;
  announce(plane, actorId, "PersonalTokenRevoked", id, version + 1);
}

export const personalTokens = controlPlaneModule({
  name: "personal tokens",
  operations: { listPersonalTokensV1, createPersonalTokenV1, renewPersonalTokenV1, revokePersonalTokenV1 },
  migrations: { "create-tokens": migration },
  provides: [
    provide(credentialRevokers, (plane) => (actorId) => {
      for (const token of readTokens(plane, actorId)) if (!token.revokedAt) revoke(plane, actorId, token);
    }),
  ],

  authenticate:
    ({ sql, now }) =>
    (token, operation) => {
      if (!token.startsWith(PERSONAL_TOKEN_PREFIX)) return undefined;
      const row = sql.get`SELECT personal_tokens.id, actor_id, scopes, last_used_at
        FROM personal_tokens JOIN accounts ON accounts.id = actor_id
        WHERE token_hash = ${hashOf(token)} AND expires_at > ${now()} AND revoked_at IS NULL AND disabled = 0`;
      if (!row) return undefined;
      const scope = operation.tokenScope;
      const scopes = JSON.parse(row["scopes"] as string) as readonly string[];
      const isAllowed = scope !== undefined && (scope === "ANY" || scopes.includes(scope));
      if (!isAllowed) throw new ApiError(403, "PERSONAL_TOKEN_SCOPE_DENIED");
      const id = row["id"] as string;
      if (Number(row["last_used_at"]) <= now() - LAST_USED_INTERVAL_MS) {
        sql.run`UPDATE personal_tokens SET last_used_at = ${now()} WHERE id = ${id}`;
      }
      return { actorId: row["actor_id"] as string, sessionId: id, isApiToken: true };
    },

  handlers: (plane) => {
    const { sql, now, transaction } = plane;
    return {
      listPersonalTokensV1: ({ actorId }) => readTokens(plane, actorId),

      createPersonalTokenV1: ({ actorId }, { name, scopes, expiresAt }): IssuedTokenRecord => {
        const id = newId();
        const token = newToken(PERSONAL_TOKEN_PREFIX);
        transaction(() => {
          sql.run`INSERT INTO personal_tokens (id, actor_id, token_hash, name, scopes, expires_at, created_at)
          VALUES (${id}, ${actorId}, ${hashOf(token)}, ${name}, ${JSON.stringify(scopes)},
            ${requireExpiry(plane, expiresAt)}, ${now()})`;
          announce(plane, actorId, "PersonalTokenCreated", id, 1);
        });
        return { id, token, scopes, expiresAt, version: 1 };
      },

      /** The old text is worth nothing from now on. */
      renewPersonalTokenV1: ({ actorId }, tokenId, tag, { expiresAt }): IssuedTokenRecord => {
        return transaction(() => {
          const { id, scopes, version } = requireToken(plane, actorId, tokenId, tag);
          const token = newToken(PERSONAL_TOKEN_PREFIX);
          sql.run`UPDATE personal_tokens SET token_hash = ${hashOf(token)},
              expires_at = ${requireExpiry(plane, expiresAt)}, version = version + 1
            WHERE id = ${id}`;
          announce(plane, actorId, "PersonalTokenRenewed", id, version + 1);
          return { id, token, scopes, expiresAt, version: version + 1 };
        });
      },

      revokePersonalTokenV1: ({ actorId }, tokenId, tag) =>
        transaction(() => revoke(plane, actorId, requireToken(plane, actorId, tokenId, tag))),
    };
  },
});
