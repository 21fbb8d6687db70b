import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { ProductWorkspaceTaskMonitorPage } from "@corvane/product-ui/workItems/lists/ProductWorkspaceTaskMonitorPage.tsx";
import { canViewWorkspaceTaskMonitor } from "@corvane/client-sdk/navigation/routes.ts";
import { useBridge, useWorkspace } from "../../data/pageContext.ts";
import { useWorkChanges } from "../useWorkChanges.ts";
import { useWorkBrowser } from "./useWorkBrowser.tsx";

function TaskMonitor() {
  const { workItems, projects } = useBridge();
  const { id } = useWorkspace();
  const onChanged = useWorkChanges();
  const ports = useWorkBrowser({
    key: "workspace",
    loadPage: (query) => workItems.search(id, query),
    onChanged,
  });
  const { data = [] } = useQuery({ key: ["projects", "choices"], load: () => projects.list(id) });
  return (
    <ProductWorkspaceTaskMonitorPage
      {...ports}
      projects={data.map((project) => ({ value: project.id, label: project.name }))}
    />
  );
}

export const DesktopWorkspaceTaskMonitorPage = () =>
  canViewWorkspaceTaskMonitor(useWorkspace().role) && <TaskMonitor />;
