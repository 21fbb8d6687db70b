/*
 * Runs the real frame, sessions and tab reducer against a fake host, and pushes notification
 * clicks as the host would. The click for the second workspace has to outlive the first one's
 * session: that session switches the workspace, and the next one opens the target.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { currentWorkspace } from "../../shared/identity/authState.ts";
import { DESKTOP_NOTIFICATION_OPEN_CHANNEL } from "../../shared/ipc/channels.ts";
import { reduceTabs } from "../../shared/tabs/reducer.ts";
import type { TabCommand } from "../../shared/tabs/types.ts";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { testTabs } from "../../shared/testing/tabs.ts";
import { DesktopFrame } from "../app/desktopFrame.ts";
import { accountOf } from "../app/frameState.ts";
import { createTestHost } from "../testing/host.ts";
import { shownRoute } from "./tabStore.ts";
import { createWorkspaceSession } from "./workspaceSession.ts";

test("a click on a notice switches to its workspace and opens its target there", async () => {
  const account = testSignedInState(["design", "sales"]);
  let snapshot = testTabs("a:/agents");
  const host = createTestHost({
    "app:get-info": () => ({ os: "linux", systemLocale: "en-US" }),
    "shell:window-state": () => ({ maximized: false }),
    "identity:restore": () => account,
    "identity:select-workspace": ({ workspaceId }: { workspaceId: string }) => ({
      ...account,
      currentWorkspaceId: workspaceId,
    }),
    "tabs:load": ({ workspaceId }: { workspaceId: string }) =>
      (snapshot = { ...testTabs("a:/agents"), workspaceId }),
    "tabs:apply": ({ command }: { command: TabCommand }) => (snapshot = reduceTabs(snapshot, command, 1, 1)),
  });
  const frame = new DesktopFrame(host.desktop);
  onTestFinished(() => frame.dispose());
  // The test takes the app's part here: it waits until the frame has reached the workspace, then
  // starts a session for it.
  async function enter(id: string) {
    const workspace = await vi.waitUntil(() => {
      const signedIn = accountOf(frame.state().auth);
      const current = signedIn && currentWorkspace(signedIn);
      return current?.id === id && current;
    });
    const session = createWorkspaceSession(frame, workspace);
    onTestFinished(session.start());
    return session.store;
  }
  const itemId = crypto.randomUUID();
  const click = (workspaceSlug: string) =>
    host.push(DESKTOP_NOTIFICATION_OPEN_CHANNEL, {
      workspaceSlug,
      target: { type: "WORK_ITEM", id: itemId },
    });

  const design = await enter("design");
  // The account has no workspace with this slug. The wait that follows shows that such a click is
  // dropped by itself, before the next one could replace it.
  click("left-long-ago");
  await vi.waitUntil(() => !frame.state().pendingNotificationOpen);
  click("sales-slug");
  const sales = await enter("sales");
  await vi.waitFor(() => expect(shownRoute(sales.state())).toBe(`/inbox?workItem=${itemId}`));
  await vi.waitUntil(() => !frame.state().pendingNotificationOpen);
  // The click is for the other workspace, so the first store must not have opened the item before
  // the switch.
  expect(shownRoute(design.state())).not.toContain(itemId);
});
