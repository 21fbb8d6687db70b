/*
 * Registers everything the host offers for connectors, without loading any of it. Each service is
 * wrapped in a lazy loader whose import runs on first use, and loaders that build on another one
 * load it themselves. Shutdown steps are registered alongside, for the parts that hold windows or
 * local connections.
 */
import type { McpResolver } from "../../main/connectors/ports.ts";
import { lazy } from "../../shared/async/lazy.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { connectedSkills } from "../skills/tokens.ts";
import { workbenchPorts } from "../workbench/ports.ts";
import {
  connectorsService,
  localConnections,
  managedAuthorization,
  orchestrationLocalMcp,
} from "./tokens.ts";

export const connectors: StartStep = {
  name: "connectors",
  run(host) {
    const service = lazy(async () => (await import("./createService.ts")).createConnectorsService(host));
    // The same loader is stored on the host and provided under the token, so both routes share one
    // service instance.
    host.services.connectors = service;
    host.provide(connectorsService, service);
    // Most conversations select no connector, and never load the service.
    host.provide(
      workbenchPorts.mcpResolver,
      lazy<McpResolver>(async () => ({
        resolveMcpServers: async (...selection) => (await service.load()).resolveMcpServers(...selection),
      })),
    );
    // Loading this port also loads the connectors service, which it is built on.
    host.provide(
      orchestrationLocalMcp,
      lazy(async () => (await import("./createService.ts")).createLocalMcpPort(host, await service.load())),
    );

    const authorization = lazy(async () =>
      (await import("./authorization/create.ts")).createManagedAuthorization(host),
    );
    // The callback names the one subfolder that belongs to an owner, using the same hash under
    // which state.ts places the connections.
    const root = host.memberFolder("managed-connectors", async (owner, folder) => [
      (await import("./managed/state.ts")).connectionsFolder(folder, owner),
    ]);
    const local = lazy(async () =>
      (await import("./managed/create.ts")).createManagedLocalConnectors(host, root),
    );
    host.provide(managedAuthorization, authorization);
    host.provide(localConnections, local);
    host.provide(connectedSkills, async (scope) => (await local.load()).connectedSkills(scope));
    // Services that were never used aren't loaded just to be shut down.
    host.quit.host.push(
      () => local.ifLoaded((each) => each.dispose()),
      () => authorization.ifLoaded((each) => each.close()),
    );
  },
};
