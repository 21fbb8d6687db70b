/*
 * Lists the tools of one connector, and picks who asks for them by the connector's kind. Without
 * an agent, the desktop's own connections get the first try. Otherwise the runtime record is
 * loaded, and its command leads to `discoverConnectorTools` or, for a built-in one, to the local
 * discovery. On request the result is also saved as a snapshot.
 */
import { builtinMcpId, TRAIN_COMMAND } from "@corvane/client-sdk/connectors/catalog.ts";
import type { McpToolDiscovery, McpToolPaging } from "@corvane/client-sdk/connectors/records.ts";
import {
  createMcpRepository,
  discoverAndSaveMcpToolSnapshot,
} from "@corvane/client-sdk/connectors/repository.ts";
import { workbenchMcpRuntimeConfig } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import type { SkillServiceScope } from "../skills/scope.ts";
import { ownerOf, type ConnectorsContext } from "./context.ts";
import type { ConnectorToolDiscovery, LocalMcpToolDiscovery } from "./ports.ts";
import { loadMcpRuntimeConfig, markForeign, trainServer, withoutAsking } from "./resolution.ts";

const TRAIN_TIMEOUT_MS = 60_000;

export interface DiscoveryPorts {
  /** Nothing without a verified script runtime. */
  readonly localDiscovery: () => Promise<LocalMcpToolDiscovery | undefined>;
  readonly discoverConnectorTools: ConnectorToolDiscovery;
}

export function toolDiscovery(context: ConnectorsContext, ports: DiscoveryPorts) {
  const { client, environment, localConnections } = context;

  // Each provider returns nothing for an id that is not its own, so the next one is asked only
  // then.
  async function discoverConnection(scope: SkillServiceScope, id: string) {
    const [local, owner] = [await localConnections(), ownerOf(scope)];
    return (
      (await local?.discoverFeishuTools(owner, id)) ??
      (await local?.discoverZsxqTools(owner, id)) ??
      (await local?.discoverWecomTools(owner, id))
    );
  }

  async function discover(
    scope: SkillServiceScope,
    id: string,
    agentId: string | undefined,
    paging?: McpToolPaging,
  ): Promise<McpToolDiscovery> {
    const record = await loadMcpRuntimeConfig(context, scope, id, agentId);
    // A connector that is switched off still shows its tools.
    const configure = () => workbenchMcpRuntimeConfig({ ...record, disabled: false }, environment);
    // `configure` clears `disabled`, so the real switch is read from the record and reported
    // beside the tools.
    const withSwitches = (discovery: McpToolDiscovery) => ({
      ...discovery,
      disabled: record.disabled === true,
      disabledTools: configure()._meta?.["corvane/disabledTools"] ?? [],
    });
    if (builtinMcpId(String(record.command)) === undefined) {
      // This throws before the port is called, so a server that needs approval is not started or
      // contacted.
      const server = withoutAsking(markForeign(configure(), record, scope, agentId));
      return withSwitches(await ports.discoverConnectorTools(server, paging));
    }
    const local = await ports.localDiscovery();
    if (!local) throw new Error("RUDUZOROR_MCP_HOST_REQUIRED");
    if (record.command === TRAIN_COMMAND) {
      const server = await trainServer(context, scope, id, agentId);
      // A record with 5000 waits 5000 ms; one without a number waits the default 60,000.
      const timeoutMs = typeof record.timeoutMs === "number" ? record.timeoutMs : TRAIN_TIMEOUT_MS;
      return withSwitches(await local.discoverTrustedStdio(server, timeoutMs, paging));
    }
    // The configuration is built for its check alone, and the result is dropped: a server that
    // needs approval throws here, before `discoverBuiltin` gets the record.
    if (Object.keys(record.environmentReferences ?? {}).length && agentId !== undefined)
      withoutAsking(markForeign(configure(), record, scope, agentId));
    return local.discoverBuiltin(record, environment, paging);
  }

  return async function discoverMcpTools(
    workspaceId: string,
    id: string,
    agentId?: string,
    { saveSnapshot, ...paging }: McpToolPaging & { readonly saveSnapshot?: boolean } = {},
  ): Promise<McpToolDiscovery> {
    const scope = await context.scope(workspaceId);
    // A local connection answers before the snapshot branch, so its tools are returned without
    // being saved.
    const connected = agentId === undefined ? await discoverConnection(scope, id) : undefined;
    if (connected) return connected;
    if (!saveSnapshot) return discover(scope, id, agentId, paging);
    const repository = createMcpRepository(client, scope.tenantId, scope.workspaceId, scope.bearer, agentId);
    // Paging is left out here, so the snapshot is not taken from one requested page.
    return discoverAndSaveMcpToolSnapshot(repository, id, () => discover(scope, id, agentId));
  };
}
