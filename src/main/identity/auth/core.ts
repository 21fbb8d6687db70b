import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import type { DeletedIdentity } from "@corvane/client-sdk/identity/deletion.ts";
import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import type { LogicalSession } from "./records.ts";

/** Keeps the login between launches. Only the auth service decides what it holds. */
export interface DesktopAuthSessionStore {
  load(): Promise<LoginSession | null>;
  save(session: LoginSession): Promise<void>;
  clear(): Promise<void>;
  loadState?(): Promise<DesktopAuthState | null>;
  saveState?(state: DesktopAuthState): Promise<void>;
  clearState?(): Promise<void>;
}

export interface DesktopAuthCollaborators {
  readonly client: ControlPlaneClient;
  readonly sessions: DesktopAuthSessionStore;
  readonly fingerprint: () => Promise<string>;
  readonly now: () => number;
  readonly baseUrl: string;
  /** For what the client has no operation for. */
  readonly fetchImpl: typeof fetch;
  /** Called before anything else follows from the deletion. Must not fail. */
  readonly deleted?: (identity: DeletedIdentity) => Promise<void>;
}

/**
 * The login on this desktop, as the operations of the account work with it. Each group of operations
 * is a function of it; `DesktopAuthService` is all of them together.
 */
export interface DesktopAuthCore extends DesktopAuthCollaborators {
  /** The state as the control plane reports it, at most 30 seconds old. */
  status(): Promise<DesktopAuthState>;
  /** The last known state, for work on local data; waits for no network once there is one. */
  localStatus(): Promise<DesktopAuthState>;
  refreshStatus(): Promise<DesktopAuthState>;
  invalidateStatusCache(): void;
  /** The last state cached by `status`, if it is still valid. */
  cachedStatus(): DesktopAuthState | undefined;

  /** The stored login, bound to this desktop and with an access token that is good for a while. */
  requireSession(): Promise<LoginSession>;
  isCurrentLogicalSession(session: LogicalSession): Promise<boolean>;
  /** For new logins, in place of whichever was there. */
  saveSession(session: LoginSession): Promise<void>;
  /** Removes the login and its cached state. Returns false if the login is another account's. */
  clearSessionOfActor(actorId: string): Promise<boolean>;

  /** Where this desktop works, which is its own choice and not the account's. */
  desktopWorkspaceId(session: LoginSession): string | undefined;
  rememberDesktopWorkspaceSelection(session: LoginSession, workspaceId: string | undefined): void;
  /** Writes of the account's choice of workspace, one after the other. */
  serializeWorkspaceSelection<Result>(operation: () => Promise<Result>): Promise<Result>;
}
