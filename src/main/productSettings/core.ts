import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import type { KeltIntegration } from "../externalTodos/core.ts";
import type { KeltToolSetup } from "../externalTodos/members.ts";
import type { WorkspaceScope, WorkspaceScopeRules } from "../identity/workspaceScope.ts";
import { safeDesktopApplicationUrl, type DesktopApplicationEndpoints } from "../shell/endpoints.ts";

/** Who may use a workspace's settings, and with which codes others are refused. */
export const SETTINGS_SCOPE: WorkspaceScopeRules = {
  invalid: "DESKTOP_REPOSITORY_WORKSPACE_INVALID",
  denied: "DESKTOP_REPOSITORY_WORKSPACE_SCOPE_DENIED",
};

/** What the host supplies for flows that leave the application. */
export interface ProductSettingsAuthorization extends DesktopApplicationEndpoints {
  /** Opens an address in the system browser. */
  readonly open: (url: string) => Promise<void>;
  /** Without it, the to-dos of the office platform Kelt are out of reach. */
  readonly kelt?: Lazy<KeltIntegration>;
  /** Without it, nobody installs the platform's command-line tool. */
  readonly keltSetup?: KeltToolSetup;
  readonly fetchImpl?: typeof fetch;
  readonly reportFailure?: (code: string, facts?: string) => void;
}

/** What the groups of settings work with. Each is a function of it; the service is all of them together. */
export interface ProductSettingsCore {
  readonly client: ControlPlaneClient;
  /** The access token for a workspace, which must be the one that the caller may use right now. */
  readonly authorize: (workspaceId: string) => Promise<string>;
  readonly scopeOf: (workspaceId: string) => Promise<WorkspaceScope>;
  /** As `scopeOf`, for owners and administrators only. */
  readonly managementScope: (workspaceId: string) => Promise<WorkspaceScope>;
  readonly authorization: ProductSettingsAuthorization | undefined;
}

export function requireAuthorization({ authorization }: ProductSettingsCore): ProductSettingsAuthorization {
  if (!authorization) throw new Error("DESKTOP_EXTERNAL_AUTHORIZATION_UNAVAILABLE");
  return authorization;
}

/** The path replaces that of the configured address. */
export const webApplicationUrl = ({ appUrl }: ProductSettingsAuthorization, path: string): string =>
  safeDesktopApplicationUrl(appUrl, "DESKTOP_APP_URL_INVALID").origin + path;
