import { AsyncLocalStorage } from "node:async_hooks";
import { createHash } from "node:crypto";
import { join } from "node:path";
import {
  sameWorkbenchOwner,
  workbenchOwnerKey,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";

/** For whom a chain of calls works: one owner, signed in once. It never leaves the host. */
export interface WorkbenchAccessContext {
  readonly owner: WorkbenchOwnerScope;
  readonly loginSessionId: string;
}

const access = new AsyncLocalStorage<WorkbenchAccessContext | undefined>();

export const currentWorkbenchAccess = (): WorkbenchAccessContext | undefined => access.getStore();

/** Binds the context to the action and to all asynchronous work that it starts. */
export const runWithWorkbenchAccess = <Result>(
  context: WorkbenchAccessContext,
  action: () => Result,
): Result => access.run(context, action);

export const withoutWorkbenchAccess = <Result>(action: () => Result): Result => access.run(undefined, action);

/** For callbacks invoked later from another context: they still run as the current owner. */
export function bindWorkbenchAccess<Arguments extends unknown[], Result>(
  action: (...values: Arguments) => Result,
): (...values: Arguments) => Result {
  const context = currentWorkbenchAccess();
  return context ? (...values) => access.run(context, action, ...values) : action;
}

/** Whether both are the same login of the same owner. */
export const sameWorkbenchAccess = (one: WorkbenchAccessContext, other: WorkbenchAccessContext): boolean =>
  one.loginSessionId === other.loginSessionId && sameWorkbenchOwner(one.owner, other.owner);

/** Somebody else has signed in, or works elsewhere, since the work began. */
export const identityChanged = () => new Error("WORKBENCH_IDENTITY_CHANGED");

/** The scope as a context. Fails when the calls already work for another owner or login. */
export function workbenchAccessOf({
  tenantId,
  workspaceId,
  actorId,
  sessionId,
}: WorkbenchOwnerScope & { readonly sessionId: string }): WorkbenchAccessContext {
  const context = { owner: { tenantId, workspaceId, actorId }, loginSessionId: sessionId };
  const bound = currentWorkbenchAccess();
  if (bound && !sameWorkbenchAccess(bound, context)) throw identityChanged();
  return context;
}

/** Keeps the credentials of a later login from work that began under an earlier one. */
export function assertWorkbenchAuthentication(actorId: string, loginSessionId: string): void {
  const context = currentWorkbenchAccess();
  if (!context) return;
  if (context.owner.actorId !== actorId || context.loginSessionId !== loginSessionId) {
    throw identityChanged();
  }
}

export function canReadWorkbenchSession(session: { readonly ownerScope?: WorkbenchOwnerScope }): boolean {
  const context = currentWorkbenchAccess();
  return !context || sameWorkbenchOwner(context.owner, session.ownerScope);
}

/** Requests may use only the current workspace; work started for another one continues there. */
export function canUseWorkbenchWorkspace(state: DesktopAuthState, workspaceId: string): boolean {
  if (!state.authenticated) return false;
  const listed = state.workspaces.filter(({ id }) => id === workspaceId);
  const owner = currentWorkbenchAccess()?.owner;
  if (!owner) return listed.length > 0 && workspaceId === state.currentWorkspaceId;
  return (
    owner.actorId === state.actorId &&
    owner.workspaceId === workspaceId &&
    listed.some(({ tenantId }) => tenantId === owner.tenantId)
  );
}

/** The owner's own directory below a root; its name does not reveal the owner. */
export function workbenchOwnerDirectory(root: string, owner: WorkbenchOwnerScope): string {
  return join(root, "owners-v1", createHash("sha256").update(workbenchOwnerKey(owner)).digest("hex"));
}
