import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import { withRouteParameters } from "@corvane/client-sdk/navigation/routes.ts";
import ArchiveRestore from "lucide-react/icons/archive-restore";
import Play from "lucide-react/icons/play";
import SquarePen from "lucide-react/icons/square-pen";
import Undo2 from "lucide-react/icons/undo-2";
import { useState, type ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { LoadingState } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Page, PageBody, PageHeader } from "../../components/layout/Page.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { UnsentTexts } from "../../components/text/UnsentTexts.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { PermissionsSection } from "../../permissions/PermissionsSection.tsx";
import { requestProductQuickCreate } from "../../quickActions/quickCreateRequests.ts";
import { useLeaveGuard } from "../../shell/tabs/useLeaveGuard.ts";
import { lazyScreen } from "../../start/lazyScreen.tsx";
import { AgentAvatar } from "../AgentAvatar.tsx";
import { AGENTS, directoryRoute, may, useAgentsScreen, type WorkerData } from "../context.ts";
import { useLifecycle } from "../lifecycle/useLifecycle.tsx";
import { MemoryTab } from "../memory/MemoryTab.tsx";
import type { WorkerTest } from "../runs/TestSheet.tsx";
import { SkillsTab } from "../skills/SkillsTab.tsx";
import { WorkerStatus } from "../status.tsx";
import { TeamTab } from "../team/TeamTab.tsx";
import { McpTab } from "./McpTab.tsx";
import { ReleasesTab } from "./ReleasesTab.tsx";
import { SettingsTab, useSettingsDraft } from "./SettingsTab.tsx";

const loading = (
  <PageBody>
    <LoadingState />
  </PageBody>
);
const OverviewTab = lazyScreen(async () => (await import("./OverviewTab.tsx")).OverviewTab, loading);
const KnowledgeTab = lazyScreen(
  async () => (await import("../knowledge/KnowledgeTab.tsx")).KnowledgeTab,
  loading,
);
const ActivityTab = lazyScreen(async () => (await import("../runs/ActivityTab.tsx")).ActivityTab, loading);
const TestSheet = lazyScreen(async () => (await import("../runs/TestSheet.tsx")).TestSheet, null);

function tabsOf(worker: Agent) {
  const isEmployee = worker.workerKind === "DIGITAL_EMPLOYEE";
  // Unlike "UPDATE", this right outlasts archiving.
  const manages = may(worker, "MANAGE_PERMISSIONS");
  const tabs = [
    ["overview", true],
    ["settings", may(worker, "UPDATE")],
    ["skills", true],
    ["mcp", manages || (isEmployee && may(worker, "USE"))],
    ["knowledge", isEmployee],
    ["memory", isEmployee && manages],
    ["team", isEmployee],
    ["runs", true],
    ["releases", manages],
    ["permissions", true],
  ] as const;
  return tabs.filter(([, isShown]) => isShown).map(([tab]) => tab);
}

interface ProductWorkerDetailPageProps {
  readonly data: WorkerData;
  /** Given while the last reload has failed. */
  readonly onRetry: (() => void) | undefined;
  /** Given when the model settings led here. */
  readonly onReturnToModels: (() => void) | undefined;
  readonly tab: string;
  readonly onTabChange: (tab: string) => void;
}

export function ProductWorkerDetailPage({
  data,
  onRetry,
  onReturnToModels,
  tab: requestedTab,
  onTabChange,
}: ProductWorkerDetailPageProps) {
  const t = useTranslate();
  const { api, kind, role, navigate, onChanges } = useAgentsScreen();
  const worker = data.selectedAgent;
  const lifecycle = useLifecycle(() => navigate(directoryRoute(kind)));
  const toDirectory = () =>
    navigate(
      withRouteParameters(directoryRoute(kind), kind === "AGENT" ? {} : { directoryReturn: worker.id }),
    );
  const settings = useSettingsDraft(worker, data);
  const confirmLeave = useLeaveGuard(settings.isDirty, settings.isSaving);
  const [isTesting, setTesting] = useState(false);
  const [test, setTest] = useState<WorkerTest>();
  const tabs = tabsOf(worker);
  const tab = tabs.find((each) => each === requestedTab) ?? "overview";
  const counts: Partial<Record<typeof tab, number>> = {
    skills: data.skills.length,
    memory: data.selectedMemory?.candidates.length,
  };
  const props = { worker, data };

  const panels: Record<typeof tab, () => ReactNode> = {
    overview: () => <OverviewTab {...props} />,
    settings: () => <SettingsTab {...props} settings={settings} />,
    skills: () => <SkillsTab {...props} />,
    mcp: () => <McpTab {...props} />,
    knowledge: () => <KnowledgeTab {...props} />,
    memory: () => data.selectedMemory && <MemoryTab worker={worker} memory={data.selectedMemory} />,
    team: () => <TeamTab {...props} />,
    runs: () => <ActivityTab {...props} />,
    releases: () => <ReleasesTab {...props} />,
    permissions: () => (
      <PageBody narrow>
        <PermissionsSection
          queryKey={[AGENTS, "worker", worker.id, "permissions"]}
          invalidateOn={[onChanges(["agent"], worker.id)]}
          organizations={data.organizations}
          load={() => api.loadPermissions(kind, worker.id)}
          save={(version, grants) => api.savePermissions(kind, worker.id, version, grants)}
        />
      </PageBody>
    ),
  };

  return (
    <Page>
      <PageHeader
        onBack={() => void confirmLeave(toDirectory)}
        leading={<AgentAvatar agent={worker} className="size-10" />}
        title={worker.name}
        description={worker.roleTitle || worker.description}
        meta={
          <>
            {worker.releaseNumber > 0 && (
              <Badge>{t("agents.asset.release", { number: worker.releaseNumber })}</Badge>
            )}
            <WorkerStatus worker={worker} />
          </>
        }
        actions={
          <>
            {may(worker, "MANAGE_PERMISSIONS") && (
              <ActionMenu size="default" busy={lifecycle.isPending}>
                {lifecycle.menuItems(worker)}
              </ActionMenu>
            )}
            {may(worker, "RESTORE") && (
              <Button
                data-slot="digital-employee-restore-action"
                icon={ArchiveRestore}
                busy={lifecycle.isPending}
                onClick={() => lifecycle.restore([worker])}
              >
                {t("agents.controls.restore")}
              </Button>
            )}
            {may(worker, "USE") && role !== "VIEWER" && (
              <>
                <Button
                  icon={SquarePen}
                  onClick={() =>
                    requestProductQuickCreate({
                      mode: "agent",
                      worker: { id: worker.id, type: kind, name: worker.name },
                    })
                  }
                >
                  {t("agents.controls.assign")}
                </Button>
                <Button
                  tone={onReturnToModels ? "secondary" : "primary"}
                  icon={Play}
                  onClick={() => setTesting(true)}
                >
                  {t("agents.test.action")}
                </Button>
              </>
            )}
            {onReturnToModels && (
              <Button
                tone="primary"
                icon={Undo2}
                data-reference-return-action="primary"
                onClick={() => void confirmLeave(onReturnToModels)}
              >
                {t("models.references.return")}
              </Button>
            )}
          </>
        }
      />
      {onRetry && (
        <Alert
          tone="warning"
          className="mx-6 mb-2"
          action={
            <Button size="compact" onClick={onRetry}>
              {t("common.retry")}
            </Button>
          }
        >
          {t("agents.notice.serviceUnavailable")}
        </Alert>
      )}
      {!tabs.includes("settings") && settings.editedTexts.length > 0 && (
        <div className="px-6 pb-2">
          <UnsentTexts title={t("agents.form.unsaved")} texts={settings.editedTexts} />
        </div>
      )}
      <Tabs
        aria-label={worker.name}
        value={tab}
        onValueChange={onTabChange}
        tabs={tabs.map((value) => ({
          value,
          label: t(`agents.tab.${value}`),
          count: counts[value] || undefined,
        }))}
      >
        <div
          id={`agent-section-${tab}`}
          data-agent-section={tab}
          className="flex min-h-0 grow scroll-mt-16 flex-col"
        >
          {panels[tab]()}
        </div>
      </Tabs>
      {lifecycle.dialog}
      {isTesting && (
        <TestSheet
          worker={worker}
          hasUnsavedChanges={settings.isDirty}
          run={test}
          onRun={setTest}
          onClose={() => setTesting(false)}
        />
      )}
    </Page>
  );
}
