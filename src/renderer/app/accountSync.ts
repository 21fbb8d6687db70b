/** Follows what the account's other devices and windows change. */
import {
  ACCOUNT_PREFERENCES_UPDATED_EVENT,
  startAccountPreferenceSync,
} from "@corvane/client-sdk/identity/accountPreferenceSync.ts";
import { isRealtimeAccessLost } from "@corvane/client-sdk/realtime/realtimeFailure.ts";
import {
  PRODUCT_PROFILE_UPDATED_EVENT,
  PRODUCT_WORK_MESSAGE_AVATARS_UPDATED_EVENT,
} from "@corvane/product-ui/profileEvents.ts";
import { currentWorkspace, type SignedInState } from "../../shared/identity/authState.ts";
import { publishDesktopSendBehavior } from "../productSettings/sendBehavior.ts";
import type { DesktopFrame } from "./desktopFrame.ts";
import { accountOf } from "./frameState.ts";

const ignore = () => undefined;
const isVisible = () => document.visibilityState === "visible";

const statusKey = ({ selectionVersion, canCreateFirstWorkspace, workspaces }: SignedInState) =>
  JSON.stringify([selectionVersion, canCreateFirstWorkspace === true, workspaces]);

const WORKSPACES_SHOWN_EVENT = "corvane:workspaces-shown";

/** For whoever opens the list of workspaces: what the poll finds may be half a minute old. */
export const refreshWorkspaces = (): unknown => dispatchEvent(new Event(WORKSPACES_SHOWN_EVENT));

/** For one account in one workspace; returns the function that stops it. */
export function startAccountSync(
  frame: DesktopFrame,
  actorId: string,
  workspaceId: string | undefined,
): () => void {
  const { digitalCompanion, identity, realtime } = frame.desktop;
  const stopped = new AbortController();
  const { signal } = stopped;
  let appliedSyncKey: string | undefined;

  /** Undefined once the page has moved on, so that late results are dropped. */
  function account(): SignedInState | undefined {
    const current = accountOf(frame.state().auth);
    const isSame = current?.actorId === actorId && current.currentWorkspaceId === workspaceId;
    return isSame && !signal.aborted ? current : undefined;
  }

  async function refreshPreferences(): Promise<void> {
    const { preferenceRevision } = frame.state();
    const loaded = await identity.loadAccountPreferences(workspaceId);
    const current = account();
    if (!current || loaded.id !== actorId || loaded.workspaceId !== workspaceId) return;
    // A change made here in the meantime is newer than what was loaded.
    if (frame.state().preferenceRevision !== preferenceRevision || loaded.syncKey === appliedSyncKey) return;

    const { displayName, gender, locale, appearance, avatar, avatarPreset, sendBehavior } = loaded;
    frame.updateAppearance(appearance);
    frame.updateLocale(locale);
    frame.change({ auth: { ...current, displayName, gender, locale, appearance, avatar, avatarPreset } });
    const detail = {
      workspaceSlug: currentWorkspace(current)?.slug,
      actorId,
      avatarPreset: avatarPreset ?? "",
      gender,
    };
    dispatchEvent(new Event(PRODUCT_PROFILE_UPDATED_EVENT));
    dispatchEvent(new CustomEvent(PRODUCT_WORK_MESSAGE_AVATARS_UPDATED_EVENT, { detail }));
    if (workspaceId && sendBehavior) publishDesktopSendBehavior(workspaceId, sendBehavior);
    // It takes its name and face from them. If it can't follow now, the next refresh applies them again.
    if (workspaceId) await digitalCompanion.synchronizePersonalPreferences(workspaceId);
    appliedSyncKey = loaded.syncKey;
  }

  async function refreshIdentity(): Promise<void> {
    const status = await identity.status();
    const current = account();
    // A background read never switches accounts.
    if (!current || (status.authenticated && status.actorId !== actorId)) return;
    if (!status.authenticated || status.currentWorkspaceId !== workspaceId) return frame.receiveAuth(status);
    if (statusKey(status) === statusKey(current)) return;
    const { workspaces, selectionVersion, canCreateFirstWorkspace } = status;
    frame.change({ auth: { ...current, workspaces, selectionVersion, canCreateFirstWorkspace } });
  }

  function follow(refresh: () => Promise<void>, eventDriven: boolean, event: string): () => void {
    const { wake, stop } = startAccountPreferenceSync({ refresh, isVisible, eventDriven });
    addEventListener(event, wake, { signal });
    addEventListener("online", wake, { signal });
    document.addEventListener("visibilitychange", wake, { signal });
    signal.addEventListener("abort", stop);
    wake();
    return wake;
  }

  follow(refreshPreferences, true, ACCOUNT_PREFERENCES_UPDATED_EVENT);
  const wakeIdentity = follow(refreshIdentity, false, "focus");
  const readAgain = () => void identity.expireStatus().then(refreshIdentity).catch(ignore);
  addEventListener(WORKSPACES_SHOWN_EVENT, readAgain, { signal });
  // A removed member gets no more events, only the refusal of their connection.
  const unsubscribe = realtime.onMessage((message) => {
    if (message.kind === "state" && isRealtimeAccessLost(message.state)) wakeIdentity();
  });
  signal.addEventListener("abort", unsubscribe);
  return () => stopped.abort();
}
