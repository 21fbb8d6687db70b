/*
 * Serves the administration of a workspace's model providers, whose configurations are looked up
 * by capability and provider. A change loads the stored configuration, checks the caller's tag
 * against its version, builds a changed copy and hands both to commitChange, whose result is
 * turned into a resource. Deletions go through requireUnreferenced first, and usage permissions
 * are stored directly, as they have versions of their own. Handlers that wait for discoverModels
 * before they commit load the configuration again afterwards, because others can save during the
 * wait.
 */
import {
  modelProviderOperations,
  type ModelProviderDraftRequest,
} from "@corvane/client-sdk/controlPlane/operations/modelProviders.ts";
import { changedValues } from "@corvane/client-sdk/governance/auditChanges.ts";
import {
  MODEL_CAPABILITIES,
  PROVIDERS,
  type ModelCapability,
} from "@corvane/client-sdk/modelProviders/catalog.ts";
import { connectionModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import type { ModelReferenceConflictType } from "@corvane/client-sdk/modelProviders/references.ts";
import type { ModelUsagePermission } from "@corvane/client-sdk/modelProviders/usagePermission.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { recordAudit } from "../../governance/services.ts";
import {
  ApiError,
  controlPlaneModule,
  requireVersion,
  type ControlPlane,
  type WorkspaceCaller,
} from "../../module.ts";
import { namesOf } from "../../workspaces/membership.ts";
import {
  findConfiguration,
  listConfigurations,
  removeConfiguration,
  storeConfiguration,
  type Configuration,
} from "../configurations.ts";
import { hasVision } from "../modelTraits.ts";
import { permissionOf } from "../offerings.ts";
import { applySettings, connectionIdOf, newConfiguration, without } from "./applySettings.ts";
import { auditProvider, commitChange, MAX_MODELS, requireUnreferenced } from "./changes.ts";
import { testConnection } from "./connectionTest.ts";
import { discoverModels, withDiscoveredModels } from "./modelSync.ts";
import { toResource } from "./resource.ts";
import { checkPermission, replaceReferences, requireModel } from "./usage.ts";

const VERSION_CONFLICT = "MODEL_PROVIDER_VERSION_CONFLICT";

/**
 * Narrows the text from the request to a known capability, so that the code behind it needs no
 * check of its own.
 */
function requireCapability(capability: string): ModelCapability {
  if (!isOneOf(capability, MODEL_CAPABILITIES)) throw new ApiError(400, "MODEL_CAPABILITY_UNSUPPORTED");
  return capability;
}

/** A provider that was never saved has version 0. */
function configurationOrNew(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  name: string,
  provider: string,
): Configuration {
  // Checked before the provider, so a request in which both are unknown gets the error about the
  // capability.
  const capability = requireCapability(name);
  if (!isOneOf(provider, PROVIDERS)) throw new ApiError(400, "MODEL_PROVIDER_UNSUPPORTED");
  return findConfiguration(plane, caller, capability, provider) ?? newConfiguration(capability, provider);
}

/**
 * An empty id asks for the first connection. Any other id that matches nothing is a 404 and
 * doesn't fall back to the first, and so is an empty id when there are no connections.
 */
function requireConnection({ connections }: Configuration, connectionId: string) {
  const connection =
    connections.find(({ id }) => id === connectionId) ?? (connectionId === "" ? connections[0] : undefined);
  if (!connection) throw new ApiError(404, "MODEL_PROVIDER_CONNECTION_NOT_FOUND");
  return connection;
}

/**
 * Names the kind of change, for the case that something still refers to what goes away. The order
 * matters: a deletion counts as one even if the same request disables the provider, and a disabled
 * provider outweighs a disabled connection. DELETE with a customModelId gives MODEL_DELETE,
 * without one CONNECTION_DELETE. Whatever matches no case counts as MODEL_DISABLE.
 */
function conflictTypeOf(
  enabled: boolean,
  settings: Readonly<Record<string, string>>,
): ModelReferenceConflictType {
  if (settings["customConnectionOperation"] === "DELETE")
    return settings["customModelId"] ? "MODEL_DELETE" : "CONNECTION_DELETE";
  if (!enabled) return "PROVIDER_DISABLE";
  return settings["customConnectionEnabled"] === "false" ? "CONNECTION_DISABLE" : "MODEL_DISABLE";
}

export const modelAdministration = controlPlaneModule({
  name: "model administration",
  dependsOn: ["models"],
  operations: modelProviderOperations,
  handlers(plane) {
    // Like configurationOrNew, but refuses a provider that was never saved. The version is
    // compared only if a tag is given, and callers without one act on whatever is stored.
    function existing(
      caller: WorkspaceCaller,
      capability: string,
      provider: string,
      tag?: string,
    ): Configuration {
      const configuration = configurationOrNew(plane, caller, capability, provider);
      if (configuration.version === 0) throw new ApiError(404, "MODEL_PROVIDER_NOT_CONFIGURED");
      if (tag !== undefined) requireVersion(tag, configuration.version, VERSION_CONFLICT);
      return configuration;
    }

    function draftOf(
      caller: WorkspaceCaller,
      capability: string,
      provider: string,
      request: ModelProviderDraftRequest,
    ) {
      const current = configurationOrNew(plane, caller, capability, provider);
      // A chat draft names no connection; its key's reference identifies it.
      const owner = current.connections.find(
        (each) => each.credentialReference === request.credentialReference,
      );
      // The request's settings are spread last, so a connection that they name wins over the one
      // found by its key.
      const settings = { ...(owner && { customConnectionId: owner.id }), ...request.settings };
      const draft = applySettings(plane, current, { ...request, settings });
      // The draft is handed back without being committed. If the settings lead to no connection in
      // it, the request ends in a 404.
      return { draft, connection: requireConnection(draft, connectionIdOf(draft, settings)) };
    }

    function remove(caller: WorkspaceCaller, capability: string, provider: string): void {
      const configuration = existing(caller, capability, provider);
      // Undefined in place of a changed configuration means that nothing of it remains.
      requireUnreferenced(plane, caller, configuration, undefined, "PROVIDER_DELETE");
      // One transaction, so that no provider disappears without its audit record and no record
      // tells of a removal that failed.
      plane.transaction(() => {
        removeConfiguration(plane, caller, configuration);
        auditProvider(plane, caller, "deleted", configuration);
      });
    }

    return {
      listModelProvidersByCapabilityV1: (caller, _tenantId, _workspaceId, capability) =>
        listConfigurations(plane, caller, requireCapability(capability)).map((each) =>
          toResource(plane, caller, each),
        ),

      async configureModelProviderCapabilityV1(
        caller,
        _tenantId,
        _workspaceId,
        capability,
        provider,
        tag,
        request,
      ) {
        const { settings, isDefault, enabled } = request;
        // Reads, checks and applies in one go, so that the same steps can be repeated after
        // waiting. The id comes from the configuration before the change but is looked up in the
        // one after it, so a connection that the request deletes comes out undefined.
        const prepare = () => {
          const before = configurationOrNew(plane, caller, capability, provider);
          requireVersion(tag, before.version, VERSION_CONFLICT);
          const after = { ...applySettings(plane, before, request), isDefault, enabled };
          const id = connectionIdOf(before, settings);
          return { before, after, connection: after.connections.find((each) => each.id === id) };
        };
        let { before, after, connection } = prepare();
        const isUpsert = settings["customConnectionOperation"] !== "DELETE";
        // A connection saved without models gets those that its provider reports. Web search and
        // moderation do without, and a missing connection fails the comparison with 0 and is
        // passed over.
        if (
          isUpsert &&
          connection?.models.length === 0 &&
          !isOneOf(capability, ["WEB_SEARCH", "MODERATION"])
        ) {
          const discovered = await discoverModels(plane, after, connection, caller.signal);
          // Thrown before anything is committed, so a connection for which no models are found
          // isn't saved.
          if (discovered.length === 0) throw new ApiError(400, "MODEL_PROVIDER_MODEL_REQUIRED");
          // Somebody else may have saved meanwhile.
          ({ before, after, connection } = prepare());
          // The lookup is repeated with the rest, so the connection may be missing this time. The
          // last argument keeps models that the provider didn't report.
          if (connection) after = withDiscoveredModels(after, connection, discovered, true);
        }
        return toResource(
          plane,
          caller,
          commitChange(plane, caller, before, after, conflictTypeOf(enabled, settings), settings),
        );
      },

      setModelProviderCapabilityEnabledV1(
        caller,
        _tenantId,
        _workspaceId,
        capability,
        provider,
        tag,
        { enabled },
      ) {
        const before = existing(caller, capability, provider, tag);
        return toResource(
          plane,
          caller,
          commitChange(plane, caller, before, { ...before, enabled }, "PROVIDER_DISABLE"),
        );
      },

      setModelEnabledV1(caller, _tenantId, _workspaceId, capability, provider, tag, { model, enabled }) {
        const before = existing(caller, capability, provider, tag);
        requireModel(before, model);
        // Taken out before it is put back, so a model is listed at most once. With a and b
        // disabled, disabling a again gives b, a, and enabling it leaves b.
        const disabledModels = [
          ...before.disabledModels.filter((name) => name !== model),
          ...(enabled ? [] : [model]),
        ];
        return toResource(
          plane,
          caller,
          commitChange(plane, caller, before, { ...before, disabledModels }, "MODEL_DISABLE"),
        );
      },

      checkModelProviderDeletionV1(
        caller,
        _tenantId,
        _workspaceId,
        provider,
        { connectionId, modelId, modelIds = [] },
      ) {
        const before = existing(caller, "CHAT", provider);
        // Both ways of naming models are joined: modelId a with modelIds b and c checks all three.
        const models = modelId === undefined ? modelIds : [modelId, ...modelIds];
        // Neither a connection nor a model is named, so the question is about the whole provider.
        if (connectionId === "" && models.length === 0)
          return requireUnreferenced(plane, caller, before, undefined, "PROVIDER_DELETE");
        // Compares the stored configuration with a copy that lacks the connection or the models.
        // Nothing is stored, and the check passes by not throwing.
        requireUnreferenced(
          plane,
          caller,
          before,
          without(before, connectionId, models),
          models.length > 0 ? "MODEL_DELETE" : "CONNECTION_DELETE",
        );
      },

      // The check that remove makes, without the removal, so a client can ask before it offers to
      // delete.
      checkModelCapabilityDeletionV1: (caller, _tenantId, _workspaceId, capability, provider) =>
        requireUnreferenced(
          plane,
          caller,
          existing(caller, capability, provider),
          undefined,
          "PROVIDER_DELETE",
        ),

      // The path names no capability, which here means CHAT.
      deleteModelProviderV1: (caller, _tenantId, _workspaceId, provider) => remove(caller, "CHAT", provider),

      deleteModelCapabilityProviderV1: (caller, _tenantId, _workspaceId, capability, provider) =>
        remove(caller, capability, provider),

      replaceModelReferencesV1: (caller, _tenantId, _workspaceId, request) => ({
        updatedCount: replaceReferences(plane, caller, request),
      }),

      getModelUsagePermissionV1(caller, _tenantId, _workspaceId, capability, provider, modelId) {
        const configuration = existing(caller, capability, provider);
        requireModel(configuration, modelId);
        return permissionOf(configuration, modelId);
      },

      // The tag goes to checkPermission and not to existing, because it belongs to the permission
      // and not to the configuration.
      checkModelUsagePermissionV1: (caller, _tenantId, _workspaceId, capability, provider, tag, request) =>
        checkPermission(plane, caller, existing(caller, capability, provider), tag, request),

      saveModelUsagePermissionV1(caller, _tenantId, _workspaceId, capability, provider, tag, request) {
        const configuration = existing(caller, capability, provider);
        const proposed = checkPermission(plane, caller, configuration, tag, request);
        // The next save has to name this new version: a proposal at version 3 is stored as 4.
        const permission = { ...proposed, version: proposed.version + 1 };
        // Puts names in place of member ids, so that the audit record can be read by itself.
        const describe = ({ scope, memberIds }: ModelUsagePermission) => ({
          scope,
          members: namesOf(plane, caller, memberIds),
        });
        // The permission and its audit record are stored together or not at all.
        plane.transaction(() => {
          // Stored without commitChange, and the configuration's own version is copied as it is.
          // The spread leaves the loaded object alone, so the audit below can still read the old
          // permission from it.
          storeConfiguration(plane, caller, {
            ...configuration,
            permissions: { ...configuration.permissions, [request.modelId]: permission },
          });
          recordAudit(plane, caller, {
            action: "model.permission-changed",
            targetType: "model-provider",
            targetId: provider,
            targetDisplayName: provider,
            riskLevel: "MEDIUM",
            payload: { modelId: request.modelId },
            changes: changedValues(
              describe(permissionOf(configuration, request.modelId)),
              describe(permission),
            ),
          });
        });
        return permission;
      },

      testModelProviderCapabilityV1(caller, _tenantId, _workspaceId, capability, provider) {
        const configuration = existing(caller, capability, provider);
        // The empty id picks the first connection, as the request names none.
        return testConnection(plane, configuration, requireConnection(configuration, ""), caller.signal);
      },

      testModelProviderCapabilityDraftV1(caller, _tenantId, _workspaceId, capability, provider, request) {
        const { draft, connection } = draftOf(caller, capability, provider, request);
        return testConnection(plane, draft, connection, caller.signal);
      },

      async listDraftProviderModelsV1(caller, _tenantId, _workspaceId, capability, provider, request) {
        const { draft, connection } = draftOf(caller, capability, provider, request);
        const models = await discoverModels(plane, draft, connection, caller.signal);
        // An empty result is returned as an empty list here, since nothing is saved. Long lists
        // are cut at MAX_MODELS.
        return { models: models.slice(0, MAX_MODELS).map(({ name }) => name) };
      },

      async syncModelProviderModelsV1(
        caller,
        _tenantId,
        _workspaceId,
        provider,
        { capability, connectionId = "", retainMissingModels },
      ) {
        if (!isOneOf(capability, ["CHAT", "EMBEDDING", "RERANK", "DECISION"]))
          throw new ApiError(400, "MODEL_PROVIDER_SYNC_UNSUPPORTED");
        // Loaded without a tag, because the caller sends none. Its version becomes the tag for the
        // second read, so a sync that started from version 4 is refused if 5 has been saved by the
        // time the models arrive.
        const asked = existing(caller, capability, provider);
        const discovered = await discoverModels(
          plane,
          asked,
          requireConnection(asked, connectionId),
          caller.signal,
        );
        // Refused before the merge: with retainMissingModels off, an empty answer would otherwise
        // count against the models already there.
        if (discovered.length === 0) throw new ApiError(409, "MODEL_PROVIDER_MODEL_REQUIRED");
        // Read again: a permission may have changed meanwhile, which leaves the version as it is.
        const before = existing(caller, capability, provider, `"${asked.version}"`);
        // The connection is looked up again as well, so that the merge builds on the fresh
        // configuration and not on the one from before the wait.
        const change = withDiscoveredModels(
          before,
          requireConnection(before, connectionId),
          discovered,
          retainMissingModels,
        );
        const after = commitChange(plane, caller, before, change, "MODEL_SYNC");
        // Taken from the committed configuration, so the reply lists what the connection holds
        // now, including retained models, and not merely what was discovered.
        const connection = requireConnection(after, connectionId);
        const models = connection.models.map((model) => connectionModelName(connection.id, model));
        return {
          models,
          visionModels: models.filter((name) => hasVision(after, name)),
          configuration: toResource(plane, caller, after),
        };
      },
    };
  },
});
