import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { currentWorkspace, type DesktopAuthState } from "../../shared/identity/authState.ts";

/** Resolves to whether what would end with the workspace may end. */
type LeaveGuard = () => Promise<boolean>;

const guards = new Set<LeaveGuard>();

/** Returns the function that removes the guard. */
export function addLeaveGuard(guard: LeaveGuard): () => void {
  guards.add(guard);
  return () => void guards.delete(guard);
}

/** Asks before the window leaves its workspace, for whatever reason the user has. */
export async function mayLeaveWorkspace(): Promise<boolean> {
  for (const guard of guards) if (!(await guard())) return false;
  return true;
}

type Identity = DesktopBridgeApi["identity"];

/** Every request by which the user leaves a workspace asks first. Whoever stays gets the state that they have. */
export function askBeforeLeaving(identity: Identity, state: () => DesktopAuthState): Identity {
  const guarded =
    <Values extends unknown[]>(leave: (...values: Values) => Promise<DesktopAuthState>) =>
    async (...values: Values): Promise<DesktopAuthState> =>
      guards.size === 0 || (await mayLeaveWorkspace()) ? leave(...values) : state();
  const select = guarded(identity.selectWorkspace);
  return {
    ...identity,
    logout: guarded(identity.logout),
    selectWorkspace: (id) =>
      currentWorkspace(state())?.id === id ? identity.selectWorkspace(id) : select(id),
    createWorkspace: guarded(identity.createWorkspace),
    leaveWorkspace: guarded(identity.leaveWorkspace),
    deleteWorkspace: guarded(identity.deleteWorkspace),
    disableAccount: guarded(identity.disableAccount),
    deleteAccount: guarded(identity.deleteAccount),
  };
}
