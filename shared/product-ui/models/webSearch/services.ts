/*
 * Translates between the stored web search settings, the `WebSearchService` that rows and the
 * sheet show, and the input that is saved. `knownServices` and `customServices` read the settings,
 * `sameService` finds a service again after a reload, `serviceFields` gives its editable part, and
 * `serviceInput` puts edited fields back onto a service. An empty hint stands for "no key stored"
 * throughout.
 */
import { DISPLAY_NAMES } from "@corvane/client-sdk/modelProviders/catalog.ts";
import {
  WEB_SEARCH_PROVIDERS,
  type WebSearchProtocol,
  type WebSearchProvider,
} from "@corvane/client-sdk/modelProviders/webSearch.ts";
import type { Translate } from "@corvane/localization";
import type { FieldLabels } from "../../data/useSharedEdit.ts";
import { CREDENTIAL_MASK } from "../records.ts";
import type { WebSearchInput, WebSearchService, WebSearchSettings } from "./types.ts";

export const PROTOCOL_NAMES = {
  TAVILY: "Tavily",
  BOCHA: "Bocha",
  BRAVE: "Brave",
  EXA: "Exa",
  DEEPSEEK: "DeepSeek",
  DASHSCOPE: "DashScope",
} as const;

/**
 * Yields a service for each known provider, configured or not. Without a configuration it has
 * version 0, an empty hint and is off.
 */
export const knownServices = ({ configurations, keysHere }: WebSearchSettings): WebSearchService[] =>
  (Object.keys(WEB_SEARCH_PROVIDERS) as WebSearchProvider[]).map((provider) => {
    // A stored configuration with an empty hint gets the mask instead, so that it isn't taken for
    // one without a key.
    const stored = configurations.find((each) => each.provider === provider);
    return {
      provider,
      version: stored?.version ?? 0,
      name: DISPLAY_NAMES[provider],
      hint: stored ? stored.credentialHint || CREDENTIAL_MASK : "",
      hasKeyHere: keysHere.includes(provider),
      enabled: stored?.enabled ?? false,
    };
  });

/**
 * Connections of one configuration share its version, but each has its own name, key hint and
 * enabled state.
 */
export const customServices = ({ configurations, keysHere }: WebSearchSettings): WebSearchService[] =>
  configurations.flatMap(({ customConnections = [], version }) =>
    customConnections.map((connection) => ({
      provider: "CUSTOM",
      version,
      name: connection.name,
      hint: connection.credentialHint || CREDENTIAL_MASK,
      hasKeyHere: keysHere.includes(connection.id),
      enabled: connection.enabled,
      connection,
    })),
  );

const customVersion = ({ configurations }: WebSearchSettings) =>
  configurations.find(({ provider }) => provider === "CUSTOM")?.version ?? 0;

/**
 * The id is made here, before anything is saved, so the connection can be recognised in later
 * settings.
 */
export const newCustomService = (settings: WebSearchSettings): WebSearchService => ({
  provider: "CUSTOM",
  version: customVersion(settings),
  name: "",
  hint: "",
  hasKeyHere: false,
  enabled: true,
  connection: { id: crypto.randomUUID(), name: "", baseUrl: "", protocol: "TAVILY", logo: "", enabled: true },
});

/** The service as these settings have it. */
export function sameService(service: WebSearchService, settings: WebSearchSettings): WebSearchService {
  const { provider, connection, hint } = service;
  // Known services have no connection, so their ids match as undefined. Custom ones need the id,
  // as they share a provider.
  const stored = [...knownServices(settings), ...customServices(settings)].find(
    (each) => each.provider === provider && each.connection?.id === connection?.id,
  );
  if (stored) return stored;
  // A hint means the connection was stored once, so it must have been removed. Without one it is
  // still new and just needs the current version, which another saved connection may have raised.
  if (hint !== "") throw new Error("MODEL_PROVIDER_CONNECTION_NOT_FOUND");
  return { ...service, version: customVersion(settings) };
}

/** What an administrator can change about a service. Its logo can't be told in words. */
export const serviceFields = ({ enabled, connection }: WebSearchService) => ({
  /** Nobody can read the stored one. */
  credential: "",
  enabled,
  name: connection?.name ?? "",
  protocol: connection?.protocol,
  baseUrl: connection?.baseUrl ?? "",
  modelId: connection?.modelId ?? "",
});

export type ServiceFields = ReturnType<typeof serviceFields>;

/**
 * The protocol also brings a function that turns its value into a readable name.
 */
export const serviceLabels = (t: Translate): FieldLabels<ServiceFields> => ({
  credential: t("models.form.apiKey"),
  enabled: t("common.status"),
  name: t("common.name"),
  protocol: [
    t("settings.webSearch.protocol"),
    (protocol: WebSearchProtocol | undefined) => (protocol ? PROTOCOL_NAMES[protocol] : ""),
  ],
  baseUrl: t("models.form.baseUrl"),
  modelId: t("models.custom.modelId"),
});

/**
 * For a connection that is switched off, the outer `enabled` is true and the inner one false. For
 * a known service the outer one is the switch itself. `texts` holds name, base URL and model id,
 * which replace the stored ones.
 */
export const serviceInput = (
  { provider, version, connection }: WebSearchService,
  { credential, enabled, protocol, ...texts }: ServiceFields,
  logo = connection?.logo ?? "",
): WebSearchInput => ({
  provider,
  version,
  credential,
  // The provider stays on, whatever becomes of one of its connections.
  enabled: connection !== undefined || enabled,
  ...(connection && {
    connection: { ...connection, ...texts, protocol: protocol ?? connection.protocol, logo, enabled },
  }),
});
