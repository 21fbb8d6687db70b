/*
 * Assembles the settings for the agent runtime's host: the program paths, the working directory,
 * the environment and a way to read the proxy. The runtime path must pass its check before the
 * host is constructed.
 */
import { hostProgramResources } from "../hostProgram/tokens.ts";
import { requireAbsoluteRuntimePath } from "../acp/runtimeHelpers.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { systemProxyVariables } from "../network/proxyVariables.ts";
import { createAgenticChildEnvironment } from "../processes/childEnvironment.ts";
import { ShellAgentRuntimeHost } from "./runtimeHost/agentRuntimeHost.ts";

/** The host of the one agent runtime process; it starts nothing yet. */
export async function createAgentRuntimeHost(host: DesktopHost): Promise<ShellAgentRuntimeHost> {
  const { platform, paths } = host.shell.application;
  // The search path's value is dropped; what counts is that it has settled before the environment
  // is read below.
  const [resources] = await Promise.all([host.use(hostProgramResources).load(), host.searchPath]);
  const { agenticNodePath: nodePath, requesterV2AgenticNode: node } = resources;
  const runtimePath = requireAbsoluteRuntimePath(resources.agenticRuntimePath, platform);
  // Later entries of the environment win, so the CORVANE_ values replace inherited ones of the
  // same name.
  return new ShellAgentRuntimeHost({
    nodePath,
    runtimePath,
    cwd: paths.userData,
    readProxy: () => systemProxyVariables(host.environment, platform),
    environment: {
      ...createAgenticChildEnvironment(host.environment, nodePath, platform),
      ...(node && { CORVANE_AGENTIC_NODE_VERSION: node.version }),
      CORVANE_AGENTIC_CLI_PATH: runtimePath,
    },
  });
}
