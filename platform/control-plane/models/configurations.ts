/*
 * Stores each workspace's model configurations as JSON documents and reads them through a cache.
 * Every store writes a new random revision; listConfigurations compares it with the cached one and
 * loads a document only when they differ. The finders all go through that listing, so they share
 * its cache and its limit to one workspace. Storing and removing also append an event in the same
 * transaction as the write.
 */
import type { ModelCapabilityProfile } from "@corvane/client-sdk/modelProviders/capabilities.ts";
import {
  byCatalogOrder,
  type ModelCapability,
  type ModelProviderId,
} from "@corvane/client-sdk/modelProviders/catalog.ts";
import type { CustomConnection } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import type { ModelUsagePermission } from "@corvane/client-sdk/modelProviders/usagePermission.ts";
import type { WebSearchProtocol } from "@corvane/client-sdk/modelProviders/webSearch.ts";
import { appendEvent } from "../events/eventLog.ts";
import { newId } from "../ids.ts";
import type { ControlPlane } from "../module.ts";
import { serviceKey } from "../services.ts";
import type { WorkspaceScope } from "../storage/records.ts";

/** A server and the key for it. Only the custom provider has several; elsewhere the id is empty. */
export interface Connection extends CustomConnection {
  /**
   * Part of the connection object, so spreading a connection copies it along; whoever sends one
   * out has to pick fields.
   */
  readonly sealedCredential: string;
  /** Entered by hand, so a sync keeps them. */
  readonly manualModels: readonly string[];
  /** What the provider's own list tells of its models. */
  readonly modelProfiles?: Readonly<Record<string, Partial<ModelCapabilityProfile>>>;
  /**
   * Sent to clients as protocol, for web search connections.
   */
  readonly searchProtocol?: WebSearchProtocol;
}

/** One provider of one capability in a workspace. Models are named by their routes. */
export interface Configuration {
  readonly id: string;
  readonly capability: ModelCapability;
  readonly provider: ModelProviderId;
  /**
   * Stored as the caller gives it, since storeConfiguration doesn't raise it. It is separate from
   * the revision column, which only tells the cache what is stale.
   */
  readonly version: number;
  readonly updatedAt: string;
  readonly isDefault: boolean;
  readonly enabled: boolean;
  readonly connections: readonly Connection[];
  readonly defaultModel: string;
  readonly disabledModels: readonly string[];
  readonly visionEnabledModels: readonly string[];
  readonly visionDisabledModels: readonly string[];
  /** Stored as they came: runtime settings, prices, paths, speech and moderation settings. */
  readonly settings: Readonly<Record<string, string>>;
  /** By model, each with a version of its own. */
  readonly permissions: Readonly<Record<string, ModelUsagePermission>>;
}

/**
 * The document holds the whole configuration; the other columns repeat what queries filter by. The
 * unique constraint allows one configuration per provider and capability in a workspace.
 */
export const configurationsMigration = `
  CREATE TABLE model_configurations (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    capability TEXT NOT NULL,
    provider TEXT NOT NULL,
    revision TEXT NOT NULL,
    document TEXT NOT NULL,
    UNIQUE (workspace_id, capability, provider)
  ) STRICT`;

/** The gateway reads a configuration for every request, and one may hold megabytes of logos. */
export const configurationCache =
  serviceKey<Map<string, { revision: unknown; configuration: Configuration }>>("model configuration cache");

/**
 * First reads ids and revisions only, then the documents that changed: of three rows with one new
 * revision, one document is parsed. Unchanged entries are returned as the same objects to every
 * caller, so they must never be modified in place.
 */
export function listConfigurations(
  plane: ControlPlane,
  { workspaceId }: WorkspaceScope,
  capability: ModelCapability,
): Configuration[] {
  const cache = plane.service(configurationCache);
  return plane.sql.all`SELECT id, revision FROM model_configurations
    WHERE workspace_id = ${workspaceId} AND capability = ${capability}`
    .map((row) => {
      const id = row["id"] as string;
      const cached = cache.get(id);
      // Revisions are compared for equality only, as they are ids without a meaningful order.
      if (cached && cached.revision === row["revision"]) return cached.configuration;
      const stored = plane.sql.get`SELECT document FROM model_configurations WHERE id = ${id}`;
      const configuration = JSON.parse(stored?.["document"] as string) as Configuration;
      // Keyed by id, so a newer revision replaces the older entry and the cache doesn't grow with
      // each change.
      cache.set(id, { revision: row["revision"], configuration });
      return configuration;
    })
    .toSorted(byCatalogOrder);
}

/** In their order. Only the custom provider's connections have an id. */
export const listSearchServices = (plane: ControlPlane, scope: WorkspaceScope) =>
  listConfigurations(plane, scope, "WEB_SEARCH").flatMap(({ provider, enabled, connections }) =>
    connections.map((connection) => ({ ...connection, provider, enabled: enabled && connection.enabled })),
  );

/**
 * At most one can match, because a provider is unique within a workspace's capability. Undefined
 * if there is none.
 */
export const findConfiguration = (
  plane: ControlPlane,
  scope: WorkspaceScope,
  capability: ModelCapability,
  provider: string,
) => listConfigurations(plane, scope, capability).find((each) => each.provider === provider);

export function findConfigurationById(
  plane: ControlPlane,
  scope: WorkspaceScope,
  id: string,
): Configuration | undefined {
  // This lookup is not limited to the workspace and only tells which capability to list. The
  // listing below is limited, so an id from another workspace gives undefined, just as an unknown
  // one does.
  const row = plane.sql.get`SELECT capability FROM model_configurations WHERE id = ${id}`;
  return (
    row &&
    listConfigurations(plane, scope, row["capability"] as ModelCapability).find((each) => each.id === id)
  );
}

/**
 * Must run inside the transaction of the change it reports, so that neither is kept without the
 * other.
 */
const announce = (
  plane: ControlPlane,
  scope: WorkspaceScope,
  { id, version, capability }: Configuration,
  eventType: string,
) =>
  appendEvent(plane, scope, {
    aggregateType: "model_provider",
    aggregateId: id,
    aggregateVersion: version,
    eventType,
    payload: { capability },
  });

/**
 * Inserts or updates by id. The cache needs no change here: the new revision makes the next
 * listing reload the document.
 */
export function storeConfiguration(
  plane: ControlPlane,
  scope: WorkspaceScope,
  configuration: Configuration,
): void {
  const { id, capability, provider } = configuration;
  plane.transaction(() => {
    // An update leaves the capability, provider and workspace columns as first written, so these
    // must not change under an existing id. A new id for a provider already stored breaks the
    // unique constraint and throws.
    plane.sql
      .run`INSERT INTO model_configurations (id, workspace_id, capability, provider, revision, document)
      VALUES (${id}, ${scope.workspaceId}, ${capability}, ${provider}, ${newId()}, ${JSON.stringify(configuration)})
      ON CONFLICT (id) DO UPDATE SET revision = excluded.revision, document = excluded.document`;
    announce(plane, scope, configuration, "ModelProviderChanged");
  });
}

export function removeConfiguration(
  plane: ControlPlane,
  scope: WorkspaceScope,
  configuration: Configuration,
): void {
  plane.transaction(() => {
    plane.sql.run`DELETE FROM model_configurations WHERE id = ${configuration.id}`;
    // The event needs a version above the last stored one: a configuration at version 4 is
    // announced as deleted at 5.
    announce(plane, scope, { ...configuration, version: configuration.version + 1 }, "ModelProviderDeleted");
  });
  // With its row gone, no listing looks this entry up again, so it would only take up memory. It
  // is dropped after the transaction, so a failed delete leaves it in place.
  plane.service(configurationCache).delete(configuration.id);
}
