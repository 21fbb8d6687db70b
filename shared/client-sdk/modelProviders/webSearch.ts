import { isOneOf, isRecord, isString, parseJson } from "../validation/values.ts";
import { FIXED_BASE_URLS } from "./catalog.ts";

/** The search services that agents know, each with the variable that brings them a workspace's key. */
export const WEB_SEARCH_PROVIDERS = {
  BOCHA: { backend: "bocha", environmentKey: "BOCHA_API_KEY", baseUrl: FIXED_BASE_URLS.BOCHA },
  DEEPSEEK: {
    backend: "deepseek",
    environmentKey: "DEEPSEEK_SEARCH_API_KEY",
    baseUrl: FIXED_BASE_URLS.DEEPSEEK,
  },
  BRAVE: { backend: "brave", environmentKey: "BRAVE_SEARCH_API_KEY", baseUrl: FIXED_BASE_URLS.BRAVE },
} as const;

/** They bring a workspace's keys to the host program and to the sessions of its agents. */
export const WEB_SEARCH_VARIABLES: readonly string[] = [
  ...Object.values(WEB_SEARCH_PROVIDERS).map(({ environmentKey }) => environmentKey),
  "CORVANE_CUSTOM_WEB_SEARCH",
];

export type WebSearchProvider = keyof typeof WEB_SEARCH_PROVIDERS;

export const isWebSearchProvider = (provider: string): provider is WebSearchProvider =>
  Object.hasOwn(WEB_SEARCH_PROVIDERS, provider);

export const WEB_SEARCH_PROTOCOLS = ["TAVILY", "BOCHA", "BRAVE", "EXA", "DEEPSEEK", "DASHSCOPE"] as const;
export type WebSearchProtocol = (typeof WEB_SEARCH_PROTOCOLS)[number];

export interface CustomWebSearchConnection {
  readonly id: string;
  readonly name: string;
  readonly baseUrl: string;
  readonly protocol: WebSearchProtocol;
  readonly logo: string;
  readonly enabled: boolean;
  readonly modelId?: string;
  readonly credentialReference: string;
  readonly credentialHint?: string;
}

/** What every member may know of a workspace's search service. */
export interface WebSearchService {
  /** A provider's name, or the id of a service of the workspace's own. */
  readonly id: string;
  readonly enabled: boolean;
  /** Another key has another one. */
  readonly credentialReference: string;
  /** How agents reach a service of the workspace's own. Only administrators learn it. */
  readonly endpoint?: Pick<CustomWebSearchConnection, "baseUrl" | "protocol" | "modelId">;
}

const INVALID = "MODEL_PROVIDER_WEB_SEARCH_CONFIGURATION_INVALID";

function parseConnection(entry: unknown): CustomWebSearchConnection {
  if (!isRecord(entry)) throw new Error(INVALID);
  const {
    id,
    name,
    baseUrl,
    protocol,
    logo = "",
    enabled,
    modelId,
    credentialReference = "",
    credentialHint,
  } = entry;
  if (
    !isString(id) ||
    !isString(name) ||
    !isString(baseUrl) ||
    !isString(logo) ||
    !isString(credentialReference) ||
    !isOneOf(protocol, WEB_SEARCH_PROTOCOLS) ||
    typeof enabled !== "boolean"
  ) {
    throw new Error(INVALID);
  }
  return {
    id,
    name,
    baseUrl,
    protocol,
    logo,
    enabled,
    ...(isString(modelId) && modelId !== "" && { modelId }),
    credentialReference,
    ...(isString(credentialHint) && { credentialHint }),
  };
}

export function parseCustomWebSearchConnections(setting: unknown): CustomWebSearchConnection[] {
  if (setting === undefined || setting === "") return [];
  const entries = isString(setting) ? parseJson(setting) : undefined;
  if (!Array.isArray(entries)) throw new Error(INVALID);
  return entries.map(parseConnection);
}

/** The HTTP status in the message of a failed connection test. */
export const webSearchFailureStatus = (message: string): string | undefined =>
  /\bHTTP (\d{3})\b/.exec(message)?.[1];
