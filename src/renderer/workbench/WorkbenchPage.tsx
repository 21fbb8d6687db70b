import { isCliMcpProvider } from "@corvane/client-sdk/connectors/managed.ts";
import { WORKBENCH_ROUTE, workbenchSessionIdFromRoute } from "@corvane/client-sdk/navigation/routes.ts";
import { workbenchExecutionLocations } from "@corvane/client-sdk/workbench/sessions.ts";
import { DesktopCompleteBrandMark } from "@corvane/product-ui/brand/DesktopCompleteBrandMark.tsx";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { notificationTargetChanged } from "@corvane/product-ui/inbox/attention.ts";
import { useDocumentTabVisible } from "@corvane/product-ui/shell/tabs/documentTab.ts";
import { ProductLocalWorkbenchPage } from "@corvane/product-ui/workbench/ProductLocalWorkbenchPage.tsx";
import { useCallback, useMemo } from "react";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { useDesktopSendBehavior } from "../productSettings/sendBehavior.ts";
import { useNavigation, useRoute } from "../shell/context.ts";
import { useWorkbenchActions } from "./actions/workbenchActions.ts";
import { renderDesktopBrowserPage } from "./DesktopBrowserWebview.tsx";
import { useMemoryConsolidationNotices } from "./memoryNotices.ts";
import { useDesktopWorkbenchMentions } from "./mentions.ts";
import { createDesktopWorkbenchDictationController } from "./models.ts";
import { useWorkbenchSections } from "./sections.tsx";
import { useModelOptions } from "./useModelOptions.ts";

const completeBrandMark = <DesktopCompleteBrandMark />;

export function WorkbenchPage() {
  const { workbench, modelProviders, productSettings } = useBridge();
  const { id: workspaceId, slug } = useWorkspace();
  const { route, query } = useRoute();
  const { navigate, exitInfiniteMode } = useNavigation();
  const visible = useDocumentTabVisible();
  const { actions, projectMemoryScope } = useWorkbenchActions();
  const cloud = useQuery({
    key: ["workbench", "cloudSandboxAvailable"],
    load: () => workbench.cloudSandboxAvailable(workspaceId),
  });
  const dictation = useMemo(
    () => createDesktopWorkbenchDictationController(modelProviders, workspaceId, slug),
    [modelProviders, workspaceId, slug],
  );
  const onConfigureModels = useCallback(() => void navigate("/models"), [navigate]);
  useMemoryConsolidationNotices();

  const connector = query.get("connector");
  const cliConnectorId = isCliMcpProvider(connector) ? connector : undefined;
  const mcpServerId = (!cliConnectorId && query.get("mcp")) || undefined;
  const routedId = workbenchSessionIdFromRoute(route);
  return (
    <ProductLocalWorkbenchPage
      key={JSON.stringify([projectMemoryScope, mcpServerId, cliConnectorId, query.get("try")])}
      actions={actions}
      projectMemoryScope={projectMemoryScope}
      initialSessionId={mcpServerId || cliConnectorId ? null : routedId}
      initialMcpServerId={mcpServerId}
      initialCliConnectorId={cliConnectorId}
      onSessionChange={(id) => {
        notificationTargetChanged.emit();
        // While the route names a task that the user has left, a second link to it would change nothing.
        if (routedId && id !== routedId && visible) void navigate(WORKBENCH_ROUTE);
      }}
      modelOptions={useModelOptions(visible)}
      executionLocations={cloud.data ? workbenchExecutionLocations : undefined}
      sendBehavior={useDesktopSendBehavior(productSettings, workspaceId)}
      roster={useDesktopWorkbenchMentions()}
      dictation={dictation}
      sections={useWorkbenchSections()}
      renderBrowserPage={renderDesktopBrowserPage}
      newTaskBrandMark={completeBrandMark}
      onConfigureModels={onConfigureModels}
      onConfigureTool={(connection, tool) =>
        void navigate(`/mcp-hub?${new URLSearchParams({ connection, tool })}`)
      }
      onExit={() => void exitInfiniteMode()}
    />
  );
}
