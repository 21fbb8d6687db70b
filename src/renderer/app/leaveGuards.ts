import {
  confirmWindowLeave,
  hasUnsaved,
  onUnsavedChange,
} from "@corvane/product-ui/shell/tabs/documentTab.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { currentWorkspace, type DesktopAuthState } from "../../shared/identity/authState.ts";

/** For what runs; what is typed is on the list of the tabs. Resolves to whether what would end with the workspace, or with the sign-in, may end. */
type LeaveGuard = (signsOut: boolean) => Promise<boolean>;

const guards = new Set<LeaveGuard>();

/** Returns the function that removes the guard. */
export function addLeaveGuard(guard: LeaveGuard): () => void {
  guards.add(guard);
  return () => void guards.delete(guard);
}

/** Asks before the window leaves its workspace, for whatever reason the user has. */
export async function mayLeaveWorkspace(signsOut = false): Promise<boolean> {
  if ((await confirmWindowLeave(signsOut)) === false) return false;
  for (const guard of guards) if (!(await guard(signsOut))) return false;
  return true;
}

/** Has the host ask here before the window closes or loads its page anew, in whatever way. */
export function guardWindow({
  onCommand,
  reportUnsaved,
  answerLeave,
}: Pick<DesktopBridgeApi["shell"], "onCommand" | "reportUnsaved" | "answerLeave">): () => void {
  let reported = false;
  let asked = 0;
  const report = () => {
    if (hasUnsaved() === reported) return;
    reported = hasUnsaved();
    reportUnsaved(reported).catch(() => undefined);
  };
  async function ask(): Promise<void> {
    const turn = ++asked;
    const mayLeave = (await confirmWindowLeave()) !== false;
    // Whoever closes the window again finds one question, whose answer counts for both.
    if (turn === asked) await answerLeave(mayLeave);
  }
  const stops = [
    // A page that is drawn anew puts its guards back at once.
    onUnsavedChange(() => queueMicrotask(report)),
    onCommand((command) => {
      if (command === "window.leave") ask().catch(() => undefined);
    }),
  ];
  return () => stops.forEach((stop) => stop());
}

type Identity = DesktopBridgeApi["identity"];

/** Every request by which the user leaves a workspace asks first. Whoever stays gets the state that they have. */
export function askBeforeLeaving(identity: Identity, state: () => DesktopAuthState): Identity {
  const guarded =
    <Values extends unknown[]>(leave: (...values: Values) => Promise<DesktopAuthState>, signsOut = false) =>
    async (...values: Values): Promise<DesktopAuthState> =>
      (guards.size === 0 && !hasUnsaved()) || (await mayLeaveWorkspace(signsOut))
        ? leave(...values)
        : state();
  const select = guarded(identity.selectWorkspace);
  return {
    ...identity,
    logout: guarded(identity.logout, true),
    selectWorkspace: (id) =>
      currentWorkspace(state())?.id === id ? identity.selectWorkspace(id) : select(id),
    createWorkspace: guarded(identity.createWorkspace),
    leaveWorkspace: guarded(identity.leaveWorkspace),
    deleteWorkspace: guarded(identity.deleteWorkspace),
    disableAccount: guarded(identity.disableAccount, true),
    deleteAccount: guarded(identity.deleteAccount, true),
  };
}
