import { hash } from "node:crypto";
import { findMcpCatalogDefinition } from "@corvane/client-sdk/connectors/catalog.ts";
import type { McpCredentialMode } from "@corvane/client-sdk/connectors/employeeMcp.ts";
import { STORED_VALUE_REFERENCE, type McpConnectorInput } from "@corvane/client-sdk/connectors/records.ts";
import { ownsOrAdministers } from "../agents/permissions.ts";
import type { Member } from "../agents/services.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import { field, recordTable, type StoredRecord, type WorkspaceScope } from "../storage/records.ts";
import { openSecret } from "../storage/sealedSecrets.ts";
import { findMembership, hasRole, isFormerMember, lastNameOf } from "../workspaces/membership.ts";

export type Values = Readonly<Record<string, string>>;

export interface ServerFields extends Omit<McpConnectorInput, "configurationValues"> {
  readonly ownerActorId: string;
  /** Who last changed what the server runs or reaches; the owner, if absent. */
  readonly authorActorId?: string;
  readonly lifecycle: "ACTIVE" | "ARCHIVED";
  /** Only its owner sees, changes and binds it. Only such a server stores values. */
  readonly isPrivate?: boolean;
  readonly sealedValues?: string;
  readonly credentialMode?: McpCredentialMode;
}

export type Server = StoredRecord<ServerFields>;

export const mcpServerRecords = recordTable<ServerFields>({
  name: "mcp_servers",
  aggregateType: "mcp_server",
  notFoundCode: "MCP_SERVER_NOT_FOUND",
  conflictCode: "RUDUZOROR_MCP_VERSION_CONFLICT",
  event: ({ isPrivate, ownerActorId }) => (isPrivate ? { targetUserId: ownerActorId } : {}),
});

export const serverNotFound = () => new ApiError(404, "MCP_SERVER_NOT_FOUND");
export const serverInvalid = () => new ApiError(400, "RUDUZOROR_MCP_INVALID");
export const serverDenied = () => new ApiError(403, "RUDUZOROR_MCP_ACCESS_DENIED");

export const isVisibleTo = ({ actorId }: Member, server: Server): boolean =>
  !server.isPrivate || server.ownerActorId === actorId;

export const mayEdit = (member: Member, server: Server): boolean =>
  member.role !== "VIEWER" && isVisibleTo(member, server) && ownsOrAdministers(member, server.ownerActorId);

/** A private server goes on serving where its owner has put it. */
export const hasNoOwner = (plane: ControlPlane, { isPrivate, ownerActorId, workspaceId }: Server): boolean =>
  isPrivate === true && findMembership(plane, { actorId: ownerActorId }, workspaceId) === undefined;

/** Somebody else must then be able to end that. */
export const mayStop = (plane: ControlPlane, member: Member, server: Server): boolean =>
  hasRole(member.role, "ADMIN") && hasNoOwner(plane, server);

export const ownerNameOf = (plane: ControlPlane, { workspaceId, ownerActorId }: Server): string =>
  lastNameOf(plane, workspaceId, ownerActorId);

/** Also one that was deleted, of which only its name and its owner say something. */
export const findServer = (plane: ControlPlane, scope: WorkspaceScope, id: string): Server | undefined =>
  mcpServerRecords.find(plane, scope, id.toLowerCase());

export function findActiveServer(plane: ControlPlane, scope: WorkspaceScope, id: string): Server | undefined {
  const server = findServer(plane, scope, id);
  return server?.lifecycle === "ACTIVE" ? server : undefined;
}

/** For the audit log. Arguments and the rest of an address may hold keys. */
export function describeServer(plane: ControlPlane, scope: WorkspaceScope, id: string) {
  const server = findActiveServer(plane, scope, id);
  return server && { ...server, command: server.command.replace(/[?#].*/s, "") };
}

/** Those that the member picks from. */
export const listOwnServers = (plane: ControlPlane, member: Member): Server[] =>
  mcpServerRecords.list(plane, member, {
    where: { ownerActorId: member.actorId, lifecycle: "ACTIVE" },
  });

/** Those that only administrators can still end. */
export const listServersOfFormerMembers = (plane: ControlPlane, member: Member): Server[] =>
  hasRole(member.role, "ADMIN")
    ? mcpServerRecords.list(plane, member, {
        where: { isPrivate: true, lifecycle: "ACTIVE" },
        filter: isFormerMember(fragment`mcp_servers.workspace_id`, field("ownerActorId")),
      })
    : [];

/** Binding a server gives its secrets to everybody who may use the agent. */
export function isBindableServer(plane: ControlPlane, member: Member, id: string): boolean {
  const server = findActiveServer(plane, member, id);
  return server !== undefined && isVisibleTo(member, server);
}

export function requireBindableServer(plane: ControlPlane, member: Member, id: string): void {
  if (!isBindableServer(plane, member, id)) throw serverNotFound();
}

export const valuesContext = (serverId: string) => `mcp-server:${serverId}`;

export const storedKeys = ({
  environmentReferences,
}: Pick<ServerFields, "environmentReferences">): string[] =>
  Object.keys(environmentReferences).filter((key) => environmentReferences[key] === STORED_VALUE_REFERENCE);

export function storedValues(plane: ControlPlane, server: Server): Values {
  if (!server.sealedValues) return {};
  const values = JSON.parse(openSecret(plane, valuesContext(server.id), server.sealedValues)) as Values;
  const keys = storedKeys(server);
  return Object.fromEntries(Object.entries(values).filter(([key]) => keys.includes(key)));
}

/** Every stored value is a secret, unless the catalog says otherwise. */
export function secretKeys(server: ServerFields): string[] {
  const fields = findMcpCatalogDefinition(server.catalogId)?.fields;
  return storedKeys(server).filter((key) => fields?.find((field) => field.key === key)?.isSecret ?? true);
}

export function settingsOf(plane: ControlPlane, server: Server): Values {
  const secrets = secretKeys(server);
  if (secrets.length === storedKeys(server).length) return {};
  return Object.fromEntries(
    Object.entries(storedValues(plane, server)).filter(([key]) => !secrets.includes(key)),
  );
}

/** Changes when the server runs or reaches something else, but not when a secret is replaced. */
export const targetOf = (plane: ControlPlane, server: Server): string =>
  hash(
    "sha256",
    JSON.stringify([
      server.transport,
      server.command,
      server.arguments,
      Object.entries(server.environmentReferences),
      settingsOf(plane, server),
    ]),
  );

/**
 * Whoever changes the target becomes the author, whose program the owner has not approved yet. A change that `stops`
 * the server is also for those who may do no more than that.
 */
export const updateServer = (
  plane: ControlPlane,
  member: Member,
  {
    stops = false,
    ...write
  }: {
    readonly id: string;
    readonly tag: string | null;
    readonly eventType: string;
    readonly stops?: boolean;
  },
  change: (current: Server) => Partial<ServerFields>,
): Server =>
  mcpServerRecords.update(plane, member, { ...write, id: write.id.toLowerCase() }, (current) => {
    if (!mayEdit(member, current) && !(stops && mayStop(plane, member, current))) throw serverDenied();
    const fields = change(current);
    const keepsTarget = targetOf(plane, { ...current, ...fields }) === targetOf(plane, current);
    return keepsTarget ? fields : { ...fields, authorActorId: member.actorId };
  });
