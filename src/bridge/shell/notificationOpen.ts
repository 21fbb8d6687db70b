import { DESKTOP_NOTIFICATION_OPEN_CHANNEL } from "../../shared/ipc/channels.ts";
import {
  isDesktopNotificationOpenRequest,
  type DesktopNotificationOpenRequest,
} from "../../shared/notifications/notificationOpen.ts";
import type { Subscribe } from "../pushes.ts";

/** The host keeps the latest of these until a page claims it, so that a click during a reload isn't lost. */
const isClaimed = ({ target }: DesktopNotificationOpenRequest) =>
  target.type === "EXTERNAL_TODO" || target.type === "KNOWLEDGE_DOCUMENT";

export const notificationOpenListener =
  (subscribe: Subscribe, claim: () => Promise<unknown>) =>
  (listener: (request: DesktopNotificationOpenRequest) => void): (() => void) => {
    let active = true;
    let draining = false;
    let requested = false;

    async function drain(): Promise<void> {
      if (!active) return;
      requested = true;
      if (draining) return;
      draining = true;
      try {
        while (active && requested) {
          requested = false;
          const request = await claim();
          if (active && isDesktopNotificationOpenRequest(request) && isClaimed(request)) listener(request);
        }
      } catch {
        // The page is starting or closing: what the host still holds is delivered by a later claim.
      } finally {
        draining = false;
      }
    }

    const unsubscribe = subscribe(DESKTOP_NOTIFICATION_OPEN_CHANNEL, (payload) => {
      if (!isDesktopNotificationOpenRequest(payload)) return;
      if (isClaimed(payload)) void drain();
      else listener(payload);
    });
    // After subscribing, so that no click falls between the two.
    queueMicrotask(() => void drain());
    return () => {
      active = false;
      unsubscribe();
    };
  };
