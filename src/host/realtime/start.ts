import { onSlept } from "@corvane/client-sdk/async/sleep.ts";
import type { DesktopRealtimeMessage } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import type { DesktopRealtimeHubService } from "../../main/realtime/hubService.ts";
import { lazy, type Lazy } from "../../shared/async/lazy.ts";
import { serviceToken, type StartStep } from "../lifecycle/host.ts";

export interface HostRealtime {
  /** For subscribers in the host, such as `observeOrchestration`. */
  readonly hub: Lazy<DesktopRealtimeHubService>;
  /** See each message before the main window does. One that returns true keeps the message from it. */
  readonly interceptors: ((message: DesktopRealtimeMessage) => boolean)[];
  /** Called whenever a workspace's connection becomes live: the moment to retry what failed offline. */
  readonly onlineListeners: ((workspaceId: string) => void)[];
}

export const hostRealtime = serviceToken<HostRealtime>("IPC_CAPABILITY_UNAVAILABLE");

export const realtime: StartStep = {
  name: "realtime",
  run(host) {
    const hooks: Omit<HostRealtime, "hub"> = { interceptors: [], onlineListeners: [] };
    const cursors = host.memberFolder("realtime/cursors", async (owner, folder) => {
      const [{ JsonDesktopRealtimeCursorStore }, { cursorScope }] = await Promise.all([
        import("./cursorStore.ts"),
        import("@corvane/client-sdk/realtime/hub/resumeCursor.ts"),
      ]);
      await new JsonDesktopRealtimeCursorStore(folder).clear(cursorScope(owner));
      return [];
    });
    const hub = lazy(async () => (await import("./createHub.ts")).createRealtimeHub(host, hooks, cursors));
    host.preloads.push(() => import("./createHub.ts"));
    host.provide(hostRealtime, { ...hooks, hub });
    host.services.realtime = lazy(async () => {
      const { createPageSubscriptions } = await import("./pageSubscriptions.ts");
      return createPageSubscriptions(await hub.load(), () => host.mainWindow?.page);
    });
    // First, so that no other follower's failure leaves the previous account's connection open.
    host.identityFollowers.unshift({
      failureCode: "DESKTOP_REALTIME_CLOSE_FAILED",
      reconcile: (state) => hub.current?.reconcile(state),
    });
    host.quit.cleanup.push(onSlept(() => hub.current?.reconnect()));
    host.quit.realtime.push(() => hub.ifLoaded((service) => service.close()));
  },
};
