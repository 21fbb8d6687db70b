/*
 * Verifies the agent runtime and spends each verification on one launch: a session, a short query
 * or a terminal for model setup. A caller gets an authorization from detect and hands it in with
 * the request, where it is consumed before anything is started, so each launch needs its own.
 * Verifications, queries and session start-ups take turns in one shared slot. Services that arrive
 * after construction are merged into the tools that the next open reads. Restoring and removing
 * stored contexts need no authorization and depend on the owner in force instead.
 */
import { spawn } from "node:child_process";
import path from "node:path";
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import type {
  AgenticCliDetection,
  AgenticCliPort,
  AgenticCliRequest,
  AgenticOpenRequest,
} from "../../../main/agentRuntime/agenticCli.ts";
import { currentWorkbenchAccess } from "../../../main/identity/ownerAccess.ts";
import type { AvailableCommand, RuntimeCapabilities } from "@corvane/client-sdk/workbench/agent.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { createWindowsModelSetupCommand, requireAbsoluteRuntimePath } from "../../acp/runtimeHelpers.ts";
import { AcpStdioSession } from "../../acp/session.ts";
import { personalSkillWorkbenchCommand } from "../../acp/updates/commands.ts";
import { resolveWindowsPowerShellExecutable } from "../../processes/powerShell.ts";
import { waitForChildSpawn } from "../../processes/programs.ts";
import { isCleanAbsolutePath } from "../../processes/searchPath.ts";
import type { AgentTools } from "./agentTools.ts";
import {
  acpSessionOptions,
  agenticEnvironment,
  openTransport,
  type AgenticCliOptions,
} from "./cliOptions.ts";
import {
  removeWorkbenchContext,
  restoreWorkbenchContext,
} from "../contextRecovery/restoreWorkbenchContext.ts";
import { LaunchAuthorizations } from "./launchAuthorizations.ts";
import { openAgentSession } from "./openAgentSession.ts";
import { verifyAgentRuntime } from "./runtimeVerification.ts";
import { StartupSlot, withAcpStartupRetry } from "./startup.ts";

/**
 * Replaceable so that tests can set the time and the outcome of the check.
 */
interface Dependencies {
  readonly now: () => number;
  readonly verifyRuntime: typeof verifyAgentRuntime;
}

/** The workbench's only way to the agent runtime: what is started here was verified just before. */
export class VerifiedAgenticCliPort implements AgenticCliPort {
  readonly #options: AgenticCliOptions;
  readonly #dependencies: Dependencies;
  /**
   * Whatever runs inside this slot must not queue for it again: it would wait for its own end.
   */
  readonly #slot = new StartupSlot();
  readonly #authorizations: LaunchAuthorizations;
  #tools: AgentTools;

  constructor(
    options: AgenticCliOptions,
    dependencies: Dependencies = { now: Date.now, verifyRuntime: verifyAgentRuntime },
  ) {
    this.#options = options;
    this.#dependencies = dependencies;
    // Verification queues without a signal, so it can't be given up while it waits for a start-up
    // ahead of it.
    this.#authorizations = new LaunchAuthorizations(
      () => this.#slot.run(undefined, () => this.#performRuntimeVerification()),
      dependencies.now,
    );
    this.#tools = {
      modelGateway: options.workspaceModelGateway,
      mcpResolver: options.mcpResolver,
      personalSkillInstaller: options.personalSkillInstaller,
    };
  }

  /** Hands over a service that is there only after start-up; sessions that open from now on have it. */
  #provide(tools: AgentTools): void {
    // A new object replaces the old one, so an open already under way keeps the tools it was
    // handed. Keys that aren't passed stay as they are, while one passed as undefined takes its
    // service away.
    this.#tools = { ...this.#tools, ...tools };
  }

  /**
   * This and the following setters each replace one key, so they can be called in any order and
   * more than once.
   */
  setAgentDelegateExecutor(executor: AgentTools["executor"]): void {
    this.#provide({ executor });
  }

  setDigitalEmployeeCreator(digitalEmployeeCreator: AgentTools["digitalEmployeeCreator"]): void {
    this.#provide({ digitalEmployeeCreator });
  }

  setAutomationCreator(automationCreator: AgentTools["automationCreator"]): void {
    this.#provide({ automationCreator });
  }

  setWorkMessageSender(workMessageSender: AgentTools["workMessageSender"]): void {
    this.#provide({ workMessageSender });
  }

  setPersonalWikiTool(personalWikiTool: AgentTools["personalWikiTool"]): void {
    this.#provide({ personalWikiTool });
  }

  setTodayHomeTool(todayHomeTool: AgentTools["todayHomeTool"]): void {
    this.#provide({ todayHomeTool });
  }

  setKnowledgeTool(knowledgeTool: AgentTools["knowledgeTool"]): void {
    this.#provide({ knowledgeTool });
  }

  setMediaGenerationTool(mediaGenerationTool: AgentTools["mediaGenerationTool"]): void {
    this.#provide({ mediaGenerationTool });
  }

  setKeltTool(keltTool: AgentTools["keltTool"]): void {
    this.#provide({ keltTool });
  }

  setCompanionMemoryTool(companionMemoryTool: AgentTools["companionMemoryTool"]): void {
    this.#provide({ companionMemoryTool });
  }

  detect(): Promise<AgenticCliDetection> {
    return this.#authorizations.detect();
  }

  #performRuntimeVerification(): Promise<AgenticCliDetection> {
    // The presence of a host decides: with one, desktopCli isn't consulted.
    return this.#options.runtimeHost ? this.#verifySharedRuntime() : this.#verifyCli();
  }

  async #verifySharedRuntime(): Promise<AgenticCliDetection> {
    const { runtimeHost, application, agenticRuntimePath, nodePath } = this.#options;
    try {
      // The caller has already made sure that there is a host; the question mark merely satisfies
      // the type.
      await runtimeHost?.start();
      // Inside the try, so that a path refused here also becomes an unverified detection and not a
      // rejection.
      const executable = requireAbsoluteRuntimePath(agenticRuntimePath ?? nodePath, application.platform);
      return { kind: "ready", executable, version: application.version, trust: "bundled" };
    } catch (failure) {
      // The || also replaces an empty message, so people get at least a general code.
      const message = (failure as Error).message || "WORKBENCH_RUNTIME_HOST_UNAVAILABLE";
      return { kind: "unverified", message };
    }
  }

  /** A failed check blocks nothing: the handshake shows whether the runtime really works. */
  async #verifyCli(): Promise<AgenticCliDetection> {
    const { desktopCli } = this.#options;
    if (!desktopCli) return { kind: "missing", message: "WORKBENCH_CLI_MISSING" };
    const detection = await desktopCli.detect();
    if (detection.kind !== "ready") return detection;
    // Starting from a resolved promise turns a synchronous throw, even one from
    // agenticEnvironment, into a rejection that the catch below handles.
    const { kind, version } = await Promise.resolve()
      .then(() => this.#dependencies.verifyRuntime(detection.executable, agenticEnvironment(this.#options)))
      .catch(() => ({ kind: "failed", version: undefined }));
    // A version is the sign of a passed check. If the detection says 1.0.0 and the check 4.5.6,
    // the result carries 4.5.6; without a version it keeps 1.0.0.
    if (version !== undefined) return { ...detection, version };
    console.warn("[desktop-workbench] Agent Runtime 预检未通过，继续实际启动验证:", kind);
    return detection;
  }

  async open(request: AgenticOpenRequest): Promise<AcpStdioSession> {
    // Consumed first, so an open that fails or is aborted later has still spent its authorization.
    // As the method is async, a refusal here reaches the caller as a rejection.
    const executable = this.#authorizations.consumeVerifiedCli(request.verifiedCli);
    return openAgentSession({
      options: this.#options,
      tools: this.#tools,
      slot: this.#slot,
      executable,
      request,
    });
  }

  commands(request: AgenticCliRequest): Promise<readonly AvailableCommand[]> {
    return this.#query(request, (session) => session.listCommands(request.cwd));
  }

  capabilities(request: AgenticCliRequest): Promise<RuntimeCapabilities> {
    return this.#query(request, (session) => session.runtimeCapabilities);
  }

  keptCommands(request: Parameters<AgenticCliPort["keptCommands"]>[0]): Promise<readonly string[]> {
    const { agenticSessionId, stop } = request;
    return this.#query(request, (session) => session.keptCommands(agenticSessionId, stop));
  }

  /** Queries the runtime without opening a session. */
  async #query<Result>(
    request: AgenticCliRequest,
    question: (session: AcpStdioSession) => Result | Promise<Result>,
  ): Promise<Result> {
    // Consumed once, outside the attempt: the authorization can't be used twice, so a retry that
    // consumed it again would be refused.
    const executable = this.#authorizations.consumeVerifiedCli(request.verifiedCli);
    // Each attempt opens its own transport and session, so a retry doesn't depend on a runtime
    // that stopped answering.
    const attempt = async () => {
      const child = await openTransport(
        this.#options,
        executable,
        request,
        agenticEnvironment(this.#options),
      );
      const session = new AcpStdioSession(
        child,
        () => undefined,
        undefined,
        acpSessionOptions(this.#options),
      );
      try {
        await session.initializeCapabilities();
        // Without the await, the finally block would close the session before an asynchronous
        // question had its answer.
        return await question(session);
      } finally {
        // Runs after a failure too, so a timed-out attempt is closed before the next begins.
        await session.close();
      }
    };
    // The retry happens inside the slot, so whoever is next waits for both the failed attempt and
    // its repetition.
    return this.#slot.run(undefined, () => withAcpStartupRetry(undefined, attempt));
  }

  endKeptWork(agenticSessionId: string): void {
    // Does nothing without a shared host, or with one that has no endConnectors.
    this.#options.runtimeHost?.endConnectors?.(agenticSessionId);
  }

  async listPersonalSkillCommands(workspaceId: string): Promise<readonly AvailableCommand[]> {
    try {
      // Without an installer, or with one that can't list skills, the result is undefined and
      // becomes an empty list below.
      const skills = await this.#options.personalSkillInstaller?.listPersonalForWorkbench?.(workspaceId);
      // Skills for which there is no command are left out.
      return (skills ?? []).map(personalSkillWorkbenchCommand).filter((command) => command !== undefined);
    } catch {
      // The other commands are there without them.
      return [];
    }
  }

  async restoreSessionContext(session: StoredWorkbenchSession): Promise<string> {
    const owner = currentWorkbenchAccess()?.owner;
    // Having no access in force is refused in the same way as having another owner's.
    if (!owner || !sameWorkbenchOwner(owner, session.ownerScope)) {
      throw new Error("WORKBENCH_OWNER_SCOPE_DENIED");
    }
    const environment = agenticEnvironment(this.#options);
    const { home, userData, platform } = this.#options.application;
    const { CORVANE_SESSION_HOME: privateHome, CORVANE_AGENTIC_HOME: agenticHome } = environment;
    if (privateHome === undefined) throw new Error("WORKBENCH_CONTEXT_RECOVERY_REQUIRED");
    // An agentic home that is unset or isn't a clean absolute path is left out without an error;
    // the other two roots are still passed on.
    const hasAgenticHome = agenticHome !== undefined && isCleanAbsolutePath(agenticHome, platform);
    return restoreWorkbenchContext({
      session,
      owner,
      privateHome,
      legacySessionRoots: [
        path.join(home, ".corvane-agentic/sessions"),
        path.join(session.directory, ".corvane-agentic/sessions"),
        ...(hasAgenticHome ? [path.join(agenticHome, "sessions")] : []),
      ],
      legacyClaimRoots: ["workbench/sessions", "work-messages/sessions"].map((root) =>
        path.join(userData, root),
      ),
    });
  }

  async removeSessionContext({
    id,
    agenticSessionId,
  }: Pick<StoredWorkbenchSession, "id" | "agenticSessionId">): Promise<void> {
    const owner = currentWorkbenchAccess()?.owner;
    const { CORVANE_SESSION_HOME: privateHome } = agenticEnvironment(this.#options);
    // A missing session home is reported with the same code as a missing owner.
    if (!owner || privateHome === undefined) throw new Error("WORKBENCH_OWNER_SCOPE_DENIED");
    // Kept work is ended before its context is removed. A conversation without a runtime session
    // has none, and is removed by its id alone.
    if (agenticSessionId !== undefined) this.endKeptWork(agenticSessionId);
    await removeWorkbenchContext({ id, agenticSessionId }, owner, privateHome);
  }

  /** Opens a terminal in which people set up the runtime's own models. */
  async openModelSetup({ verifiedCli, cwd }: AgenticCliRequest): Promise<void> {
    // Consumed before the platform is checked, so a call outside Windows spends the authorization
    // as well.
    const executable = this.#authorizations.consumeVerifiedCli(verifiedCli);
    const { application, runtimeHost, nodePath } = this.#options;
    if (application.platform !== "win32") throw new Error("WORKBENCH_MODEL_SETUP_UNAVAILABLE");
    // The shared runtime is a script; the platform's program knows its runtime itself.
    const command = runtimeHost
      ? createWindowsModelSetupCommand(nodePath, cwd, executable)
      : createWindowsModelSetupCommand(executable, cwd);
    // NoExit keeps the window open once the command has run, and the execution policy given here
    // applies to this one process.
    const options = ["-NoLogo", "-NoProfile", "-ExecutionPolicy", "Bypass", "-NoExit"];
    const powerShell = resolveWindowsPowerShellExecutable(application.environment);
    // EncodedCommand takes Base64, which spares the command any quoting on the command line.
    const terminal = spawn(powerShell, [...options, "-EncodedCommand", command], {
      cwd,
      detached: true,
      stdio: "ignore",
      windowsHide: false,
      env: { ...agenticEnvironment(this.#options), CORVANE_LAUNCHED_BY: "terminal" },
    });
    // Waiting for the spawn lets a terminal that can't be started reject the call.
    await waitForChildSpawn(terminal);
    // Together with detached and the ignored streams, this lets the application exit while the
    // terminal stays open.
    terminal.unref();
  }
}
