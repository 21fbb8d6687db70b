import { isSecretName } from "../text/redaction.ts";
import { MASKED_VALUE } from "../validation/boundedJson.ts";
import { isRecord, isString, type ValueRecord } from "../validation/values.ts";
import { findComponentSchema } from "./components/registry.ts";
import { withRemadeHttpProjections } from "./http/parameters.ts";

/**
 * The keys that people type into steps which call a server: password fields, and headers and parameters whose names
 * say so. Whoever edits the flow gets a sealed text in place of each, and sends it back with the step. It stands for
 * the key only where a key would be hidden again, and only for the server that the key was entered for.
 */

const SEALED = /^\[已脱敏 (\S+) ([\w+/=]+)\]$/;
const ANY_SEALED = /\[已脱敏 \S+ [\w+/=]+\]/;

export const sealedText = (server: string, sealed: string): string =>
  `${MASKED_VALUE.slice(0, -1)} ${encodeURIComponent(server)}- ${sealed}]`;

export const isSealed = (value: unknown): value is string => isString(value) && SEALED.test(value);

/** What was sealed for this server, or before there was one; undefined for any other text. */
export function sealedFor(server: string, text: string) {
  const [, owner, sealed] = SEALED.exec(text) ?? [];
  const found = [server, ""].find((each) => owner === `${encodeURIComponent(each)}-`);
  return sealed === undefined || found === undefined ? undefined : { server: found, sealed };
}

/** A reference names where the value comes from. */
const REFERENCE = /\{\{.*\}\}|\$\{.*\}/s;
/** What stands before a key, which people may still have to fetch. */
const SCHEME = /^\s*(?:bearer|basic|token|apikey)?\s*$/i;
const ANY_UUID = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/gi;
/** All before the path, as it is written: a reference right behind a host may name another one. */
const SERVER = /^(?:https?:\/\/)?((?:\{\{[^{}]*\}\}|[^{}/?#\\])+)(?<!:)(?=[/?#\\]|$)/i;

/** Copies of a step refer to copies of other steps. */
const written = (value: unknown) => (isString(value) ? value.trim().replace(ANY_UUID, "") : String(value));

function serverOf(field: string, { url, host, port }: ValueRecord): string {
  // It names its server itself.
  if (field === "connection_uri") return field;
  if (url === undefined) return written(host ?? "") && `${written(host)}:${written(port)}`;
  const address = written(url);
  return (SERVER.exec(address)?.[1] ?? address).toLowerCase();
}

type Change = (secret: string, server: string) => string;

function changeIn(value: unknown, isSecret: boolean, change: (secret: string) => string): unknown {
  if (isString(value))
    return isSecret && !SCHEME.test(value) && !REFERENCE.test(value) ? change(value) : value;
  if (Array.isArray(value)) return value.map((item) => changeIn(item, false, change));
  if (!isRecord(value)) return value;
  const { name, type = "string" } = value;
  const isNamed = isString(name) && isSecretName(name.trim()) && type === "string";
  return Object.fromEntries(
    Object.entries(value).map(([key, entry]) => [
      key,
      changeIn(entry, isSecretName(key) || (isNamed && key === "value"), change),
    ]),
  );
}

/** The configuration with what `change` makes of each key in it. */
export function changeStepSecrets(
  componentKey: string,
  configuration: ValueRecord,
  change: Change,
): ValueRecord {
  const { fields = {}, aliases = {} } = findComponentSchema(componentKey) ?? {};
  const sensitive = Object.keys(fields).filter((field) => fields[field]?.sensitive === true);
  if (sensitive.length === 0) return configuration;
  const own = new Set(sensitive.flatMap((field) => [field, ...(aliases[field] ?? [])]));
  const changed: ValueRecord = Object.fromEntries(
    Object.entries(configuration).map(([field, value]) => {
      const server = serverOf(field, configuration);
      return [field, changeIn(value, own.has(field), (secret) => change(secret, server))];
    }),
  );
  return withRemadeHttpProjections(configuration, changed);
}

/** The fields with keys that can't be used there: they were entered for another server or another setting. */
export function fieldsOfStraySecrets(componentKey: string, configuration: ValueRecord): string[] {
  const rest = changeStepSecrets(componentKey, configuration, (secret, server) =>
    sealedFor(server, secret) === undefined ? secret : "",
  );
  if (rest === configuration) return [];
  const stray = Object.keys(rest).filter((field) => ANY_SEALED.test(JSON.stringify(rest[field] ?? "")));
  const { fields = {} } = findComponentSchema(componentKey) ?? {};
  // What isn't a password field of its own is edited in the request's table.
  return [...new Set(stray.map((field) => (fields[field]?.sensitive ? field : "requestParameters")))];
}
