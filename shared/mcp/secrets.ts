import { findMcpCatalogDefinition } from "@corvane/client-sdk/connectors/catalog.ts";
import {
  builtinIdOf,
  isStdioMcpServer,
  mcpServerValues,
  type McpServerRuntimeConfig,
  type NamedValue,
} from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { containsKnownSecret, isSecretName } from "@corvane/client-sdk/text/redaction.ts";

const MIN_LENGTH = 4;
const SECRET_WORD =
  /^(?:pass(?:word|wd|phrase)?|pwd|token|secret|credentials?|auth(?:orization)?|key|cookies?)$/i;
/** `AUTH_URL`, `TOKEN_TYPE`: what surrounds a secret. */
const SETTING = /(?:type|mode|method|ur[il]|host|port|user|name|file|path|dir|region|provider)$/i;
const SWITCH = /^(?:true|false|none|null|\d{1,5})$/i;

const isNamedSecret = (name: string): boolean =>
  isSecretName(name) ||
  (!SETTING.test(name) &&
    name.split(/[^A-Za-z]+|(?<=[a-z])(?=[A-Z])/).some((word) => SECRET_WORD.test(word)));

/** Its name or its form says so. Masking every host or folder that a server was given would garble its results. */
const isSecret = ({ name, value }: NamedValue): boolean =>
  value.length >= MIN_LENGTH && ((isNamedSecret(name) && !SWITCH.test(value)) || containsKnownSecret(value));

function secretsInUrl(text: string): string[] {
  const url = URL.parse(text);
  if (!url) return [];
  const parts = [...url.searchParams, ["password", url.password] as const];
  return parts.filter(([name, value]) => isSecret({ name, value })).map(([, value]) => value);
}

const inAllForms = (secrets: readonly string[]): string[] =>
  secrets.flatMap((secret) => [secret, JSON.stringify(secret).slice(1, -1)]);

/** What must not be read in what a program says that has the variables. */
export const secretValues = (variables: Readonly<Record<string, string>>): string[] =>
  inAllForms(
    Object.entries(variables).flatMap(([name, value]) => [
      ...(isSecret({ name, value }) ? [value] : []),
      ...secretsInUrl(value),
    ]),
  );

/** What must not come back from a server, in the forms in which it might. */
export function secretsOf(server: McpServerRuntimeConfig): string[] {
  const fields = findMcpCatalogDefinition(builtinIdOf(server))?.fields;
  const values = mcpServerValues(server).flatMap((pair) => {
    const { value } = pair;
    const hides = fields?.find(({ key }) => key === pair.name)?.isSecret ?? isSecret(pair);
    return [...(hides ? [value, value.replace(/^(?:Bearer|Basic) +/i, "")] : []), ...secretsInUrl(value)];
  });
  return inAllForms([...values, ...(isStdioMcpServer(server) ? [] : secretsInUrl(server.url))]);
}
