/** Stopping, retrying and steering the turn of the selected task. */
import type { WorkbenchPermissionOption } from "@corvane/client-sdk/workbench/agent.ts";
import type { WorkbenchApprovalPolicy } from "@corvane/client-sdk/workbench/sessions.ts";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import type { GoalControl, LocalWorkbenchSession, WorkbenchPermission } from "../types.ts";
import { refreshPermissions } from "./agentRequests.ts";
import type { Message } from "./drafts.ts";
import { isMissingFile } from "./missingFiles.ts";
import { selectedSession, type Screen } from "./screen.ts";
import { keepStopped, modelSettings, returnForFiles } from "./sending.ts";
import { isActive, isHeldElsewhere } from "./sessions.ts";
import { refreshSessions } from "./sync.ts";

/** Holds back what waits. What is sent after that is answered next. */
export async function stopTask(screen: Screen): Promise<void> {
  const { pendingRun } = screen.state;
  const session = selectedSession(screen.state);
  // A run that was just started may have no listed session yet, so its pending id stands in.
  const id = session?.id ?? pendingRun?.sessionId;
  if (id === undefined || !(pendingRun || isActive(session) || session?.state === "paused")) return;
  // Without a session `keepStopped` can't run, so the id is noted instead; a failed stop removes
  // it again.
  if (!session) screen.stoppedBeforeListed.add(id);
  screen.changeDraft(id, { autoSteering: false });
  const stopping = stop(screen, id, session);
  // Registered before waiting, so that the stop can be found while it is under way.
  screen.stops.set(id, stopping);
  await stopping;
  // A second stop of the same task may have replaced this entry, which is then left for that call
  // to remove.
  if (screen.stops.get(id) === stopping) screen.stops.delete(id);
}

async function stop(screen: Screen, id: string, session: LocalWorkbenchSession | undefined): Promise<void> {
  try {
    await screen.actions.stop?.(id);
    if (session) await keepStopped(screen, session);
    productToast.info(screen.t("desktop.workbench.stopRequested"), {
      id: "workbench-turn",
      duration: 2000,
    });
    // Both reads run together, and `stopTask` finishes only after them, so the entry in `stops`
    // covers the refresh too.
    await Promise.all([refreshSessions(screen, new Set([id])), refreshPermissions(screen, id)]);
  } catch (error) {
    screen.stoppedBeforeListed.delete(id);
    screen.report(error);
  }
}

/** `lastMessage` is what the failed turn was asked. */
export const retryTask = (screen: Screen, lastMessage?: () => Message | undefined) =>
  screen.whileBusy(async () => {
    const session = selectedSession(screen.state);
    if (!session) return;
    try {
      const settings = modelSettings(screen, screen.state);
      const recovered = await screen.actions.recover?.(session.id, session.directory, settings);
      if (recovered) screen.storeSession(recovered, true);
    } catch (error) {
      // The last message is looked up only when a file is missing; any other failure goes straight
      // on to `whileBusy`.
      const message = isMissingFile(error) ? lastMessage?.() : undefined;
      // With no attachments there is nothing to hand back, so the original error is passed on.
      if (!message?.attachments.length) throw error;
      await returnForFiles(screen, session.id, message);
    }
  });

export const controlGoal = (screen: Screen, control: GoalControl) =>
  screen.whileBusy(async () => {
    const session = selectedSession(screen.state);
    // Only a selected task in goal mode is controlled, and only where the host offers it;
    // otherwise this does nothing.
    if (session?.mode !== "GOAL" || !screen.actions.controlGoal) return;
    screen.storeSession(await screen.actions.controlGoal(session.id, control), true);
    await refreshPermissions(screen, session.id);
  });

export async function changeApprovalPolicy(
  screen: Screen,
  approvalPolicy: WorkbenchApprovalPolicy,
): Promise<void> {
  const { selectedId, approvalPolicy: previous } = screen.state;
  // The choice shows at once; `previous` is kept to undo it if the host refuses.
  screen.store.set({ approvalPolicy });
  try {
    // A write from here would take the conversation from the device that holds it.
    const isOwn = selectedId !== undefined && !isHeldElsewhere(screen.session(selectedId));
    // With no task selected, or one held elsewhere, the host isn't asked, but the choice is still
    // remembered below.
    if (isOwn && screen.actions.updateApprovalPolicy)
      screen.storeSession(await screen.actions.updateApprovalPolicy(selectedId, approvalPolicy));
    // Reached only when the host's update didn't fail, so a refused policy never becomes the
    // remembered one.
    screen.memory.preferences.set({ approvalPolicy });
  } catch (error) {
    // Another task may have been opened during the wait, and its policy must not be overwritten
    // with this one's.
    if (screen.state.selectedId === selectedId) screen.store.set({ approvalPolicy: previous });
    screen.report(error);
  }
}

export async function decidePermission(
  screen: Screen,
  { sessionId, requestId }: WorkbenchPermission,
  option: WorkbenchPermissionOption,
): Promise<void> {
  const { store } = screen;
  // One decision at a time for the whole screen, not per request. The mark is set before the first
  // wait, so a double click sends one answer.
  if (screen.state.resolvingOption !== undefined) return;
  store.set({ resolvingOption: option.id });
  try {
    await screen.actions.resolvePermission?.({ sessionId, requestId, optionId: option.id });
    // Read after the wait: a copy from before would undo permission changes that arrived
    // meanwhile.
    const { permissions } = screen.state;
    store.set({
      permissions: {
        ...permissions,
        [sessionId]: permissions[sessionId]?.filter((each) => each.requestId !== requestId),
      },
    });
    // The answer has already gone through, so a failed reread of permissions is reported on its
    // own and doesn't count as a failed decision.
    await Promise.all([
      refreshSessions(screen, new Set([sessionId])),
      refreshPermissions(screen, sessionId).catch(screen.report),
    ]);
  } catch (error) {
    // Shows what is still waiting before the error is reported. A failure of this read is dropped,
    // so that the first error is the one reported.
    await refreshPermissions(screen, sessionId).catch(() => undefined);
    screen.report(error);
  } finally {
    // Runs after success and failure alike; a mark left behind would block every later decision.
    store.set({ resolvingOption: undefined });
  }
}
