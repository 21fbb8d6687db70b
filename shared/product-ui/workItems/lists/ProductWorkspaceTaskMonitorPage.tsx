/*
 * Sets up `WorkBrowser` as the workspace task monitor: the ports go through unchanged, and the
 * header gets the number of matches and a button for a new task.
 */
import { PageHeader } from "../../components/layout/Page.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { NewTaskButton, WorkBrowser, type WorkBrowserPorts } from "./WorkBrowser.tsx";

export function ProductWorkspaceTaskMonitorPage(ports: WorkBrowserPorts) {
  const t = useTranslate();
  return (
    <WorkBrowser
      {...ports}
      emptyTitle={t("workItems.list.empty")}
      header={(total) => (
        <PageHeader
          title={t("nav.workspaceTaskMonitor")}
          count={total}
          actions={<NewTaskButton onCreate={ports.onCreate} />}
        />
      )}
    />
  );
}
