/*
 * Connects the home page's folder requests to the connections class. Each handler first resolves
 * the current owner from the workspace access and passes that owner on, so a page never chooses
 * whose folders it reaches. Reading and configuring the consent also require the page to name the
 * actor it expects.
 */
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { homeFoldersRequests } from "../../shared/homeFolders/requests.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { identityChanged } from "../identity/ownerAccess.ts";
import { requireCurrentWorkspaceAccess } from "../identity/workspaceAccess.ts";
import { requestRows, type RequestContext } from "../requestRows.ts";
import type { DesktopHomeFolderConnections } from "./connections.ts";

/**
 * Adds an optional entry to the shared dependencies interface by declaration merging; it has no
 * effect at run time.
 */
declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly homeFolders?: Lazy<DesktopHomeFolderConnections>;
  }
}

const ownerOf = async (dependencies: DesktopShellDependencies): Promise<WorkbenchOwnerScope> =>
  (await requireCurrentWorkspaceAccess(dependencies)).owner;

/**
 * Fails when the signed-in actor is no longer the one the page was showing, so that a choice made
 * under one account is not stored under another. The check precedes any call on the folders.
 */
async function expectedOwner(dependencies: DesktopShellDependencies, expectedActorId: unknown) {
  const owner = await ownerOf(dependencies);
  if (owner.actorId !== expectedActorId) throw identityChanged();
  return owner;
}

/** The method with the current owner in front of the page's arguments. */
const forOwner =
  <Values extends readonly unknown[], Result>(
    call: (
      folders: DesktopHomeFolderConnections,
      owner: WorkbenchOwnerScope,
      ...values: Values
    ) => Promise<Result>,
  ) =>
  (folders: DesktopHomeFolderConnections, { dependencies }: RequestContext) =>
  async (...values: Values): Promise<Result> =>
    call(folders, await ownerOf(dependencies), ...values);

export const homeFoldersRows = requestRows(homeFoldersRequests, "homeFolders", {
  consent:
    (folders, { dependencies }) =>
    async (expectedActorId) =>
      folders.consent(await expectedOwner(dependencies, expectedActorId)),
  // The expected actor comes last in the page's arguments, while the class takes the owner first.
  configure:
    (folders, { dependencies }) =>
    async (value, expectedActorId) =>
      folders.configure(await expectedOwner(dependencies, expectedActorId), value),
  list: forOwner((folders, owner) => folders.list(owner)),
  grant: forOwner((folders, owner, kind) => folders.grant(owner, kind)),
  revoke: forOwner((folders, owner, kind) => folders.revoke(owner, kind)),
  inventory: forOwner((folders, owner, purpose) => folders.inventory(owner, purpose)),
});
