/*
 * Keeps a workspace's feature flags and its list of allowed repositories, and answers the Git,
 * messaging and organization sync operations as not configured. The flags live in a single record
 * under the workspace's id, so reading falls back to defaults at version 0 and the first write
 * creates the record. Repositories are separate records, compared by a lower-case key before a new
 * one is added. The audit of a flag change reads its state through the same function that answers
 * the client, so both show the same values.
 */
import { workspaceSettingsOperations } from "@corvane/client-sdk/controlPlane/operations/productSettings.ts";
import { organizationSyncProviders } from "@corvane/client-sdk/productSettings/organizationSync.ts";
import {
  parseRepositoryUrl,
  repositoryUrl,
  type RepositoryLocation,
  type RepositoryRecord,
} from "@corvane/client-sdk/productSettings/repositories.ts";
import type {
  WorkspaceFeatures,
  WorkspaceFeaturesInput,
} from "@corvane/client-sdk/productSettings/workspaceSettings.ts";
import { ApiError, controlPlaneModule, requireVersion, type ControlPlane } from "../module.ts";
import { recordTable, type StoredRecord, type WorkspaceScope } from "../storage/records.ts";

/** At most one record, under the workspace's own id. */
const features = recordTable<{ flags: WorkspaceFeaturesInput }>({
  name: "workspace_features",
  aggregateType: "workspace_features",
  notFoundCode: "WORKSPACE_NOT_FOUND",
});

/** `key` is the address in lower case: both hosts ignore the case of names. */
const repositories = recordTable<RepositoryLocation & { key: string }>({
  name: "workspace_repositories",
  aggregateType: "workspace_repository",
  notFoundCode: "REPOSITORY_NOT_FOUND",
});

/** The home folders have taken it over. */
const folderConsentMigration = `
  CREATE TABLE folder_consents (
    workspace_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    consent TEXT NOT NULL,
    PRIMARY KEY (workspace_id, actor_id),
    FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
  ) STRICT`;

/**
 * These stand in as a whole while no record exists. Stored flags replace the object and aren't
 * merged with it, so a flag added here later has no default in records that are already stored.
 */
const DEFAULT_FLAGS: WorkspaceFeaturesInput = {
  githubEnabled: false,
  pullRequestSidebar: true,
  coauthoredByTrailer: true,
  automaticPullRequestLink: true,
};

function readFeatures(plane: ControlPlane, scope: WorkspaceScope): WorkspaceFeatures {
  // Version 0 stands for "nothing stored yet", and the first update has to name that same version.
  const { flags = DEFAULT_FLAGS, version = 0 } = features.find(plane, scope, scope.workspaceId) ?? {};
  // The fixed values come after the spread, so stored flags can't turn them on.
  return { ...flags, githubConfigured: false, githubAvailable: false, larkConfigured: false, version };
}

/**
 * Picks the fields by name, which keeps the internal `key` out of the answer.
 */
function toRepository(stored: StoredRecord<RepositoryLocation>): RepositoryRecord {
  const { id, provider, host, owner, name, createdAt } = stored;
  return { id, provider, host, owner, name, allowedAt: createdAt };
}

export const workspaceSettings = controlPlaneModule({
  name: "workspace settings",
  operations: workspaceSettingsOperations,
  migrations: {
    "create-features": features.createTable(),
    "create-repositories": repositories.createTable(),
    "create-folder-consents": folderConsentMigration,
  },
  audits: {
    updateWorkspaceProductFeaturesV1: {
      action: "workspace.features-changed",
      targetType: "workspace",
      shows: ["githubEnabled", "pullRequestSidebar", "coauthoredByTrailer", "automaticPullRequestLink"],
      state: readFeatures,
      riskLevel: "MEDIUM",
    },
    addWorkspaceRepositoryV1: { action: "repository.allowed", targetType: "repository", shows: ["url"] },
    removeWorkspaceRepositoryV1: {
      action: "repository.removed",
      targetType: "repository",
      target: "repositoryId",
    },
  },
  handlers: (plane) => ({
    getWorkspaceProductFeaturesV1: (caller) => readFeatures(plane, caller),

    updateWorkspaceProductFeaturesV1(caller, workspaceId, tag, flags) {
      const eventType = "WorkspaceFeaturesChanged";
      // The record decides the path: an existing one is updated against the client's tag, a
      // missing one is created. Both paths store the full set of flags.
      if (features.find(plane, caller, workspaceId)) {
        features.update(plane, caller, { id: workspaceId, tag, eventType }, { flags });
      } else {
        // With no record there is no stored version to compare, so the tag is held against the 0
        // that readFeatures reported.
        requireVersion(tag, 0);
        // The explicit id makes this the record that readFeatures looks up.
        features.create(plane, caller, eventType, { flags }, workspaceId);
      }
      return readFeatures(plane, caller);
    },

    listWorkspaceRepositoriesV1: (caller) => repositories.list(plane, caller).map(toRepository),

    addWorkspaceRepositoryV1(caller, _workspaceId, { url }) {
      const location = parseRepositoryUrl(url);
      if (!location) throw new ApiError(400, "REPOSITORY_URL_INVALID");
      // Addresses that differ in case alone, such as owner `Team` and owner `team`, give the same
      // key, so the second is refused with 409. The record still keeps the location as it was
      // parsed.
      const key = repositoryUrl(location).toLowerCase();
      if (repositories.count(plane, caller, { where: { key } }) > 0) {
        throw new ApiError(409, "REPOSITORY_ALREADY_ALLOWED");
      }
      return toRepository(repositories.create(plane, caller, "RepositoryAllowed", { ...location, key }));
    },

    // The null tag means that the client names no version for a removal.
    removeWorkspaceRepositoryV1: (caller, _workspaceId, id) =>
      repositories.remove(plane, caller, { id, tag: null, eventType: "RepositoryRemoved" }),

    // Outside services call back to a public address, which a control plane on the user's machine lacks.
    beginGitConnectionV1() {
      throw new ApiError(409, "GIT_PROVIDER_NOT_CONFIGURED");
    },
    beginMessagingInstallationV1() {
      throw new ApiError(409, "MESSAGING_PROVIDER_NOT_CONFIGURED");
    },
    executeOrganizationSyncCallV1(_caller, _tenantId, _workspaceId, { action }) {
      // An attempt to run a sync is refused, while the other actions get the list of providers, so
      // a settings page can still show them as not configured.
      if (action === "run") throw new ApiError(409, "ORGANIZATION_SYNC_NOT_CONFIGURED");
      return organizationSyncProviders.map((provider) => ({ provider, configured: false }));
    },
  }),
});
