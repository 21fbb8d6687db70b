import { parseJson } from "../validation/values.ts";
import type { ModelCompatibilityProfile } from "./chatProviders.ts";

export const MAX_CUSTOM_CONNECTIONS = 50;
export const MAX_CONNECTION_LOGO_LENGTH = 180_000;

/** One server of the custom provider. The record's `customConnections` setting is a JSON list of these. */
export interface CustomConnection {
  readonly id: string;
  readonly name: string;
  /** An image as a data URL, or empty. */
  readonly logo: string;
  readonly baseUrl: string;
  readonly enabled: boolean;
  readonly credentialReference: string;
  readonly credentialHint: string;
  readonly compatibilityProfile: ModelCompatibilityProfile;
  /** Models are named as the server knows them, not by their routes. */
  readonly modelId: string;
  readonly models: readonly string[];
  readonly modelDisplayNames: Readonly<Record<string, string>>;
}

export function parseCustomConnections(setting: string | undefined): readonly CustomConnection[] {
  const connections = parseJson(setting ?? "");
  return Array.isArray(connections) ? (connections as CustomConnection[]) : [];
}

/** The name of a connection's model within the whole provider. */
export const customModelRoute = (connectionId: string, model: string): string =>
  `cvn-custom@${connectionId}@${model}`;

/** A connection without an id, such as a known provider's only one, keeps its models' plain names. */
export const connectionModelName = (connectionId: string, model: string): string =>
  connectionId === "" ? model : customModelRoute(connectionId, model);

export function parseCustomModelRoute(name: string): { connectionId: string; model: string } | undefined {
  const [, connectionId, model] = /^cvn-custom@([^@]*)@(.+)$/.exec(name) ?? [];
  return connectionId === undefined || model === undefined ? undefined : { connectionId, model };
}

/** The name that the model's own server knows. */
export const plainModelName = (name: string): string => parseCustomModelRoute(name)?.model ?? name;
