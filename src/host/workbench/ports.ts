import type { CloudSessionMetadataReader } from "../../main/workbench/assist/suggestionService.ts";
import type { DesktopWorkbench } from "../../main/workbench/desktopWorkbench.ts";
import type { WorkbenchPorts } from "../../main/workbench/ports.ts";
import type { WorkbenchMediaServices, WorkbenchRunServices } from "../../main/workbench/run/runRequest.ts";
import type { WorkbenchSessionStore } from "../../main/workbench/sessionStore.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import type { AgentTools } from "../agentRuntime/cliPort/agentTools.ts";
import type { AgenticCliOptions } from "../agentRuntime/cliPort/cliOptions.ts";
import { serviceToken, type DesktopHost } from "../lifecycle/host.ts";

const port = <Port>() => serviceToken<Lazy<NonNullable<Port>>>("IPC_CAPABILITY_UNAVAILABLE");

/** Wraps the local store of the user's workbench, which follows what other clients do to its sessions. */
export type SessionStoreDecorator = (
  local: WorkbenchSessionStore,
  workbench: () => Pick<DesktopWorkbench, "detachCloudSession" | "renameSession" | "deleteSession">,
) => WorkbenchSessionStore;

/**
 * What other domains plug into the workbench runtime. Each provides its own in its start step, in any order:
 *
 *     host.provide(workbenchPorts.mcpResolver, lazy(async () => (await import("./resolver.ts")).resolver));
 *
 * All are optional, and are loaded when the runtime is built, on its first use. A loader must therefore not
 * await `workbenchRuntime`; the port's methods may.
 */
export const workbenchPorts = {
  // What agents use during a session.
  agentDelegateExecutor: port<AgentTools["executor"]>(),
  automationCreator: port<AgentTools["automationCreator"]>(),
  cloudSandbox: port<AgenticCliOptions["cloudSandbox"]>(),
  companionMemoryTool: port<AgentTools["companionMemoryTool"]>(),
  digitalEmployeeCreator: port<AgentTools["digitalEmployeeCreator"]>(),
  keltTool: port<AgentTools["keltTool"]>(),
  knowledgeTool: port<AgentTools["knowledgeTool"]>(),
  mcpResolver: port<AgenticCliOptions["mcpResolver"]>(),
  mediaGenerationTool: port<AgentTools["mediaGenerationTool"]>(),
  personalSkillInstaller: port<AgenticCliOptions["personalSkillInstaller"]>(),
  personalWikiTool: port<AgentTools["personalWikiTool"]>(),
  todayHomeTool: port<AgentTools["todayHomeTool"]>(),
  workMessageSender: port<AgentTools["workMessageSender"]>(),

  // For both engines.
  attachmentUploader: port<WorkbenchMediaServices["agents"]>(),
  mediaProviders: port<WorkbenchMediaServices["modelProviders"]>(),
  agentDelegateResolver: port<WorkbenchPorts["delegateResolver"]>(),
  digitalEmployeeMemoryConsolidator: port<WorkbenchPorts["digitalEmployeeMemoryConsolidator"]>(),
  personalWikiSearchRootResolver: port<WorkbenchPorts["personalWikiSearchRootResolver"]>(),

  // For the user's own workbench only.
  cloudClarification: port<WorkbenchPorts["cloudClarificationPort"]>(),
  cloudSessionMetadata: port<CloudSessionMetadataReader>(),
  cloudSessionStore: port<SessionStoreDecorator>(),
  inboxEvents: port<WorkbenchPorts["inboxEvents"]>(),
  notifications: port<WorkbenchPorts["notificationPort"]>(),
  shareLinks: port<WorkbenchPorts["shareLinks"]>(),

  // What a page's `workbench:run` draws on.
  digitalCompanion: port<WorkbenchRunServices["digitalCompanion"]>(),
  meetings: port<WorkbenchRunServices["meetings"]>(),
};

type Tokens = typeof workbenchPorts;

export type LoadedWorkbenchPorts = {
  readonly [Name in keyof Tokens]?: NonNullable<NonNullable<Tokens[Name]["value"]>["current"]>;
};

export async function loadWorkbenchPorts(host: DesktopHost): Promise<LoadedWorkbenchPorts> {
  const loading = Object.entries(workbenchPorts).map(async ([name, token]) => [
    name,
    await host.find<Lazy<unknown>>(token)?.load(),
  ]);
  return Object.fromEntries(await Promise.all(loading)) as LoadedWorkbenchPorts;
}
