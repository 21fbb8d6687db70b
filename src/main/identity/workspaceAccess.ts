/*
 * Finds out for whom work on local data is done, and withholds its result if that changes on the
 * way. `withProjectDirectoryAccess` reads the access before the operation and again after it,
 * through the same function, so signing out in between fails too.
 */
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import {
  currentWorkspace,
  type DesktopAuthState,
  type SignedInState,
} from "../../shared/identity/authState.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { requireService } from "../requestRows.ts";
import { identityChanged } from "./ownerAccess.ts";

/**
 * The selection version is kept beside the owner because the owner alone may look the same after a
 * change.
 */
export interface DesktopWorkspaceAccess {
  readonly owner: WorkbenchOwnerScope;
  readonly locale: SignedInState["locale"];
  readonly selectionVersion: number;
}

/** The user of the current workspace; none when signed out or without a workspace. */
export function currentWorkspaceOwner(state: DesktopAuthState): WorkbenchOwnerScope | undefined {
  if (!state.authenticated) return undefined;
  const workspace = currentWorkspace(state);
  return workspace && { tenantId: workspace.tenantId, workspaceId: workspace.id, actorId: state.actorId };
}

export async function requireCurrentWorkspaceAccess(
  dependencies: DesktopShellDependencies,
): Promise<DesktopWorkspaceAccess> {
  const identity = requireService(dependencies, "identity");
  // Prefers the last known state, so local work can go on offline; `status` is the fallback for a
  // service without it.
  const state = await (identity.localStatus ?? identity.status)();
  if (!state.authenticated) throw new Error("DESKTOP_AUTH_REQUIRED");
  const owner = currentWorkspaceOwner(state);
  // Signed in, but with no current workspace that could own the work.
  if (!owner) throw new Error("WORKBENCH_OWNER_SCOPE_DENIED");
  return { owner, locale: state.locale, selectionVersion: state.selectionVersion };
}

/** Binds work on project directories to the owner who requested it. */
export async function withProjectDirectoryAccess<Result>(
  dependencies: DesktopShellDependencies,
  operation: (
    owner: WorkbenchOwnerScope,
    /** Fails when who works where has changed meanwhile. */
    verify: () => Promise<void>,
  ) => Promise<Result>,
): Promise<Result> {
  const before = await requireCurrentWorkspaceAccess(dependencies);
  const verify = async () => {
    const now = await requireCurrentWorkspaceAccess(dependencies);
    // Both must match: an equal owner with another selection version counts as a change.
    const same =
      sameWorkbenchOwner(before.owner, now.owner) && before.selectionVersion === now.selectionVersion;
    if (!same) throw identityChanged();
  };
  const result = await operation(before.owner, verify);
  // Withholds the result but undoes nothing. An operation with lasting effects should call
  // `verify` itself just before them.
  await verify();
  return result;
}
