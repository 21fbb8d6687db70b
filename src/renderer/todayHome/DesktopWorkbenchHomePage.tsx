/*
 * Assembles the "Today" page by gathering account, workspace, companion and conversation data and
 * handing it, with one source per section, to the shared home component. Navigation callbacks turn
 * its events into routes, and actions that the member's role doesn't permit are passed as
 * undefined. The outermost component defers the tab's visibility and supplies it again through
 * context, so the hooks inside follow the deferred value and not the immediate one.
 */
import { OFFLINE_ASSISTANT_MODEL } from "@corvane/client-sdk/modelProviders/options.ts";
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { WORKBENCH_ROUTE } from "@corvane/client-sdk/navigation/routes.ts";
import { settingsTabRoute } from "@corvane/client-sdk/productSettings/tabs.ts";
import { SkeletonRows } from "@corvane/product-ui/components/feedback/Skeleton.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { requestProductQuickCreate } from "@corvane/product-ui/quickActions/quickCreateRequests.ts";
import { requestProductSearch } from "@corvane/product-ui/quickActions/searchRequests.ts";
import {
  DocumentTabVisibleContext,
  useDocumentTabVisible,
} from "@corvane/product-ui/shell/tabs/documentTab.ts";
import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";
import { ProductTodayHome } from "@corvane/product-ui/todayHome/ProductTodayHome.tsx";
import { useDeferredValue, useMemo } from "react";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { useCompanion } from "../digitalCompanion/useCompanion.ts";
import { useCompanionMemorySource } from "../digitalCompanion/useCompanionMemorySource.ts";
import {
  consumeOstrelCliInstallationOrigin,
  useOstrelCliInstallationTasks,
} from "../externalTodos/cliInstallations.ts";
import { useOpenNotification } from "../inbox/openNotification.ts";
import { useConfigureModels } from "../modelProviders/useConfigureModels.ts";
import { useNavigation } from "../shell/context.ts";
import { useModelOptions } from "../workbench/useModelOptions.ts";
import { canWriteWork } from "../workItems/lists/useWorkBrowser.tsx";
import { useHomeConversation } from "./conversation/useHomeConversation.ts";
import { useHomeIdentity } from "./homeIdentity.ts";
import { ObservedBridge } from "./ObservedBridge.tsx";
import { useBriefSlot } from "./sources/useBriefSlot.ts";
import { useCompanionSource } from "./sources/useCompanionSource.ts";
import { useDiarySource } from "./sources/useDiarySource.ts";
import { useInsightSource } from "./sources/useInsightSource.ts";
import { useLocalFolders } from "./sources/useLocalFolders.ts";
import { useMomentsSource } from "./sources/useMomentsSource.ts";
import { useFolderConsentSource, usePreferencesSource } from "./sources/usePreferencesSource.ts";
import { useReminderSource } from "./sources/useReminderSource.ts";
import { useUnifiedTodoSource } from "./sources/useUnifiedTodoSource.ts";
import { useWorkSource } from "./sources/useWorkSource.ts";
import { useHomeSection, useRequestedMoment, useRequestedTodo } from "./useHomeSection.ts";

/**
 * Loaded on first render, with skeleton rows in its place until the module arrives. Defined at
 * module level so that the component keeps its identity; one created during render would remount
 * the conversation each time.
 */
const HomeConversation = lazyScreen(
  async () => (await import("./conversation/HomeConversation.tsx")).HomeConversation,
  <div className="p-4">
    <SkeletonRows count={3} />
  </div>,
);

const CompanionSettings = lazyScreen(
  async () => (await import("../digitalCompanion/CompanionSettingsSection.tsx")).CompanionSettingsSection,
  <SkeletonRows />,
);

/** Undefined until the models are known. */
function useHasModel(): boolean | undefined {
  const options = useModelOptions(useDocumentTabVisible());
  // No options means not known yet, which differs from having no model: an empty list gives
  // undefined, the offline assistant alone gives false, and the offline assistant plus one other
  // model gives true.
  return options.length === 0 ? undefined : options.some(({ model }) => model !== OFFLINE_ASSISTANT_MODEL);
}

/** Once for each installation, from where the member has asked to sign in. */
function useInstallationFlight() {
  const t = useTranslate();
  const { actorId } = useAccount();
  const { id } = useWorkspace();
  // The last task in the list wins; an empty list gives undefined, and then there is no flight.
  const task = useOstrelCliInstallationTasks(actorId, id).at(-1);
  // Memoised so that the home component gets the same object until the task, language, account or
  // workspace changes.
  return useMemo(
    () =>
      task && {
        id: task.progress.id,
        label: t("runtime.kelt.cliInstallTitle"),
        origin: task.origin,
        // Consumes the origin of this very installation, keyed by its progress id, so that showing
        // one flight leaves another installation's origin alone.
        onShown: () => consumeOstrelCliInstallationOrigin(actorId, id, task.progress.id),
      },
    [t, task, actorId, id],
  );
}

/** Each source of the page is a hook in `sources/`. */
function HomePage() {
  useHomeIdentity();
  // The default applies only when the account has no variant set.
  const { displayName, partnerBackgroundVariant = 1 } = useAccount();
  const { role } = useWorkspace();
  const { shell } = useBridge();
  const { navigate } = useNavigation();
  const companion = useCompanion({ followsMemory: true }).data;
  const conversation = useHomeConversation().data;
  const { requestedSection, rememberHomeSection } = useHomeSection();
  const open = (route: string) => void navigate(route);
  // Takes the root first and the id later, so one helper serves tasks and conversations. The id is
  // encoded to stay a single path segment: "a/b" under "/issues" becomes "/issues/a%2Fb".
  const openRecord = (root: string) => (id: string) => open(`${root}/${encodeURIComponent(id)}`);
  // Many props below call hooks in place. They run in the order written, so this return must stay
  // unconditional: an early return above it, or a hook moved into a conditional prop, would break
  // the order React relies on.
  return (
    <ProductTodayHome
      accountDisplayName={displayName}
      partnerAvatar={companion?.avatar ?? "aurora"}
      partnerName={companion?.name}
      partnerBackgroundVariant={partnerBackgroundVariant}
      partnerSettings={useMemo(
        () => (
          <CompanionSettings />
        ),
        [],
      )}
      hasModel={useHasModel()}
      Conversation={HomeConversation}
      conversationState={conversation?.sessionId === undefined ? undefined : conversation.state}
      requestedSection={requestedSection}
      onSectionChange={rememberHomeSection}
      requestedMoment={useRequestedMoment()}
      requestedTodoId={useRequestedTodo()}
      onExpandReport={shell.expandHomeWindow}
      automaticMessageFlight={useInstallationFlight()}
      onSearch={requestProductSearch}
      onCreateTask={canWriteWork(role) ? () => requestProductQuickCreate() : undefined}
      onOpenTask={openRecord("/issues")}
      onShowTasks={() => open("/inbox")}
      onOpenConversation={openRecord(WORKBENCH_ROUTE)}
      onShowConversations={() => open(WORKBENCH_ROUTE)}
      onOpenNotification={useOpenNotification()}
      onShowNotifications={() => open("/notifications")}
      onConfigureModels={useConfigureModels()}
      onConnectTodos={canManageWorkspace(role) ? () => open(settingsTabRoute("unified-todos")) : undefined}
      workSource={useWorkSource()}
      briefSource={useBriefSlot()}
      companionSource={useCompanionSource()}
      reminderSource={useReminderSource()}
      momentsSource={useMomentsSource()}
      memorySource={useCompanionMemorySource(companion?.memories)}
      diarySource={useDiarySource()}
      insightSource={useInsightSource(conversation?.sessionId)}
      localFolders={useLocalFolders()}
      folderConsentSource={useFolderConsentSource()}
      unifiedTodoSource={useUnifiedTodoSource()}
      preferencesSource={usePreferencesSource()}
    />
  );
}

/**
 * One constant element, so a render of the wrapper below doesn't by itself render the whole page
 * again. HomePage renders when its own hooks or the contexts it reads change.
 */
const homePage = <HomePage />;

/** "Today", the first page of the application. */
export function DesktopWorkbenchHomePage() {
  // What was there before shows at once; reading it again is work for later tasks.
  const visible = useDeferredValue(useDocumentTabVisible());
  // When the tab comes into view, the first render still carries the old value, false, and a
  // second one in the background carries true. Hooks that read the visibility must therefore sit
  // inside this provider; one called in this component would see the outer, immediate value.
  return (
    <DocumentTabVisibleContext value={visible}>
      <ObservedBridge>{homePage}</ObservedBridge>
    </DocumentTabVisibleContext>
  );
}
