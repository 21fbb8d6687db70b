import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { WorkspaceScope } from "../identity/workspaceScope.ts";

/** What the groups of settings work with. Each is a function of it; the service is all of them together. */
export interface ProductSettingsCore {
  readonly client: ControlPlaneClient;
  /** The access token for a workspace, which must be the one that the caller may use right now. */
  readonly authorize: (workspaceId: string) => Promise<string>;
  readonly scopeOf: (workspaceId: string) => Promise<WorkspaceScope>;
}
