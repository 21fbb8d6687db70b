/*
 * Manages the API keys of a workspace and lets requests sign in with them. Administrative calls
 * list, create and revoke keys, and the last two leave an audit entry in the same transaction. The
 * authenticate hook later finds a presented key by its hash, checks expiry and scope, and returns
 * an identity tied to the key's creator and workspace. Only the hash is stored, so the response to
 * a create is the one place where the key appears in full.
 */
import { openPlatformOperations } from "@corvane/client-sdk/controlPlane/operations/productSettings.ts";
import type { OpenPlatformKey } from "@corvane/client-sdk/productSettings/openPlatform.ts";
import { PERSONAL_TOKEN_PREFIX } from "@corvane/client-sdk/text/redaction.ts";
import { recordAudit } from "../governance/services.ts";
import { newId } from "../ids.ts";
import { hashOf, newToken } from "../login/secrets.ts";
import { credentialRevokers } from "../login/sessions.ts";
import { ApiError, controlPlaneModule, type ControlPlane } from "../module.ts";
import { provide } from "../services.ts";

/** A key goes with its creator's membership. */
const migration = `
  CREATE TABLE open_platform_keys (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    token_hash TEXT NOT NULL UNIQUE,
    name TEXT NOT NULL,
    scopes TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    expires_at INTEGER NOT NULL,
    last_used_at INTEGER,
    FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
  ) STRICT;
  CREATE INDEX open_platform_keys_of_member ON open_platform_keys (workspace_id, actor_id)`;

const DAY_MS = 24 * 60 * 60_000;
/**
 * The last use is refreshed at most once in this span, so that frequent calls do not each cause a
 * write. The time shown can lag by up to a minute.
 */
const LAST_USE_PRECISION_MS = 60_000;

const isoTime = (value: unknown) => new Date(value as number).toISOString();

/**
 * The join adds the creator's name. The query also reads the token's hash, but the mapping leaves
 * it out of the result.
 */
const listKeys = ({ sql }: ControlPlane, workspaceId: string): OpenPlatformKey[] =>
  sql.all`SELECT open_platform_keys.*, display_name
    FROM open_platform_keys JOIN memberships USING (workspace_id, actor_id)
    WHERE workspace_id = ${workspaceId} ORDER BY id DESC`.map((row) => ({
    id: row["id"] as string,
    name: row["name"] as string,
    scopes: JSON.parse(row["scopes"] as string),
    actorName: row["display_name"] as string,
    createdAt: isoTime(row["created_at"]),
    expiresAt: isoTime(row["expires_at"]),
    ...(row["last_used_at"] !== null && { lastUsedAt: isoTime(row["last_used_at"]) }),
  }));

export const openPlatform = controlPlaneModule({
  name: "open platform",
  operations: openPlatformOperations,
  migrations: { "create-keys": migration },
  provides: [
    provide(credentialRevokers, ({ sql }) => (actorId) => {
      // There is no workspace in the condition, so this removes the person's keys in all
      // workspaces.
      sql.run`DELETE FROM open_platform_keys WHERE actor_id = ${actorId}`;
    }),
  ],
  // The reference's code is loaded when a request first asks for it, not when the module starts.
  rawRoutes: () => ({
    "GET /openapi": async (...exchange) => (await import("./apiReference.ts")).serveApiReference(...exchange),
  }),

  authenticate:
    ({ sql, now }) =>
    (token, { access, tokenScope }) => {
      // A token of another kind is not an error here. Undefined means that this hook does not
      // recognize it, and the same goes for a key that is unknown, revoked or expired.
      if (!token.startsWith(PERSONAL_TOKEN_PREFIX)) return undefined;
      // A key stops working at the very millisecond of its expiry, because the comparison is
      // strict.
      const row = sql.get`SELECT * FROM open_platform_keys WHERE token_hash = ${hashOf(token)} AND expires_at > ${now()}`;
      if (!row) return undefined;
      // Adding "ANY" opens operations that accept any scope to every key. An operation without a
      // token scope matches no entry and is refused.
      const scopes: unknown[] = ["ANY", ...JSON.parse(row["scopes"] as string)];
      // Operations on the account would reach beyond the key's workspace.
      if (access !== "workspace" || !scopes.includes(tokenScope)) {
        throw new ApiError(403, "OPEN_PLATFORM_SCOPE_DENIED");
      }
      const id = row["id"] as string;
      // A key that was never used has null here, which Number turns into 0, so its first use is
      // recorded. With the last use at 50,000 ms, a call at 100,000 writes nothing and one at
      // 110,000 does.
      if (Number(row["last_used_at"]) <= now() - LAST_USE_PRECISION_MS) {
        sql.run`UPDATE open_platform_keys SET last_used_at = ${now()} WHERE id = ${id}`;
      }
      // The request acts as the key's creator, with the key's id in place of a session and
      // confined to the key's workspace.
      return {
        actorId: row["actor_id"] as string,
        sessionId: id,
        onlyWorkspaceId: row["workspace_id"] as string,
        isApiToken: true,
      };
    },

  handlers: (plane) => ({
    executeOpenPlatformCallV1(caller, _tenantId, workspaceId, call) {
      const { sql, now } = plane;
      const { actorId } = caller;
      // It has no public address besides the one that the caller used.
      if (call.action === "configuration") return { apiBaseUrl: "" };
      if (call.action === "list") return listKeys(plane, workspaceId);
      const audit = (action: string, targetId: string, targetDisplayName = "") =>
        recordAudit(plane, caller, {
          action,
          targetType: "api-key",
          targetId,
          targetDisplayName,
          riskLevel: "HIGH",
        });
      if (call.action === "revoke") {
        plane.transaction(() => {
          // The workspace in the condition protects the keys of other workspaces. RETURNING
          // supplies the name for the audit, as the row is gone afterwards. An unknown id deletes
          // nothing, leaves no audit entry and still succeeds.
          const [revoked] = sql.all`DELETE FROM open_platform_keys
            WHERE workspace_id = ${workspaceId} AND id = ${call.id} RETURNING name`;
          if (revoked) audit("api-key.revoked", call.id, String(revoked["name"]));
        });
        return undefined;
      }
      const id = newId();
      const token = newToken(PERSONAL_TOKEN_PREFIX);
      plane.transaction(() => {
        // The values follow the order of the table's columns, and the final NULL means not used
        // yet. An expiry of 30 days adds 30 × 86,400,000 = 2,592,000,000 ms to the present time.
        sql.run`INSERT INTO open_platform_keys VALUES (${id}, ${workspaceId}, ${actorId}, ${hashOf(token)},
          ${call.name}, ${JSON.stringify(call.scopes)}, ${now()}, ${now() + call.expiryDays * DAY_MS}, NULL)`;
        audit("api-key.created", id, call.name);
      });
      return { id, token };
    },
  }),
});
