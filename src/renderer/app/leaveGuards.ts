import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { currentWorkspace, type DesktopAuthState } from "../../shared/identity/authState.ts";

/** Resolves to whether what would end with the workspace, or with the sign-in, may end. */
type LeaveGuard = (signsOut: boolean) => Promise<boolean>;

const guards = new Set<LeaveGuard>();

/** Returns the function that removes the guard. */
export function addLeaveGuard(guard: LeaveGuard): () => void {
  guards.add(guard);
  return () => void guards.delete(guard);
}

/** Asks before the window leaves its workspace, for whatever reason the user has. */
export async function mayLeaveWorkspace(signsOut = false): Promise<boolean> {
  for (const guard of guards) if (!(await guard(signsOut))) return false;
  return true;
}

type Identity = DesktopBridgeApi["identity"];

/** Every request by which the user leaves a workspace asks first. Whoever stays gets the state that they have. */
export function askBeforeLeaving(identity: Identity, state: () => DesktopAuthState): Identity {
  const guarded =
    <Values extends unknown[]>(leave: (...values: Values) => Promise<DesktopAuthState>, signsOut = false) =>
    async (...values: Values): Promise<DesktopAuthState> =>
      guards.size === 0 || (await mayLeaveWorkspace(signsOut)) ? leave(...values) : state();
  const select = guarded(identity.selectWorkspace);
  return {
    ...identity,
    logout: guarded(identity.logout, true),
    selectWorkspace: (id) =>
      currentWorkspace(state())?.id === id ? identity.selectWorkspace(id) : select(id),
    createWorkspace: guarded(identity.createWorkspace),
    leaveWorkspace: guarded(identity.leaveWorkspace),
    deleteWorkspace: guarded(identity.deleteWorkspace),
    disableAccount: guarded(identity.disableAccount),
    deleteAccount: guarded(identity.deleteAccount),
  };
}
