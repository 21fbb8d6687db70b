/*
 * Gives the pin buttons and the pin list beneath it one set of actions, bound to the current
 * workspace. It holds no pins itself: each action goes straight to the bridge.
 */
import {
  ResourcePinActionsContext,
  type ResourcePinActions,
} from "@corvane/product-ui/navigation/pinActions.ts";
import { useMemo, type ReactNode } from "react";
import { useBridge, useWorkspace } from "../data/pageContext.ts";

export function ResourcePinsProvider({ children }: { readonly children: ReactNode }) {
  const bridge = useBridge();
  const { id: workspaceId } = useWorkspace();
  // Keeps the same object until the bridge or the workspace changes; a new one on each render
  // would render every consumer of the context again.
  const actions = useMemo(
    (): ResourcePinActions => ({
      load: () => bridge.navigation.listPins(workspaceId),
      pin: (type, id) => bridge.navigation.pin(workspaceId, type, id),
      unpin: (type, id) => bridge.navigation.unpin(workspaceId, type, id),
      reorder: (positions) => bridge.navigation.reorderPins(workspaceId, positions),
    }),
    [bridge, workspaceId],
  );
  return <ResourcePinActionsContext value={actions}>{children}</ResourcePinActionsContext>;
}
