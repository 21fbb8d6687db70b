/*
 * Builds what conversations run on, in a fixed order: the provided ports and the file services
 * load first, the agent CLI is made from the ports, and then createEngine runs once for the user's
 * own workbench and once for work messages. Both engines share the CLI, the model resolver and the
 * resolvers for delegates and memory. Follow-ups, suggestions, titles, notifications, share links
 * and the cloud store are attached to the first engine alone. The returned functions close over
 * these same engines and stores, so they stay valid as long as the runtime does.
 */
import path from "node:path";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { DirectoryAuthorizer } from "../../main/directories/authorizer.ts";
import { requireService } from "../../main/requestRows.ts";
import { OwnerPartitionedWorkbenchSessionStore } from "../../main/workbench/access/ownerPartitionedStore.ts";
import { protectWorkbench } from "../../main/workbench/access/protectWorkbench.ts";
import { resolveDesktopWorkbenchRequesterContext } from "../../main/workbench/access/requesterContext.ts";
import { workspaceAgentPolicies } from "../../main/workbench/access/workspacePolicies.ts";
import { ControlPlaneWorkbenchFollowupService } from "../../main/workbench/assist/followupService.ts";
import { ControlPlaneWorkbenchPromptSuggestionService } from "../../main/workbench/assist/suggestionService.ts";
import { controlPlaneTitleGenerator } from "../../main/workbench/assist/titleGenerator.ts";
import { UtilityModel } from "../../main/workbench/assist/utilityModel.ts";
import { DesktopWorkbench } from "../../main/workbench/desktopWorkbench.ts";
import { mediaTools, runWorkbenchRequest } from "../../main/workbench/run/runRequest.ts";
import type { LocalProjectSelection, WorkbenchSessionStore } from "../../main/workbench/sessionStore.ts";
import type { WorkbenchRunInput } from "../../shared/workbench/payloads.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { AgenticCliOptions } from "../agentRuntime/cliPort/cliOptions.ts";
import { VerifiedAgenticCliPort } from "../agentRuntime/cliPort/verifiedAgenticCliPort.ts";
import { reportProductionError } from "../diagnostics/errorReports.ts";
import { configureDesktopDocumentRuntime, warmUpDocumentRuntime } from "../documents/documentRuntime.ts";
import { hostProgramResources } from "../hostProgram/tokens.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { workspaceModelGateway } from "../modelGateway/modelGateway.ts";
import { webSearchCredentials } from "../modelGateway/webSearchEnvironment.ts";
import { workbenchFiles } from "./files/start.ts";
import type { WorkbenchFilePorts } from "./files/workbenchFiles.ts";
import { messageWorkbenchPorts } from "./messagePorts.ts";
import { loadWorkbenchPorts, type LoadedWorkbenchPorts } from "./ports.ts";
import {
  migrateRootLegacyWorkbenchSessions,
  SqliteJsonlWorkbenchSessionStore,
} from "./store/workbenchSessionStore.ts";

/** Two engines over one agent runtime; each is behind `protectWorkbench` and has a store of its own. */
export interface ShellWorkbenchRuntime {
  readonly workbench: DesktopWorkbench;
  /**
   * The same object the engine was built with, so callers and engine consult one authorizer. The
   * message engine has a different one.
   */
  readonly directories: DirectoryAuthorizer;
  /** Runs the work messages of chats and channels. */
  readonly messageWorkbench: DesktopWorkbench;
  readonly messageDirectories: DirectoryAuthorizer;
  /** Submits a page's message, with what only the host may add to it. */
  readonly run: (input: WorkbenchRunInput) => Promise<StoredWorkbenchSession>;
  /**
   * Asks the local store directly, without passing through a cloud store decorator or the
   * protected engine.
   */
  readonly findLocalProjectSelection: (
    owner: WorkbenchOwnerScope,
    directory: string,
  ) => Promise<LocalProjectSelection | null>;
  /** Closes the conversations of an owner who was deleted. */
  readonly releaseOwner: (owner: WorkbenchOwnerScope) => Promise<void>;
}

type RuntimeHost = NonNullable<AgenticCliOptions["runtimeHost"]>;

/** A development build's runtime starts more slowly. */
const DEVELOPMENT_STARTUP_POLICY = { attemptTimeoutMs: 30_000 };

/**
 * The factory for both partitioned stores, so the two areas are kept in the same format.
 */
const createStore = (directory: string) => new SqliteJsonlWorkbenchSessionStore(directory, process.platform);

/**
 * Hands the provided ports to the CLI in two ways: three go in through the constructor options,
 * the other ten through setters. A port that nobody provided is undefined here and is passed on as
 * undefined, so a new optional tool needs both an entry in workbenchPorts and a line here.
 */
async function createAgentCli(host: DesktopHost, runtimeHost: RuntimeHost, ports: LoadedWorkbenchPorts) {
  const { version, platform, paths, packaged } = host.shell.application;
  const { client, service } = host.use(desktopAuth);
  const resources = await host.use(hostProgramResources).load();
  // The root has to be set before the warm-up below, which uses the same document runtime. Nothing
  // here waits for a result of the warm-up.
  configureDesktopDocumentRuntime(resources.resourcesRoot);
  if (packaged) warmUpDocumentRuntime();
  const cli = new VerifiedAgenticCliPort({
    application: {
      version,
      platform,
      environment: host.environment,
      home: paths.home,
      userData: paths.userData,
    },
    runtimeHost,
    nodePath: resources.agenticNodePath,
    nodeVersion: resources.requesterV2AgenticNode?.version,
    agenticRuntimePath: resources.agenticRuntimePath,
    developmentStartupPolicy: packaged ? undefined : DEVELOPMENT_STARTUP_POLICY,
    workspaceModelGateway: host.use(workspaceModelGateway),
    workspaceWebSearchCredential: host.find(webSearchCredentials),
    ...workspaceAgentPolicies(client, service),
    cloudSandbox: ports.cloudSandbox,
    mcpResolver: ports.mcpResolver,
    personalSkillInstaller: ports.personalSkillInstaller,
  });
  cli.setAgentDelegateExecutor(ports.agentDelegateExecutor);
  cli.setAutomationCreator(ports.automationCreator);
  cli.setCompanionMemoryTool(ports.companionMemoryTool);
  cli.setDigitalEmployeeCreator(ports.digitalEmployeeCreator);
  cli.setKeltTool(ports.keltTool);
  cli.setKnowledgeTool(ports.knowledgeTool);
  cli.setMediaGenerationTool(ports.mediaGenerationTool);
  cli.setPersonalWikiTool(ports.personalWikiTool);
  cli.setTodayHomeTool(ports.todayHomeTool);
  cli.setWorkMessageSender(ports.workMessageSender);
  return cli;
}

/** Assembles the workbench runtime from the ports that other domains have provided; starts no process. */
export async function createShellWorkbenchRuntime(
  host: DesktopHost,
  runtimeHost: RuntimeHost,
): Promise<ShellWorkbenchRuntime> {
  const { client, service: identity, baseUrl } = host.use(desktopAuth);
  // This runs while workbenchRuntime itself is loading, which is why a port's loader that awaited
  // that token would wait for its own completion. If either load rejects, no runtime is built.
  const [ports, files] = await Promise.all([loadWorkbenchPorts(host), host.use(workbenchFiles).load()]);
  const { attachmentUploader: agents, digitalCompanion, mediaProviders: modelProviders, meetings } = ports;
  const cli = await createAgentCli(host, runtimeHost, ports);
  const sessionRoot = (area: string) => path.join(host.shell.application.paths.userData, area, "sessions");

  // Configures the bare engine through its setters but returns the protected one, so callers
  // outside this function never hold the unprotected object. The route only labels error reports,
  // which tells the two engines apart there.
  function createEngine(filePorts: WorkbenchFilePorts, store: WorkbenchSessionStore, route: string) {
    const engine = new DesktopWorkbench(cli, filePorts.directories, store);
    engine.setAttachmentPort(filePorts.attachments);
    engine.setResourcePort(filePorts.resources);
    engine.setAgentDelegateResolver(ports.agentDelegateResolver);
    engine.setDigitalEmployeeMemoryConsolidator(ports.digitalEmployeeMemoryConsolidator);
    engine.setPersonalWikiSearchRootResolver(ports.personalWikiSearchRootResolver);
    engine.setRequesterContextResolver({
      async resolve(workspaceId) {
        // Loaded again for every resolve rather than captured once, so the context follows
        // settings changed after the engine was built.
        const settings = await requireService(host.services, "productSettings").load();
        return resolveDesktopWorkbenchRequesterContext(identity, settings, workspaceId);
      },
    });
    // Despite the name of the function it comes from, this resolver serves both engines. It throws
    // when a workspace has no usable model, so a missing configuration surfaces as an error and
    // not as an undefined model.
    engine.setModelResolver(messageWorkbenchPorts(host).resolveModel);
    engine.setErrorReporter({
      report: (workspaceId, code, error) => reportProductionError(host, workspaceId, code, error, route),
    });
    const workbench = protectWorkbench(engine, identity.loadWorkbenchIdentity, identity.cachedStatus);
    // Comes after protectWorkbench because the media tools are given the protected workbench,
    // while the setter itself belongs to the bare engine.
    engine.setMediaTools((request) => mediaTools({ workbench, agents, modelProviders }, request));
    return workbench;
  }

  // Keeps its files under workbench/sessions in the user data folder. The same relative path is
  // listed in start.ts for removing an owner's data, so the two must change together. Only this
  // store is given the migration of legacy sessions; the message store below is made without one.
  const localStore = new OwnerPartitionedWorkbenchSessionStore(
    sessionRoot("workbench"),
    createStore,
    migrateRootLegacyWorkbenchSessions,
  );
  // Store and engine need each other: the engine is built with the store, and the decorator wants
  // the engine. The function breaks the circle, but it may only be called later. A decorator that
  // called it while wrapping would reach the constant below before it is initialized and throw a
  // ReferenceError.
  const store = ports.cloudSessionStore?.(localStore, () => workbench) ?? localStore;
  const workbench: DesktopWorkbench = createEngine(files.workbench, store, "desktop://workbench");
  // One instance serves follow-ups, prompt suggestions and session titles.
  const utilityModel = new UtilityModel(client, identity, baseUrl);
  workbench.setFollowupPort(new ControlPlaneWorkbenchFollowupService(utilityModel));
  workbench.setPromptSuggestionPort(
    new ControlPlaneWorkbenchPromptSuggestionService(utilityModel, ports.cloudSessionMetadata),
  );
  workbench.setCloudClarificationPort(ports.cloudClarification);
  // The list is read when a conversation is forgotten, so callbacks added after this point are
  // included. They all start together, and one rejection rejects the whole call without stopping
  // the others.
  workbench.setForgetConversation(async (sessionId) => {
    await Promise.all(host.conversationData.map((forget) => forget(sessionId)));
  });
  workbench.setInboxEventPort(ports.inboxEvents);
  workbench.setNotificationPort(ports.notifications);
  workbench.setShareLinks(ports.shareLinks);
  workbench.setSessionTitleGenerator(controlPlaneTitleGenerator(client, utilityModel));

  const messageStore = new OwnerPartitionedWorkbenchSessionStore(sessionRoot("work-messages"), createStore);
  return {
    workbench,
    directories: files.workbench.directories,
    messageWorkbench: createEngine(files.messageWorkbench, messageStore, "desktop://work-messages"),
    messageDirectories: files.messageWorkbench.directories,
    run: (input) => runWorkbenchRequest({ workbench, digitalCompanion, meetings }, input),
    findLocalProjectSelection: (owner, directory) => localStore.findLocalProjectSelection(owner, directory),
    async releaseOwner(owner) {
      // Uses the partitioned stores themselves, not the decorated one, and covers both areas in
      // one call. Both releases start at once; the caller sees a failure of either.
      await Promise.all([localStore.release(owner), messageStore.release(owner)]);
    },
  };
}
