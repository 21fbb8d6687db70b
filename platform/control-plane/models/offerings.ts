/*
 * Turns a workspace's stored configurations into the models that can be called, decides who may
 * use them, and prepares the address and key for calling one. Configurations are flattened into
 * offerings, which are looked up by name or listed with defaults first, then checked against a
 * user's permission and finally handed to upstreamOf. Listing and lookup don't check permissions,
 * so callers do that through mayUse or requireUsable. Offerings and opened keys are cached by
 * object identity.
 */
import { FIXED_BASE_URLS, type ModelCapability } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { connectionModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import {
  DEFAULT_MODEL_USAGE_PERMISSION,
  type ModelUsagePermission,
} from "@corvane/client-sdk/modelProviders/usagePermission.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { openSecret } from "../storage/sealedSecrets.ts";
import { hasRole } from "../workspaces/membership.ts";
import { listConfigurations, type Configuration, type Connection } from "./configurations.ts";
import type { Upstream } from "./upstream/endpoints.ts";
import { ProviderFailure } from "./upstream/http.ts";

/** A model that is switched on, as are its connection and its provider. */
export interface Offering {
  readonly configuration: Configuration;
  readonly connection: Connection;
  /** Its name in the workspace. */
  readonly name: string;
  /** Its name at the provider. */
  readonly model: string;
}

export type ModelUser = Pick<WorkspaceCaller, "actorId" | "role">;

/**
 * Includes switched-off models and connections, unlike offeringsOf.
 */
export const modelNames = ({ connections }: Pick<Configuration, "connections">): string[] =>
  connections.flatMap(({ id, models }) => models.map((model) => connectionModelName(id, model)));

/**
 * Keyed by the object itself, so a configuration changed in place would keep its old offerings; a
 * change needs a new object.
 */
const offeringsCache = new WeakMap<Configuration, ReadonlyMap<string, Offering>>();

/** By name, the default model first. */
export function offeringsOf(configuration: Configuration): ReadonlyMap<string, Offering> {
  const cached = offeringsCache.get(configuration);
  if (cached) return cached;
  const disabled = new Set(configuration.disabledModels);
  // Gives 1 for the default and 0 for others. When only the second of two is the default, 1 - 0 is
  // positive and moves it ahead; ties keep their order, as the sort is stable.
  const isDefault = ({ name }: Offering) => Number(name === configuration.defaultModel);
  const offerings = configuration.connections
    .filter(({ enabled }) => enabled && configuration.enabled)
    .flatMap((connection) =>
      connection.models.map((model) => ({
        configuration,
        connection,
        model,
        name: connectionModelName(connection.id, model),
      })),
    )
    .filter(({ name }) => !disabled.has(name))
    .toSorted((one, other) => isDefault(other) - isDefault(one));
  // A Map keeps insertion order, so the sorting survives for callers that take the first value. A
  // default model that is disabled is simply absent.
  const byName = new Map(offerings.map((offering) => [offering.name, offering]));
  offeringsCache.set(configuration, byName);
  return byName;
}

/** The workspace's default first. */
export const listOfferings = (
  plane: ControlPlane,
  scope: WorkspaceScope,
  capability: ModelCapability,
): Offering[] =>
  listConfigurations(plane, scope, capability)
    .toSorted((one, other) => Number(other.isDefault) - Number(one.isDefault))
    .flatMap((configuration) => [...offeringsOf(configuration).values()]);

/**
 * Takes the name in the workspace, not the provider's. Gives undefined both for an unknown
 * provider and for a model that is switched off.
 */
export function findOffering(
  plane: ControlPlane,
  scope: WorkspaceScope,
  capability: ModelCapability,
  provider: string,
  name: string,
) {
  const configuration = listConfigurations(plane, scope, capability).find(
    (each) => each.provider === provider,
  );
  return configuration && offeringsOf(configuration).get(name);
}

/**
 * The own-property check keeps a model named like an inherited member, such as "constructor", from
 * finding that member instead of a permission.
 */
export const permissionOf = ({ permissions }: Configuration, name: string): ModelUsagePermission =>
  (Object.hasOwn(permissions, name) && permissions[name]) || DEFAULT_MODEL_USAGE_PERMISSION;

/**
 * Under "MEMBERS" the list alone decides, so an administrator who isn't on it is denied. Any scope
 * besides these two asks for the ADMIN role.
 */
export const permits = ({ scope, memberIds }: ModelUsagePermission, { actorId, role }: ModelUser): boolean =>
  scope === "WORKSPACE" || (scope === "MEMBERS" ? memberIds.includes(actorId) : hasRole(role, "ADMIN"));

export const mayUse = ({ configuration, name }: Offering, user: ModelUser): boolean =>
  permits(permissionOf(configuration, name), user);

/** The first that the user may use. Distinguishes having none from all being denied. */
export function requireUsable<Each extends Offering>(candidates: readonly Each[], user: ModelUser): Each {
  const usable = candidates.find((each) => mayUse(each, user));
  if (usable) return usable;
  throw candidates.length > 0
    ? new ApiError(403, "MODEL_USAGE_DENIED")
    : new ApiError(404, "MODEL_PROVIDER_NOT_CONFIGURED");
}

/** The catalogue has only a placeholder for Jev's address; the deployment names the real one. */
function resolveBaseUrl(baseUrl: string): string {
  if (baseUrl !== FIXED_BASE_URLS.JEV) return baseUrl;
  const url = URL.parse(process.env["CORVANE_JEV_API_URL"] ?? "");
  // URL.parse gives null instead of throwing, so an unset variable and a malformed address end in
  // the same failure as a scheme other than http or https.
  if (!url || !/^https?:$/.test(url.protocol))
    throw new ProviderFailure("MODEL_PROVIDER_ADDRESS_NOT_CONFIGURED");
  return url.href;
}

/** A changed connection is another object. */
const openKeys = new WeakMap<Connection, string>();

function keyOf(plane: ControlPlane, connection: Connection): string {
  const key =
    openKeys.get(connection) ??
    openSecret(plane, connection.credentialReference, connection.sealedCredential);
  // Reached only if opening succeeded, so a failure isn't remembered and the next call tries
  // again.
  openKeys.set(connection, key);
  return key;
}

/**
 * Needs no workspace name, so a model can be called without a complete offering. The address is
 * resolved before the key is opened, so a missing address fails first.
 */
export const upstreamOf = (
  plane: ControlPlane,
  { configuration, connection, model }: Omit<Offering, "name">,
): Upstream => ({
  provider: configuration.provider,
  baseUrl: resolveBaseUrl(connection.baseUrl),
  apiKey: keyOf(plane, connection),
  model,
  profile: connection.compatibilityProfile,
});
