/*
 * Assembles what one workspace needs to run its host program: a port to the program, a manager
 * over that port, a runtime identity and a supervisor over the last two. The manager and the
 * identity share one token source, which is bound to the given actor. They also meet in
 * `availableSlots`, which the identity receives as a callback and which combines the supervisor's
 * health, the manager's snapshot and a foreground flag. The caller gets the supervisor and the
 * identity back, with a setter for that flag and a view of the running executions.
 */
import path from "node:path";
import type { HostEndpoints } from "../../main/hostProgram/hostPort.ts";
import { DesktopHostManager } from "../../main/hostProgram/manager/hostManager.ts";
import type { DesktopHostPreferencesStore } from "../../main/hostProgram/manager/preferences.ts";
import { isRunning } from "../../main/hostProgram/snapshot.ts";
import { DesktopHostSupervisor } from "../../main/hostProgram/supervisor/hostSupervisor.ts";
import type { DesktopHostLogSink } from "../../main/hostProgram/supervisor/structuredLog.ts";
import type { HostContext } from "../../main/hostProgram/workspaces/context.ts";
import type { AccessTokenSource } from "../../main/runtimeIdentity/ports.ts";
import type { DesktopHostCapabilities } from "../../shared/hostProgram/doctor.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import type { Fetch } from "../network/proxiedFetch.ts";
import {
  createShellRuntimeIdentity,
  DESKTOP_REQUESTER_RUNTIME_TOTAL_SLOTS,
} from "../runtimeIdentity/createRuntimeIdentity.ts";
import type { HostPortOptions } from "./port/options.ts";
import { ShellDesktopHostPort } from "./port/shellHostPort.ts";
import type { HostProgramResources } from "./resources/resources.ts";

interface SignedInSession {
  status(): Promise<DesktopAuthState>;
  loadAccessToken(): Promise<string>;
}

/** The same for every host context. */
export interface HostContextOptions {
  readonly platform: NodeJS.Platform;
  readonly version: string;
  readonly userData: string;
  readonly endpoints: HostEndpoints;
  readonly session: SignedInSession;
  readonly fetch: Fetch;
  readonly resources: HostProgramResources;
  readonly preferences: DesktopHostPreferencesStore;
  readonly logSink: DesktopHostLogSink;
  readonly port: Partial<HostPortOptions>;
}

/** One actor's context never acts with another's token, even after the user has switched accounts. */
export const scopedAccessTokens = (session: SignedInSession, actorId?: string): AccessTokenSource => ({
  async load() {
    const state = await session.status();
    // The check comes before the token is read, so a mismatch fails without loading one. With
    // `actorId` "ann" and a session signed in as "bob", `load` throws. Without an `actorId`,
    // whichever account is signed in will do.
    if (!state.authenticated || (actorId !== undefined && state.actorId !== actorId)) {
      throw new Error("DESKTOP_RUNTIME_IDENTITY_SCOPE_REQUIRED");
    }
    return session.loadAccessToken();
  },
});

/** `UNKNOWN`, because the platform only names the intended isolation: nothing attests that it is in force. */
function declaredCapabilities(platform: NodeJS.Platform): DesktopHostCapabilities {
  // Other platforms get the same `UNAVAILABLE` status for both capabilities, so neither is
  // presented as merely unconfirmed.
  if (platform !== "darwin" && platform !== "win32") {
    const status = "UNAVAILABLE";
    return { sandbox: { mode: "UNSUPPORTED", status }, modelEgress: { mode: "UNAVAILABLE", status } };
  }
  return {
    sandbox: { mode: platform === "darwin" ? "MACOS_SEATBELT" : "WINDOWS_APPCONTAINER", status: "UNKNOWN" },
    modelEgress: { mode: "WORKSPACE_GATEWAY", status: "UNKNOWN" },
  };
}

/** Starts nothing: no process and no request. */
export function createWorkspaceHostContext(
  options: HostContextOptions,
  root: string,
  actorId?: string,
): HostContext {
  const { platform, version, endpoints } = options;
  const { desktopHostCli, agenticRuntimePath, agenticNodePath, requesterV2AgenticNode } = options.resources;
  const accessTokens = scopedAccessTokens(options.session, actorId);
  // The caller's port options are spread first, so the fields below override them: an option
  // cannot move the root or turn `embeddedOnly` off.
  const port = new ShellDesktopHostPort({
    ...options.port,
    cli: desktopHostCli,
    root,
    configRoot: path.join(root, "embedded-task-runtime"),
    platform,
    agenticRuntimePath,
    agenticNode: requesterV2AgenticNode ?? agenticNodePath,
    embeddedOnly: true,
  });
  const manager = new DesktopHostManager(port, accessTokens, endpoints, options.preferences);
  // Starts false, so the context offers no slots until `setForeground(true)` has been called.
  let isForeground = false;

  /** The supervisor's health must agree: a failed inspection can leave an old `running` snapshot behind. */
  function availableSlots(): number {
    // Reads `supervisor`, which is declared further down. The function may therefore run only
    // after that line has been reached; an earlier call would throw a ReferenceError.
    const worker = manager.snapshot();
    const isHealthy =
      supervisor.healthSnapshot().state === "READY" && isRunning(worker) && !worker.executionClaimRetrying;
    // The offer is all or nothing: executions that are already running are not subtracted here.
    return isForeground && isHealthy ? DESKTOP_REQUESTER_RUNTIME_TOTAL_SLOTS : 0;
  }

  const identity = createShellRuntimeIdentity({
    userData: options.userData,
    baseUrl: endpoints.serverUrl,
    accessTokens,
    fetch: options.fetch,
    platform,
    runnerVersion: version,
    agenticRuntimeVersion: version,
    totalSlots: DESKTOP_REQUESTER_RUNTIME_TOTAL_SLOTS,
    availableSlots,
    agenticRuntimePath,
    requesterV2RuntimeAvailable: requesterV2AgenticNode !== undefined,
    binaryHashes: requesterV2AgenticNode && { "agentic-node": requesterV2AgenticNode.sha256 },
  });
  // Comes after the identity because it takes it as an argument, while the identity reaches back
  // to the supervisor only through `availableSlots`.
  const supervisor = new DesktopHostSupervisor(manager, identity, {
    doctor: { runnerVersion: version, agenticRuntimeVersion: version, ...declaredCapabilities(platform) },
    logSink: options.logSink,
  });
  return {
    supervisor,
    identity,
    runningExecutions: () => port.runningExecutions(),
    // `void` discards the value of the assignment, so the setter returns nothing.
    setForeground: (foreground) => void (isForeground = foreground),
  };
}
