/*
 * Shows the workspace task monitor to roles that may view it and renders nothing for others.
 * Searches are bound to the current workspace, and useWorkBrowser turns them into the props of the
 * page.
 */
import { ProductWorkspaceTaskMonitorPage } from "@corvane/product-ui/workItems/lists/ProductWorkspaceTaskMonitorPage.tsx";
import { canViewWorkspaceTaskMonitor } from "@corvane/client-sdk/navigation/routes.ts";
import { useBridge, useWorkspace } from "../../data/pageContext.ts";
import { useWorkChanges } from "../useWorkChanges.ts";
import { useWorkBrowser } from "./useWorkBrowser.tsx";

function TaskMonitor() {
  const { workItems } = useBridge();
  const { id } = useWorkspace();
  const onChanged = useWorkChanges();
  const ports = useWorkBrowser({
    key: "workspace",
    loadPage: (query) => workItems.search(id, query),
    onChanged,
  });
  return <ProductWorkspaceTaskMonitorPage {...ports} />;
}

/**
 * The role is checked outside TaskMonitor, so its hooks don't run for a role that may not view it.
 */
export const DesktopWorkspaceTaskMonitorPage = () =>
  canViewWorkspaceTaskMonitor(useWorkspace().role) && <TaskMonitor />;
