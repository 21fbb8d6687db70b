/*
 * Fetches the models a provider lists for a capability and merges them into a configuration.
 * discoverModels builds the upstream with an empty model name, since none is chosen yet, and has
 * listServingModels drop what the capability can't use. withDiscoveredModels takes such a list and
 * returns a new configuration; saving it is left to the caller.
 */
import type { ModelCapability } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { connectionModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import type { ControlPlane } from "../../module.ts";
import type { Configuration, Connection } from "../configurations.ts";
import { servesCapability } from "../modelTraits.ts";
import { modelNames, upstreamOf } from "../offerings.ts";
import type { Upstream } from "../upstream/endpoints.ts";
import { listProviderModels, type ListedModel } from "../upstream/modelList.ts";
import { withConnection } from "./applySettings.ts";
import { MAX_MODELS } from "./changes.ts";

const PROVIDER_TIMEOUT_MS = 30_000;

/**
 * Aborts on whichever comes first, the caller's signal or the time limit, which starts running
 * when this is called.
 */
export const withProviderTimeout = (signal: AbortSignal) =>
  AbortSignal.any([signal, AbortSignal.timeout(PROVIDER_TIMEOUT_MS)]);

/** The provider's own list for the capability, the best model to begin with first. */
export async function listServingModels(
  upstream: Upstream,
  capability: ModelCapability,
  signal: AbortSignal,
) {
  const listed = await listProviderModels(upstream, signal, capability);
  return listed.filter(({ name }) => servesCapability(name, capability));
}

export const discoverModels = (
  plane: ControlPlane,
  configuration: Configuration,
  connection: Connection,
  signal: AbortSignal,
): Promise<ListedModel[]> =>
  listServingModels(
    upstreamOf(plane, { configuration, connection, model: "" }),
    configuration.capability,
    withProviderTimeout(signal),
  );

/** The configuration with a connection's models as its provider now lists them. */
export function withDiscoveredModels(
  configuration: Configuration,
  connection: Connection,
  listed: readonly ListedModel[],
  retainMissing: boolean,
): Configuration {
  // The provider's order is kept, and it decides which new models fit below and which one may
  // become the selected model.
  const discovered = listed.map(({ name }) => name);
  const kept = connection.models.filter(
    (model) => retainMissing || discovered.includes(model) || connection.manualModels.includes(model),
  );
  // Models dropped from this connection free their places. With a configuration 3 names below
  // MAX_MODELS and 2 models dropped, 5 new ones fit.
  const room = MAX_MODELS - modelNames(configuration).length + connection.models.length - kept.length;
  const added = discovered.filter((model) => !kept.includes(model)).slice(0, room);
  const models = [...kept, ...added];
  // A selected model that is gone gives way to the first one left, kept models before added ones,
  // or to "" if none remain. A newly added model selected here is not put among the disabled ones.
  const modelId = models.includes(connection.modelId) ? connection.modelId : (models[0] ?? "");
  // Nobody knows what a custom server's models cost, so an administrator switches each on with its price.
  const unpriced = connection.id === "" ? [] : added.filter((model) => model !== modelId);
  // Fresh profiles replace older ones of the same name, while profiles of models no longer listed
  // stay.
  return {
    ...withConnection(configuration, {
      ...connection,
      models,
      modelId,
      modelProfiles: {
        ...connection.modelProfiles,
        ...Object.fromEntries(listed.map(({ name, profile }) => [name, profile])),
      },
    }),
    disabledModels: [
      ...configuration.disabledModels,
      ...unpriced.map((model) => connectionModelName(connection.id, model)),
    ],
  };
}
