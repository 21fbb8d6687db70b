/** The agent can open and close parts of the screen. */
import { isWorkbenchPage, type WorkbenchUiCommand } from "@corvane/client-sdk/workbench/ui.ts";
import { startRecording } from "./meetingRecording.ts";
import { draftKeyOf, type Screen } from "./screen.ts";
import { showView } from "./tasks.ts";

/**
 * Maps each panel target to the boolean store field that holds it, so "preview" reads and writes
 * `previewOpen`. The keys must cover whatever targets reach the end of `executeUiCommand`.
 */
const PANELS = {
  sidebar: "sidebarOpen",
  outputs: "outputsOpen",
  preview: "previewOpen",
  share: "shareOpen",
} as const;

/** Whether another page would take away what the user is writing, or a page that they have opened themselves. */
function isUserBusy(screen: Screen): boolean {
  const { state } = screen;
  // An open dialog or menu counts as busy on every page, before the view is looked at.
  if (document.querySelector('[role="dialog"], [role="alertdialog"], [role="menu"]')) return true;
  // In the task view just the unsent text decides: a draft of spaces trims to "" and blocks
  // nothing.
  if (state.view === "task") return screen.draft(draftKeyOf(state)).text.trim() !== "";
  return (
    !screen.showsAgentsPage || document.activeElement?.matches("input, textarea, [contenteditable]") === true
  );
}

/**
 * Gives true when the command took effect. False and undefined both end as "unavailable" in
 * `handlePending`, which awaits the result because recording may answer with a promise.
 */
function executeUiCommand(
  screen: Screen,
  { action, target }: WorkbenchUiCommand,
): boolean | undefined | Promise<boolean | undefined> {
  const { store, state, props } = screen;
  const open = action === "open";
  if (target === "home") return false;
  if (target === "meeting_recording")
    return open ? startRecording(screen) : props.actions.meetingRecording?.stop();
  if (isWorkbenchPage(target)) {
    const view = target === "conversation" ? "task" : target;
    const exists =
      view === "task" || (props.layout !== "conversation" && (view === "archived" || props.sections?.[view]));
    if (!open || !exists) return false;
    // Comes before the busy check, so asking for the page already shown succeeds even with a
    // half-written draft.
    if (view === state.view) return true;
    if (isUserBusy(screen)) return false;
    showView(screen, view, true);
    return true;
  }
  if (open && target === "preview" && !state.previewTarget) return false;
  if (open && target === "share" && (props.sharingDisabled || !props.actions.sharing || isUserBusy(screen)))
    return false;
  store.set({ [PANELS[target]]: open });
  return true;
}

const lastHandled = new WeakMap<Screen, Promise<void>>();

/** One call after the other, so that each finds only what the last has left. */
export async function handleUiCommands(screen: Screen, sessionId: string): Promise<void> {
  const last = lastHandled.get(screen);
  const handled = (async () => {
    // A failed earlier run is swallowed here, otherwise its rejection would stop each later run
    // for this screen.
    await last?.catch(() => undefined);
    await handlePending(screen, sessionId);
  })();
  lastHandled.set(screen, handled);
  await handled;
}

async function handlePending(screen: Screen, sessionId: string): Promise<void> {
  const { ui } = screen.actions;
  // Another screen may be showing that conversation.
  if (!ui || draftKeyOf(screen.state) !== sessionId) return;
  for (const { id, command, expiresAt } of await ui.pending(sessionId)) {
    // Checked anew for each command, since awaiting the one before may have outlasted `expiresAt`
    // or seen the user change conversation.
    const isCurrent = draftKeyOf(screen.state) === sessionId && Date.now() < expiresAt;
    const status = isCurrent && (await executeUiCommand(screen, command)) ? "applied" : "unavailable";
    // Read after the command ran, so the answer carries the resulting state of the panels, also
    // when nothing was applied.
    const components = (["sidebar", "outputs", "preview", "share"] as const).map((target) => ({
      target,
      open: screen.state[PANELS[target]],
    }));
    await ui.resolve(sessionId, id, { status, components });
  }
}
