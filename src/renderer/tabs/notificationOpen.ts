/*
 * Follows the notification click that waits in the frame. `openPending` takes it, and `follow`
 * checks it against the signed-in account, then either opens its target or switches the workspace
 * and leaves the click for the next opener. The target's type decides between a chat, a workbench
 * session and a route in the tabs. One run goes at a time, and a click that arrives meanwhile is
 * taken up when it ends.
 */
import { notificationTargetRoute } from "@corvane/client-sdk/inbox/notificationRoutes.ts";
import type { Translate } from "@corvane/localization";
import { requestHomeConversation } from "@corvane/product-ui/todayHome/conversationRequests.ts";
import { requestProductWorkMessageOpen } from "@corvane/product-ui/workMessages/openRequest.ts";
import type { DesktopNotificationOpenRequest } from "../../shared/notifications/notificationOpen.ts";
import type { DesktopFrame } from "../app/desktopFrame.ts";
import { accountOf } from "../app/frameState.ts";
import { openCompanionChat } from "../digitalCompanion/chat/openChat.ts";
import type { TabNavigation } from "./navigation.ts";
import type { TabStore } from "./tabStore.ts";

const TITLES = {
  TODAY_COMPANION: "todayHome.today",
  INBOX_ITEM: "desktop.workbench.home.notifications",
} as const;

/**
 * Returns the function that follows the latest click on a system notification. The click waits in the
 * frame, which outlives a change of workspace, until its own workspace's tabs are loaded.
 */
export function createNotificationOpener(
  frame: DesktopFrame,
  store: TabStore,
  navigation: TabNavigation,
  t: Translate,
): () => Promise<void> {
  let busy = false;

  /** What the companion says of its own accord is on the page, and its conversation could cover that. */
  async function isHomeConversation(id: string): Promise<boolean> {
    const workspaceId = accountOf(frame.state().auth)?.currentWorkspaceId;
    if (!workspaceId) return false;
    return (await frame.desktop.digitalCompanion.conversationPage(workspaceId)).sessionId === id;
  }

  async function openTarget({ target }: DesktopNotificationOpenRequest): Promise<unknown> {
    const { type, id } = target;
    if (target.type === "TODAY_MOMENT") {
      return navigation.open(`/home?moment=${id}&momentOpen=${target.nonce}`, t("todayMoments.title"));
    }
    if (target.type === "GROUP_CHAT" || target.type === "DIRECT_CHAT") {
      return requestProductWorkMessageOpen({
        channel: type === "DIRECT_CHAT" ? "DIRECT" : "GROUP",
        roomId: id,
      });
    }
    if (type === "WORKBENCH_SESSION") return navigation.navigateWorkbenchSession(id);
    const workspaceId = accountOf(frame.state().auth)?.currentWorkspaceId;
    const isChat =
      type === "TODAY_COMPANION" &&
      workspaceId !== undefined &&
      (await openCompanionChat(frame.desktop, workspaceId, id).catch(() => false));
    // A chat that could not be opened, whether by a false result or an error, falls through to the
    // route, so the click still leads somewhere.
    if (isChat) return undefined;
    const title = type === "TODAY_COMPANION" || type === "INBOX_ITEM" ? t(TITLES[type]) : undefined;
    const opened = await navigation.open(notificationTargetRoute(target.type, id), title);
    if (opened && type === "TODAY_COMPANION" && (await isHomeConversation(id))) requestHomeConversation();
    if (!opened && type === "EXTERNAL_TODO") store.change({ message: t("desktop.shell.stateSaveFailed") });
  }

  /** Resolves to whether the request is finished with, rather than handed to the next workspace. */
  async function follow(request: DesktopNotificationOpenRequest): Promise<boolean> {
    const { target, workspaceSlug } = request;
    const account = accountOf(frame.state().auth);
    const workspace = account?.workspaces.find(({ slug }) => slug === workspaceSlug);
    // Nobody signed in, or a workspace the account does not list, counts as finished, so the click
    // is dropped rather than left waiting.
    if (!account || !workspace) return true;
    const isCurrent = workspace.id === account.currentWorkspaceId;
    if (target.type === "TODAY_MOMENT") {
      // A moment is followed only for its own person in the workspace that is open; a click on one
      // never switches the workspace.
      if (!isCurrent || target.actorId !== account.actorId || target.workspaceId !== workspace.id)
        return true;
    }
    if (isCurrent) {
      await openTarget(request);
      return true;
    }
    frame.updateAuthOf(account.actorId)(await frame.desktop.identity.selectWorkspace(workspace.id));
    // After a switch this store is no longer current, and false keeps the click for the next
    // workspace. If it still is current, no other opener will take over, so the click ends here.
    return store.isCurrent();
  }

  return async function openPending() {
    const request = frame.state().pendingNotificationOpen;
    // A click that comes before the tabs are loaded stays pending, so this has to be called again
    // once they are.
    if (!request || busy || !store.snapshot || !store.isCurrent()) return;
    busy = true;
    // An error counts as finished, or the same click would be tried again on the next call.
    const finished = await follow(request).catch(() => true);
    busy = false;
    // Compared by identity: a newer click has replaced this one during the wait, so it is followed
    // next and must not be cleared.
    if (frame.state().pendingNotificationOpen !== request) await openPending();
    else if (finished) frame.change({ pendingNotificationOpen: undefined });
  };
}
