/*
 * Connects the directory requests to the authorizer and settles for which owner each one runs.
 * Picking and creating a managed directory need an owner only if the authorizer requires one,
 * while the project requests run inside project access, which supplies it.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { directoriesRequests } from "../../shared/directories/requests.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { requireCurrentWorkspaceAccess, withProjectDirectoryAccess } from "../identity/workspaceAccess.ts";
import { requestRows } from "../requestRows.ts";
import type { DirectoryAuthorizer } from "./authorizer.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly directories?: Lazy<DirectoryAuthorizer>;
  }
}

/**
 * With undefined, the authorizer falls back to the owner bound to the current access, if there is
 * one.
 */
const requestOwner = async (directories: DirectoryAuthorizer, dependencies: DesktopShellDependencies) =>
  directories.requiresOwner ? (await requireCurrentWorkspaceAccess(dependencies)).owner : undefined;

export const directoriesRows = requestRows(directoriesRequests, "directories", {
  pick:
    (directories, { dependencies }) =>
    async (expectedPath) =>
      directories.pickAndApprove(await requestOwner(directories, dependencies), expectedPath),
  resolveProject:
    (directories, { dependencies }) =>
    (path) =>
      withProjectDirectoryAccess(dependencies, (owner) => directories.resolveProject(owner, path)),
  // `verify` is handed on rather than called here, because it has to run after the picker closes
  // and before the grant is saved.
  pickProject:
    (directories, { dependencies }) =>
    (expectedPath) =>
      withProjectDirectoryAccess(dependencies, (owner, verify) =>
        directories.pickProject(owner, expectedPath, verify),
      ),
  createManaged:
    (directories, { dependencies }) =>
    async () =>
      directories.createManagedAndApprove(await requestOwner(directories, dependencies)),
});
