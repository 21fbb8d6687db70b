/*
 * Answers whether the cloud sandbox is available for a workspace, after checking that it is the
 * one the user currently has access to.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { cloudSandboxRequests } from "../../shared/workbench/requests.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { requireCurrentWorkspaceAccess } from "../identity/workspaceAccess.ts";
import { requestRows } from "../requestRows.ts";

/**
 * Merges an optional field into the shared dependencies type, so this feature declares its own
 * need.
 */
declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly cloudSandbox?: Lazy<{ available(workspaceId: string): Promise<boolean> }>;
  }
}

export const cloudSandboxRows = requestRows(
  cloudSandboxRequests,
  (dependencies: DesktopShellDependencies) => ({
    async cloudSandboxAvailable(workspaceId: string) {
      const { owner } = await requireCurrentWorkspaceAccess(dependencies);
      if (owner.workspaceId !== workspaceId) throw new Error("WORKBENCH_OWNER_SCOPE_DENIED");
      // Without a sandbox dependency nothing is loaded and the answer is false.
      return (await dependencies.cloudSandbox?.load())?.available(workspaceId) ?? false;
    },
  }),
);
