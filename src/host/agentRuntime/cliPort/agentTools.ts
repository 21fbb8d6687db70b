import type { AgenticOpenRequest } from "../../../main/agentRuntime/agenticCli.ts";
import type { AgentExecutionHost, CloudSandboxConnection } from "../../../main/agentRuntime/executionHost.ts";
import type { Environment } from "../../processes/searchPath.ts";
import { currentWorkbenchAccess } from "../../../main/identity/ownerAccess.ts";
import { currentWorkbenchUsageSource } from "../../../main/workbench/usageSource.ts";

/** The services that agents use through their sessions; some are there only after start-up. */
export type AgentTools = Pick<
  AgentExecutionHost,
  | "executor"
  | "modelGateway"
  | "mcpResolver"
  | "personalSkillInstaller"
  | "digitalEmployeeCreator"
  | "automationCreator"
  | "workMessageSender"
  | "personalWikiTool"
  | "companionMemoryTool"
  | "knowledgeTool"
  | "mediaGenerationTool"
  | "keltTool"
  | "todayHomeTool"
>;

/** What a session works with, for whoever opens it. One without a workspace has nothing. */
export function agentExecutionHost(
  tools: AgentTools,
  request: AgenticOpenRequest,
  cloudSandbox: CloudSandboxConnection | undefined,
  environment: Environment,
): AgentExecutionHost | undefined {
  const { workspaceId, readers, hasChatFiles, cwd, directoryBookmark, todayHomeTurnToken: token } = request;
  if (workspaceId === undefined) return undefined;
  // The home page's tools serve a turn that has begun, or begin one themselves.
  const servesHome =
    tools.todayHomeTool?.setWorkbenchTurn !== undefined ||
    (token !== undefined && tools.todayHomeTool?.hasTurn(workspaceId, cwd, token) === true);
  return {
    ...tools,
    workspaceId,
    readers,
    hasChatFiles,
    cwd,
    directoryBookmark,
    cloudSandbox,
    environment: cloudSandbox ? {} : environment,
    owner: currentWorkbenchAccess()?.owner,
    usageSource: tools.modelGateway && currentWorkbenchUsageSource(),
    todayHomeTool: servesHome ? tools.todayHomeTool : undefined,
    todayHomeTurnToken: servesHome ? token : undefined,
  };
}
