/*
 * Gathers the context for the workbench's actions from the page's hooks and from stores of its
 * own.
 */
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useMemo, useState } from "react";
import type { DesktopOs } from "../../shared/shell/desktopOs.ts";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { createPageStores, type ActionContext } from "../workbench/actions/context.ts";
import { createDesktopWorkbenchInitialization } from "../workbench/initialization.ts";

/** What the workbench's actions need, in a place that shows nothing else of the workbench. */
export function useCompanionWorkbench(
  os: DesktopOs | undefined,
  navigate?: ActionContext["navigate"],
): ActionContext {
  const t = useTranslate();
  const bridge = useBridge();
  const { actorId } = useAccount();
  const { id: workspaceId } = useWorkspace();
  // Held in state, so the stores last as long as the component. Another workspace gives a new
  // context around the same stores.
  const [stores] = useState(() => ({
    ...createPageStores(),
    initialization: createDesktopWorkbenchInitialization(),
  }));
  // Without a `navigate` of the caller's, routes go to the application through the bridge. A
  // function that is passed in should be stable, or the context is rebuilt at each render.
  return useMemo(
    () => ({
      ...stores,
      bridge,
      workspaceId,
      actorId,
      desktopOs: os,
      navigate: navigate ?? ((route) => bridge.digitalCompanion.openApplication(route)),
      t,
    }),
    [stores, bridge, workspaceId, actorId, os, navigate, t],
  );
}
