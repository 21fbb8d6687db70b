/*
 * Passes subscribe and unsubscribe on to a hub and keeps the ids in between, so that all can be
 * dropped together once the main page navigates, loses its process or is destroyed. Each subscribe
 * looks up the current page and hooks those events only if it differs from the last one seen.
 */
import type { ShellWebPage } from "../../../platform/desktop-shell/index.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import type { realtimeRequests } from "../../shared/realtime/requests.ts";

type Subscriptions = GroupService<typeof realtimeRequests>;

/** A page that reloads, crashes or closes can't unsubscribe, and its subscriptions would pile up. */
export function createPageSubscriptions(
  hub: Subscriptions,
  mainPage: () => ShellWebPage | undefined,
): Subscriptions {
  const ids = new Set<string>();
  let watched: ShellWebPage | undefined;

  async function unsubscribe(subscriptionId: string): Promise<void> {
    ids.delete(subscriptionId);
    await hub.unsubscribe(subscriptionId);
  }

  function release(): void {
    // Each call removes its id before it first awaits, which a Set permits during iteration. A
    // failed unsubscribe is swallowed and doesn't stop the rest.
    for (const id of ids) unsubscribe(id).catch(() => undefined);
  }

  return {
    unsubscribe,
    subscribe(request) {
      const page = mainPage();
      if (page && page !== watched) {
        watched = page;
        for (const event of ["navigated", "process-gone", "destroyed"] as const) page.on(event, release);
      }
      // Added before the hub answers, so a page lost in the meantime still releases it.
      ids.add(request.subscriptionId);
      return hub.subscribe(request);
    },
  };
}
