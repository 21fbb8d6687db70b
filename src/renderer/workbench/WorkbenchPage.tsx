/*
 * Assembles the desktop workbench page: hooks supply data, actions and settings, and the product
 * UI's page receives them as props. The assistant's conversations are resolved early, since their
 * session ids feed the navigation, the regular actions and the check on search results. One shared
 * bundle of model options, send behavior and browser renderer goes both to the page and to the
 * assistant section. The route and query parameters choose what the page opens with.
 */
import { isCliMcpProvider } from "@corvane/client-sdk/connectors/managed.ts";
import { WORKBENCH_ROUTE, workbenchSessionIdFromRoute } from "@corvane/client-sdk/navigation/routes.ts";
import { WORKBENCH_SEARCH_QUERY_MAX_LENGTH } from "@corvane/client-sdk/workbench/search.ts";
import { workbenchExecutionLocations } from "@corvane/client-sdk/workbench/sessions.ts";
import { DesktopCompleteBrandMark } from "@corvane/product-ui/brand/DesktopCompleteBrandMark.tsx";
import { externalTodoPath } from "@corvane/product-ui/externalTodos/paths.ts";
import { notificationTargetChanged } from "@corvane/product-ui/inbox/attention.ts";
import { useDocumentTabVisible } from "@corvane/product-ui/shell/tabs/documentTab.ts";
import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";
import { HomeOutcomes } from "@corvane/product-ui/todayHome/companion/HomeOutcomes.tsx";
import { ProductLocalWorkbenchPage } from "@corvane/product-ui/workbench/ProductLocalWorkbenchPage.tsx";
import type { SearchResult } from "@corvane/product-ui/workbench/types.ts";
import { useCallback, useMemo, useState } from "react";
import type { AssistantSearchRequest } from "../assistantChannels/AssistantSection.tsx";
import {
  useAssistantConversations,
  useRegularActions,
} from "../assistantChannels/useAssistantConversations.ts";
import { useAssistantNavigation } from "../assistantChannels/useAssistantNavigation.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { useConfigureModels } from "../modelProviders/useConfigureModels.ts";
import { useDesktopSendBehavior } from "../productSettings/sendBehavior.ts";
import { useGivenSearch } from "../routes/useGivenSearch.ts";
import { useNavigation, useRoute } from "../shell/context.ts";
import { useHomeOutcomes } from "../todayHome/useHomeOutcomes.ts";
import { useWorkbenchActions } from "./actions/workbenchActions.ts";
import { renderDesktopBrowserPage } from "./DesktopBrowserWebview.tsx";
import { useMemoryConsolidationNotices } from "./memoryNotices.ts";
import { useDesktopWorkbenchMentions } from "./mentions.ts";
import { createDesktopWorkbenchDictationController } from "./models.ts";
import { useWorkbenchSections } from "./sections.tsx";
import { useCloudSandbox } from "./useCloudSandbox.ts";
import { useModelKnowledge, useModelOptions } from "./useModelOptions.ts";

/**
 * Created once for the module, so each render passes on the same element.
 */
const completeBrandMark = <DesktopCompleteBrandMark />;
const AssistantSection = lazyScreen(
  async () => (await import("../assistantChannels/AssistantSection.tsx")).AssistantSection,
);

export function WorkbenchPage() {
  const { modelProviders, productSettings } = useBridge();
  const { id: workspaceId, slug } = useWorkspace();
  const { route, query } = useRoute();
  const { navigate, openNewTab, exitInfiniteMode } = useNavigation();
  const visible = useDocumentTabVisible();
  const { actions, projectMemoryScope } = useWorkbenchActions();
  // Execution locations are offered when the cloud is available and also when it is refused; in
  // other cases the prop is undefined. The refusal travels as a prop of its own, so the page can
  // tell the two apart.
  const cloud = useCloudSandbox();
  // Other renders reuse the controller; a change of workspace or of the bridge's model providers
  // makes a new one, because it is bound to both.
  const dictation = useMemo(
    () => createDesktopWorkbenchDictationController(modelProviders, workspaceId, slug),
    [modelProviders, workspaceId, slug],
  );
  const onConfigureModels = useConfigureModels();
  const onConfigureSpeech = useConfigureModels("SPEECH");
  useMemoryConsolidationNotices();

  const conversations = useAssistantConversations();
  const localId = conversations.local?.sessionId;
  const cloudId = conversations.cloud?.sessionId;
  const navigation = useAssistantNavigation(localId, cloudId, actions.permissions);
  const regularActions = useRegularActions(actions, localId, cloudId, navigation.onSessions);
  const [searchRequest, setSearchRequest] = useState<AssistantSearchRequest>();
  const onActivateAssistantSearchResult = useCallback(
    (result: SearchResult) => {
      const current = result.assistantHost === "LOCAL" ? localId : cloudId;
      // A result counts only if it belongs to the current conversation of its own host; any other
      // is ignored. The counter turns a second click on the same result into a new request: the
      // first click gives 1, the next 2.
      if (result.sessionId === current)
        setSearchRequest((last) => ({ request: (last?.request ?? 0) + 1, result }));
    },
    [localId, cloudId],
  );
  const modelOptions = useModelOptions(visible);
  const knowledge = useModelKnowledge(modelOptions);
  const sendBehavior = useDesktopSendBehavior(productSettings, workspaceId);
  const shared = {
    modelOptions,
    ...knowledge,
    sendBehavior,
    renderBrowserPage: renderDesktopBrowserPage,
    newTaskBrandMark: completeBrandMark,
    onConfigureModels,
    onConfigureSpeech,
  };
  // Spread after the assistant entry below, so an entry of that name in here would replace it.
  const sections = useWorkbenchSections();
  const outcomes = useHomeOutcomes();

  const connector = query.get("connector");
  const cliConnectorId = isCliMcpProvider(connector) ? connector : undefined;
  // The connector wins: with both parameters set and a connector that is a CLI provider, this
  // stays undefined. If the connector is not such a provider it is dropped, and mcp counts again.
  // The || also turns a missing or empty mcp into undefined.
  const mcpServerId = (!cliConnectorId && query.get("mcp")) || undefined;
  const routedId = workbenchSessionIdFromRoute(route);
  // The page's key holds the memory scope, the tool targets and the try parameter, so a change in
  // one of them mounts the page anew and its initial props are read again. The routed task is not
  // part of the key, so a route to another task keeps the mounted page. With a tool target the
  // initial session is null, even if the route names a task.
  return (
    <HomeOutcomes source={outcomes}>
      <ProductLocalWorkbenchPage
        key={JSON.stringify([projectMemoryScope, mcpServerId, cliConnectorId, query.get("try")])}
        {...shared}
        actions={regularActions}
        projectMemoryScope={projectMemoryScope}
        initialSessionId={mcpServerId || cliConnectorId ? null : routedId}
        initialMcpServerId={mcpServerId}
        initialCliConnectorId={cliConnectorId}
        givenSearch={useGivenSearch(WORKBENCH_SEARCH_QUERY_MAX_LENGTH)}
        onSessionChange={(id) => {
          // Emitted on each session change, even in a hidden tab or when the route stays as it is.
          // The route is reset only from a visible tab: if it names s1 and the page moves to s2,
          // it goes back to the plain workbench route, while a change to s1 itself leaves it
          // alone.
          notificationTargetChanged.emit();
          // While the route names a task that the user has left, a second link to it would change nothing.
          if (routedId && id !== routedId && visible) void navigate(WORKBENCH_ROUTE);
        }}
        executionLocations={cloud.isAvailable || cloud.isRefused ? workbenchExecutionLocations : undefined}
        isCloudRefused={cloud.isRefused}
        roster={useDesktopWorkbenchMentions()}
        dictation={dictation}
        sections={{
          assistant: (
            <AssistantSection
              conversations={conversations}
              actions={actions}
              searchRequest={searchRequest}
              shared={shared}
              initialHost={navigation.initialHost}
              onVisibleHostChange={navigation.onVisibleHostChange}
            />
          ),
          ...sections,
        }}
        assistantNavigationState={navigation.state}
        onActivateAssistantSearchResult={onActivateAssistantSearchResult}
        onConfigureTool={(connection, tool) =>
          void navigate(`/mcp-hub?${new URLSearchParams({ connection, tool })}`)
        }
        onOpenTodo={(id) => void openNewTab(externalTodoPath(id))}
        onExit={() => void exitInfiniteMode()}
      />
    </HomeOutcomes>
  );
}
