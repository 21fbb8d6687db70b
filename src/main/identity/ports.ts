import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import type { DesktopManagedHostSnapshot } from "../../shared/hostProgram/managedHost.ts";
import type { identityRequests } from "../../shared/identity/requests.ts";
import type { DesktopRuntimeIdentitySnapshot } from "../../shared/runtimeIdentity/snapshot.ts";
import type { DesktopHostSnapshot } from "../hostProgram/snapshot.ts";
import type { DesktopAuthService } from "./auth/authService.ts";
import type { LogicalSession } from "./auth/records.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly desktopHost?: HostManagerPort;
    readonly desktopHostEvents?: ChangeSink<DesktopManagedHostSnapshot>;
    readonly hostSupervisor?: HostSupervisorPort;
    readonly identity?: IdentityService;
    readonly identityEvents?: ChangeSink<DesktopAuthState>;
    readonly runtimeIdentity?: RuntimeIdentityPort;
  }
}

/** What account and workspace changes require of the services around them. */

export interface WorkspaceInput {
  readonly name: string;
  readonly slug: string;
  readonly workItemPrefix: string;
}

export interface IdentityPort {
  readonly status: () => Promise<DesktopAuthState>;
  /** The last known state, for work on local data; waits for no network once there is one. */
  readonly localStatus?: () => Promise<DesktopAuthState>;
  /** The control plane's own response, bypassing every cache. */
  readonly refreshStatus?: () => Promise<DesktopAuthState>;
  /** Which login this is, without the network; fails when there is none. */
  readonly localSessionIdentity?: () => Promise<LogicalSession>;
  /** Chooses a workspace for an account that has lost its current one. */
  readonly ensureLandingWorkspace?: () => Promise<DesktopAuthState>;
  readonly createWorkspace: (input: WorkspaceInput) => Promise<DesktopAuthState>;
}

/** Pages' account requests are routed to it as well. */
export type IdentityService = IdentityPort &
  Pick<DesktopAuthService, keyof (typeof identityRequests)["requests"]>;

interface HostPort {
  snapshot?(): DesktopHostSnapshot;
  /** Binds the local host to the state's current workspace, or to none. */
  reconcile(state: DesktopAuthState): Promise<DesktopHostSnapshot>;
  /** Whether a state that is merely seen again needs no reconcile. */
  isSettled?(state: DesktopAuthState): boolean;
}

export interface HostManagerPort extends HostPort {
  disconnect(): Promise<DesktopHostSnapshot>;
}

/** Sees to host and runtime identity together. */
export interface HostSupervisorPort extends HostPort {
  /** Drains everything that works in the session's name, while its credentials still hold. */
  prepareForSessionEnd(): Promise<unknown>;
}

export interface RuntimeIdentityPort {
  reconcile(state: DesktopAuthState): Promise<unknown>;
  prepareForSessionEnd?(): Promise<DesktopRuntimeIdentitySnapshot>;
  snapshot?(): DesktopRuntimeIdentitySnapshot;
  checkStorage?(): Promise<DesktopRuntimeIdentitySnapshot>;
  repair?(state: DesktopAuthState): Promise<DesktopRuntimeIdentitySnapshot>;
}

export interface ChangeSink<Value> {
  changed(value: Value): void;
}
