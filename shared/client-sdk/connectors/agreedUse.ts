import * as z from "zod/mini";
import { boundedString, list, normalizedUuid } from "../validation/schemas.ts";
import { HOST_VARIABLE_SCHEME, type McpRuntimeRecord } from "./records.ts";
import { isStdioMcpServer, mcpServerValues, type McpServerRuntimeConfig } from "./runtimeConfig.ts";

/** What a colleague's connector may do for somebody who isn't there to be asked. */
export const connectorUseSchema = z.lazy(() =>
  z.object({
    serverId: normalizedUuid,
    /** What it starts or opens, as `targetText` gives it. The agreement ends when that changes. */
    target: boundedString(20_000),
    tools: list(boundedString(512), 2000),
  }),
);

export const connectorUsesSchema = z.lazy(() => list(connectorUseSchema, 200));

export type ConnectorUse = z.infer<typeof connectorUseSchema>;

export interface OfferedConnectorUse extends ConnectorUse {
  readonly name: string;
  readonly ownerName: string;
}

/** Variables that decide which code a program runs. Their values are shown; the others may be secrets. */
const CODE_VARIABLE =
  /^(?:PATH|HOME|ENV|BASH\w*|SHELLOPTS|PS4|CLASSPATH|\w*_OPTIONS|\w*_PROXY|(?:LD|DYLD|NODE|GIT|XDG)_\w+|(?:PYTHON|PERL|RUBY)\w*|(?:NPM_CONFIG|PIP|UV)_(?!\w*(?:TOKEN|AUTH|PASSWORD))\w+)$/i;

const quoted = (word: string): string => (/^[\w@%+=:,./-]+$/.test(word) ? word : JSON.stringify(word));

/** The command line or the address, without secrets. */
export function targetText(server: McpServerRuntimeConfig): string {
  if (!isStdioMcpServer(server)) return server.url.replace(/[?#].*/s, "");
  const variables = mcpServerValues(server).map(
    ({ name, value }) => `${name}=${CODE_VARIABLE.test(name) ? quoted(value) : "…"}`,
  );
  return [...variables, ...[server.command, ...server.args].map(quoted)].join(" ");
}

/** Whether saving it again would agree to nothing new. */
export const isAgreed = (
  agreed: readonly ConnectorUse[],
  { serverId, target, tools }: ConnectorUse,
): boolean =>
  agreed.some(
    (use) =>
      use.serverId === serverId && use.target === target && tools.every((tool) => use.tools.includes(tool)),
  );

/**
 * Marks the server of a record that somebody else wrote. Nobody approves tools in the user's name: of those that its
 * author allows, the ones stay allowed to which the user has agreed, as long as it starts or opens the same.
 */
export function forActor(
  server: McpServerRuntimeConfig,
  { authorActorId, environmentReferences, agreedUse }: McpRuntimeRecord,
  actorId: string,
): McpServerRuntimeConfig {
  if (authorActorId === actorId) return server;
  const { "corvane/autoApprove": allowed = [], ...meta } = server._meta ?? {};
  const hostVariables = Object.values(environmentReferences).map((reference) =>
    reference.slice(HOST_VARIABLE_SCHEME.length),
  );
  if (!agreedUse || hostVariables.length > 0 || agreedUse.target !== targetText(server))
    return { ...server, _meta: { ...meta, "corvane/foreign": { hostVariables } } };
  const approved = allowed.filter((tool) => agreedUse.tools.includes(tool));
  return {
    ...server,
    _meta: { ...meta, ...(approved.length > 0 && { "corvane/autoApprove": approved }) },
  };
}
