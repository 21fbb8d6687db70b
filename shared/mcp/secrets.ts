import { findMcpCatalogDefinition } from "@corvane/client-sdk/connectors/catalog.ts";
import {
  builtinIdOf,
  isStdioMcpServer,
  mcpServerValues,
  type McpServerRuntimeConfig,
  type NamedValue,
} from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { isSecretName } from "@corvane/client-sdk/text/redaction.ts";
import { INHERITED_ENVIRONMENT } from "./stdioChannel.ts";

const MIN_NAMED_LENGTH = 4;
const MIN_UNNAMED_LENGTH = 8;
const ABSOLUTE_PATH = /^(?:\/|[A-Za-z]:[\\/])/;

/** Masking every "1" or folder that a server was given would garble its results. */
function isSecret({ name, value }: NamedValue): boolean {
  if (isSecretName(name) || /key|auth|cookie/i.test(name)) return value.length >= MIN_NAMED_LENGTH;
  return (
    value.length >= MIN_UNNAMED_LENGTH && !ABSOLUTE_PATH.test(value) && !INHERITED_ENVIRONMENT.includes(name)
  );
}

function secretsInUrl(text: string): string[] {
  const url = URL.parse(text);
  if (!url) return [];
  const parts = [...url.searchParams, ["password", url.password] as const];
  return parts.filter(([name, value]) => isSecret({ name, value })).map(([, value]) => value);
}

/** What must not come back from a server, in the forms in which it might. */
export function secretsOf(server: McpServerRuntimeConfig): string[] {
  const fields = findMcpCatalogDefinition(builtinIdOf(server))?.fields;
  const values = mcpServerValues(server)
    .filter((pair) => fields?.find(({ key }) => key === pair.name)?.isSecret ?? isSecret(pair))
    .flatMap(({ value }) => [value, value.replace(/^(?:Bearer|Basic) +/i, ""), ...secretsInUrl(value)]);
  return [...values, ...(isStdioMcpServer(server) ? [] : secretsInUrl(server.url))].flatMap((secret) => [
    secret,
    JSON.stringify(secret).slice(1, -1),
  ]);
}
