import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { ScopeIdentity } from "../identity/workspaceScope.ts";
import { skillCatalog } from "./catalog.ts";
import { skillDetail } from "./detail.ts";
import { skillDownloads, type SkillDownloadPorts } from "./downloads.ts";
import { skillImports } from "./imports/imports.ts";
import { createRemote } from "./imports/remote.ts";
import { skillScope } from "./scope.ts";
import { workbenchSkillPort, type WorkbenchSkillPorts } from "./workbenchPort.ts";

export interface SkillsServiceOptions extends SkillDownloadPorts, WorkbenchSkillPorts {
  readonly client: ControlPlaneClient;
  readonly identity: ScopeIdentity & SkillDownloadPorts["identity"];
  /** Sent with imports from GitHub, for private repositories and a higher rate limit. */
  readonly githubToken?: string | undefined;
}

/** Skills and the hub, for pages and for agents' sessions. Tokens, downloads and local paths stay in here. */
export function createDesktopSkillsService(options: SkillsServiceOptions) {
  const context = { client: options.client, scope: skillScope(options.identity) };
  return {
    ...skillCatalog(context, options.activity),
    ...skillDetail(context),
    ...skillDownloads(context, options),
    ...skillImports(context, createRemote(options.fetchImpl, options.githubToken), options.bundles),
    ...workbenchSkillPort(context, options),
  };
}

export type DesktopSkillsService = ReturnType<typeof createDesktopSkillsService>;
