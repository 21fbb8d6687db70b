/*
 * Stores which kinds of home folders a person has consented to, and lets clients read and replace
 * that consent. An update runs in one transaction: it compares versions, writes the new consent,
 * withdraws brief sources from kinds no longer allowed, and announces the change to that person.
 * Rows are keyed by tenant and actor, so the workspace a call comes through makes no difference.
 */
import { homeFolderOperations } from "@corvane/client-sdk/controlPlane/operations/homeFolders.ts";
import type { TodayFolderConsent } from "@corvane/client-sdk/homeFolders/consent.ts";
import { todayBriefFileSourceId } from "@corvane/client-sdk/todayHome/brief/sources.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { announceTodayChange } from "../todayHome/changes.ts";
import { withdrawBriefSources } from "../todayHome/services.ts";

/** One consent for all of a tenant's workspaces, since the folders are the same in each. */
const migration = `
  CREATE TABLE home_folder_consents (
    tenant_id TEXT NOT NULL,
    actor_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
    consent TEXT NOT NULL,
    version INTEGER NOT NULL,
    PRIMARY KEY (tenant_id, actor_id)
  ) STRICT;
  INSERT OR REPLACE INTO home_folder_consents
    SELECT tenant_id, actor_id, consent, 1 FROM folder_consents
    JOIN workspaces ON workspaces.id = workspace_id ORDER BY folder_consents.rowid;
  DROP TABLE folder_consents`;

function readConsent({ sql }: ControlPlane, { tenantId, actorId }: WorkspaceCaller): TodayFolderConsent {
  const row = sql.get`SELECT consent, version FROM home_folder_consents
    WHERE tenant_id = ${tenantId} AND actor_id = ${actorId}`;
  // Version 0 stands for a consent never stored, so a client that has read this can send 0 back
  // and its first update is stored as version 1.
  if (!row) return { state: "pending", kinds: [], version: 0 };
  // The version has its own column and isn't part of the JSON, so it is added last.
  return { ...JSON.parse(row["consent"] as string), version: row["version"] };
}

export const homeFolders = controlPlaneModule({
  name: "home folders",
  dependsOn: ["workspace settings"],
  operations: homeFolderOperations,
  migrations: { "create-consents": migration },
  handlers: (plane) => ({
    getTodayFolderConsentV1: (caller) => readConsent(plane, caller),

    updateTodayFolderConsentV1: (caller, _workspaceId, { version: seen, ...consent }) =>
      plane.transaction(() => {
        // The former kinds have to be read before the row is replaced, as the revoked ones are
        // found by comparison with them.
        const { version = 0, kinds } = readConsent(plane, caller);
        // A client that sends no version skips this check and overwrites whatever is stored. With
        // version 3 stored, sending 2 gives 409, while sending 3 stores version 4.
        if (seen !== undefined && seen !== version) throw new ApiError(409, "VERSION_CONFLICT");
        const { tenantId, actorId } = caller;
        plane.sql.run`INSERT OR REPLACE INTO home_folder_consents
          VALUES (${tenantId}, ${actorId}, ${JSON.stringify(consent)}, ${version + 1})`;
        // Kinds that were allowed and no longer are: going from a and b to b and c revokes only a.
        // Newly added kinds withdraw nothing.
        const revoked = kinds.filter((kind) => !consent.kinds.includes(kind));
        if (revoked.length > 0)
          plane.service(withdrawBriefSources)(
            { tenantId, actorId },
            {
              mentions: revoked.map((kind) => `file:${kind}/`),
              // Picks out of a record the files whose folder is a revoked kind, and gives their
              // source ids; a record without files yields none.
              withdrawnOf: ({ files = [] }) =>
                files
                  .filter(({ folder }) => revoked.some((kind) => kind === folder))
                  .map(todayBriefFileSourceId),
            },
          );
        announceTodayChange(plane, { tenantId, targetUserId: actorId }, "folders");
        return { ...consent, version: version + 1 };
      }),
  }),
});
