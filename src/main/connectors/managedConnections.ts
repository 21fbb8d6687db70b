/*
 * Lists, starts, polls and disconnects managed connections, and keeps the desktop's railway-ticket
 * server registered. An operation is offered to the local connections first, and goes to the
 * control plane when they do not take it. `loggingIn` lasts between calls, so that a later poll or
 * disconnect can close the browser that a start led to. The two train methods share
 * `trainServers`, which checks the current scope against the owner they were given.
 */
import { TRAIN_CATALOG_ID, TRAIN_COMMAND } from "@corvane/client-sdk/connectors/catalog.ts";
import { mcpProblemCode } from "@corvane/client-sdk/connectors/failures.ts";
import {
  isLocalMcpProvider,
  isManagedMcpProvider,
  MCP_MANAGED_PROVIDERS,
  MCP_STATUS_UNAVAILABLE,
  normalizeMcpManagedConnection,
  type ManagedConnectionView,
  type ManagedMcpOperation,
} from "@corvane/client-sdk/connectors/managed.ts";
import { canConfigurePersonalMcp } from "@corvane/client-sdk/connectors/records.ts";
import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { SkillServiceScope } from "../skills/scope.ts";
import { ACCESS_DENIED, ownerOf, type ConnectorsContext } from "./context.ts";

type Views = readonly ManagedConnectionView[];

/**
 * Shown when the control plane can't give a status, so that these providers stay in the list,
 * marked as failed.
 */
const PLACEHOLDERS: Views = MCP_MANAGED_PROVIDERS.filter(
  ({ authentication }) => authentication === "oauth",
).map(({ id }) => ({ providerId: id, state: "failed", errorCode: MCP_STATUS_UNAVAILABLE }));

/**
 * One view or a list of them both become a list, so callers need not tell them apart.
 */
const normalized = (response: unknown): Views => [response].flat().map(normalizeMcpManagedConnection);

function fail(failure: unknown): never {
  throw new Error(mcpProblemCode(failure, "RUDUZOROR_MCP_OPERATION_FAILED"));
}

/**
 * A failure without a status, such as one of the network, counts too. So 503 leads to
 * placeholders, while 403 makes the listing fail.
 */
function isStatusUnavailable(failure: unknown): boolean {
  const status = failure instanceof ControlPlaneFailure ? failure.status : undefined;
  return status === undefined || status === 404 || status >= 500;
}

/** The connectors that are connected with one click, on this desktop or through the control plane. */
export function managedConnections({
  client,
  scope: scopeOf,
  localConnections,
  closeLoginBrowser,
}: ConnectorsContext) {
  /** The WPS connection whose login has a browser open. */
  let loggingIn: string | undefined;

  async function list(scope: SkillServiceScope): Promise<Views> {
    const [local = [], remote] = await Promise.all([
      localConnections().then((connections) => connections?.list(ownerOf(scope))),
      client
        .listMcpConnectionsV1(scope.tenantId, scope.workspaceId, scope.bearer)
        .then(normalized, (failure: unknown) =>
          isStatusUnavailable(failure) ? PLACEHOLDERS : fail(failure),
        ),
    ]);
    // For a provider that both sides report, the local view wins. Local views come last.
    return [...remote.filter((entry) => local.every((own) => own.providerId !== entry.providerId)), ...local];
  }

  // `undefined` passes the operation on to the control plane. An empty list does not: it means
  // that the disconnect was done here.
  async function operateLocally(scope: SkillServiceScope, operation: ManagedMcpOperation, id: string) {
    const [local, owner] = [await localConnections(), ownerOf(scope)];
    if (!local) return undefined;
    // A start names a provider, as there may be no connection yet. The other operations name a
    // connection, so ownership decides.
    if (operation === "start") return isLocalMcpProvider(id) ? [await local.start(owner, id)] : undefined;
    if (!(await local.owns(owner, id))) return undefined;
    if (operation === "poll") return [await local.poll(owner, id)];
    await local.disconnect(owner, id);
    return [];
  }

  /** An install runs in the background, and must not act for whoever has signed in since. */
  async function trainServers(owner: WorkbenchOwnerScope, registers: boolean) {
    const scope = await scopeOf(owner.workspaceId);
    const isOwner = scope.tenantId === owner.tenantId && scope.actorId === owner.actorId;
    // Registering also needs the role for personal connectors. Archiving needs only the same
    // tenant and user.
    if (!isOwner || (registers && !canConfigurePersonalMcp(scope.role))) throw new Error(ACCESS_DENIED);
    const path = [scope.tenantId, scope.workspaceId] as const;
    const servers = (await client.listMcpServersV1(...path, "false", scope.bearer)).filter(
      ({ catalogId, ownerActorId }) => catalogId === TRAIN_CATALOG_ID && ownerActorId === scope.actorId,
    );
    return { path, bearer: scope.bearer, servers };
  }

  return {
    async managedMcp(workspaceId: string, operation: ManagedMcpOperation, id = ""): Promise<Views> {
      const scope = await scopeOf(workspaceId);
      if (operation === "list") return list(scope);
      // A start takes a known provider id, the others 36 characters of hex digits and dashes, so
      // `../x` is refused. A list has returned already and needs no id.
      if (operation === "start" ? !isManagedMcpProvider(id) : !/^[0-9a-f-]{36}$/i.test(id))
        throw new Error("RUDUZOROR_MCP_INVALID");
      if (!canConfigurePersonalMcp(scope.role)) throw new Error(ACCESS_DENIED);
      const local = await operateLocally(scope, operation, id);
      if (local) return local;
      const response = await client
        .operateMcpConnectionV1(scope.tenantId, scope.workspaceId, id, operation, scope.bearer)
        .catch(fail);
      const views = operation === "disconnect" ? [] : normalized(response);
      const awaited = views.find(({ state }) => state === "awaiting_authorization");
      // A WPS login that waits for consent is remembered by its connection. Once a poll of that
      // connection no longer shows it waiting, or it is disconnected, the browser is closed.
      // Clearing the id first keeps later polls from closing it again.
      if (awaited?.providerId === "wps-mcp") loggingIn = awaited.connectionId;
      else if (id === loggingIn) {
        loggingIn = undefined;
        closeLoginBrowser?.();
      }
      return views;
    },

    async registerLocalTrain(owner: WorkbenchOwnerScope): Promise<string> {
      const { path, bearer, servers } = await trainServers(owner, true);
      const record = {
        name: `${TRAIN_CATALOG_ID}-${owner.actorId}`,
        transport: "STDIO",
        command: TRAIN_COMMAND,
        arguments: [],
        environmentReferences: {},
        timeoutMs: 60_000,
        catalogId: TRAIN_CATALOG_ID,
      } as const;
      // An existing server is reused, so registering again gives the same id.
      return (servers[0] ?? (await client.registerMcpServerV1(...path, record, bearer))).id;
    },

    async archiveLocalTrain(owner: WorkbenchOwnerScope, serverId: string): Promise<void> {
      const { path, bearer, servers } = await trainServers(owner, false);
      const server = servers.find(({ id }) => id === serverId);
      // A server that is already gone is no failure. The version is sent in quotes: 3 becomes
      // `"3"`.
      if (server) await client.archiveMcpServerV1(...path, server.id, `"${server.version}"`, bearer);
    },
  };
}
