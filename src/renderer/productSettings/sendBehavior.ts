import { useReadOnReconnection } from "@corvane/product-ui/data/reconnection.ts";
import { createSignal } from "@corvane/product-ui/data/signal.ts";
import { useEffect, useState } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { SendBehavior } from "../../shared/productSettings/personalPreferences.ts";

const changes = createSignal<{ readonly workspaceId: string; readonly behavior: SendBehavior }>();

/** Notifies every composer in this window of a saved send key. */
export const publishDesktopSendBehavior = (workspaceId: string, behavior: SendBehavior): void =>
  changes.emit({ workspaceId, behavior });

/** The member's send key: Enter until something else is known, and also when it cannot be read. */
export function useDesktopSendBehavior(
  controller: Pick<DesktopBridgeApi["productSettings"], "getPersonalPreferences">,
  workspaceId: string,
): SendBehavior {
  const [behavior, setBehavior] = useState<SendBehavior>("ENTER");
  const [hasFailed, setFailed] = useState(false);
  useReadOnReconnection(hasFailed, () => setFailed(false));
  useEffect(() => {
    let awaitingRead = true;
    const unsubscribe = changes.subscribe((change) => {
      if (change.workspaceId !== workspaceId) return;
      // A read that is still in flight may predate this save.
      awaitingRead = false;
      setBehavior(change.behavior);
    });
    if (!hasFailed)
      controller.getPersonalPreferences(workspaceId).then(
        ({ sendBehavior }) => awaitingRead && setBehavior(sendBehavior),
        () => awaitingRead && setFailed(true),
      );
    return () => {
      awaitingRead = false;
      unsubscribe();
    };
  }, [controller, workspaceId, hasFailed]);
  return behavior;
}
