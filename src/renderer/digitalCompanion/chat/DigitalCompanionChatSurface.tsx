/*
 * Runs the companion's chat window: it loads the starting conversation, the list of conversations
 * and the operating system, then hands them to the workbench. This page owns the selected session
 * and the refreshed list; the workbench changes them through onSelect and refresh. A generation
 * counter serves as the workbench's key and so decides whether a selection keeps the running
 * screen or mounts a new one. Navigation from inside the chat is redirected to the application's
 * main window.
 */
import { desktopWorkspaceRoute, WORKBENCH_ROUTE } from "@corvane/client-sdk/navigation/routes.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import { Button } from "@corvane/product-ui/components/buttons/Button.tsx";
import { LoadingState } from "@corvane/product-ui/components/feedback/AsyncView.tsx";
import { EmptyState } from "@corvane/product-ui/components/feedback/EmptyState.tsx";
import { ProductToaster } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { EntryInputDialog } from "@corvane/product-ui/orchestrations/runs/entry/EntryInputDialog.tsx";
import CircleAlert from "lucide-react/icons/circle-alert";
import { use, useCallback, useEffect, useEffectEvent, useMemo, useState } from "react";
import type { CompanionConversationSummary } from "../../../shared/digitalCompanion/types.ts";
import { currentWorkspace } from "../../../shared/identity/authState.ts";
import { AccountContext, useAccount, useBridge, useWorkspace } from "../../data/pageContext.ts";
import { watchOpenChat } from "../../inbox/notices/companionConversation.ts";
import { OrchestrationsProvider } from "../../orchestrations/OrchestrationsProvider.tsx";
import { SendKeyProvider } from "../../productSettings/SendKeyProvider.tsx";
import { NavigationContext } from "../../shell/context.ts";
import type { TabNavigation } from "../../tabs/navigation.ts";
import { createDesktopWorkbenchInitialization } from "../../workbench/initialization.ts";
import { useKnowledgeOf, useObservedModels } from "../../workbench/useModelOptions.ts";
import { useCompanion } from "../useCompanion.ts";
import { DigitalCompanionWorkbench } from "./DigitalCompanionWorkbench.tsx";

interface Selection {
  /**
   * Undefined stands for a new conversation that has no session yet.
   */
  readonly sessionId: string | undefined;
  /** Rises whenever the conversation's screen starts anew. */
  readonly generation: number;
}

/** Whoever asks something here may turn to another program. */
function useChatNotices(): void {
  const t = useTranslate();
  const locale = useLocale();
  const bridge = useBridge();
  const { actorId } = useAccount();
  const { id: workspaceId, slug: workspaceSlug } = useWorkspace();
  // Read through an effect event, so a changed language or slug takes effect without restarting
  // the watcher and its startedAt. No route is given, as the application's pages are not shown in
  // this window.
  const current = useEffectEvent(() => ({ t, locale, workspaceSlug, activeRoute: undefined }));
  useEffect(() => {
    const controller = new AbortController();
    const { signal } = controller;
    watchOpenChat({
      bridge,
      actorId,
      workspaceId,
      startedAt: Date.now(),
      signal,
      current: () => current(),
    });
    return () => controller.abort();
  }, [bridge, actorId, workspaceId]);
}

function Chat() {
  useChatNotices();
  const t = useTranslate();
  const { app, digitalCompanion } = useBridge();
  const { id } = useWorkspace();
  const companion = useCompanion();
  // The initializer runs once per mount, so the same models object serves all later renders and
  // also the workbench remounts below.
  const [{ models }] = useState(createDesktopWorkbenchInitialization);
  const modelOptions = useObservedModels(models);
  const modelKnowledge = useKnowledgeOf(models, modelOptions);
  const start = useQuery({
    key: ["digitalCompanion", "chat"],
    staleMs: Infinity,
    async load() {
      // All three are needed for the first screen, so one rejection fails the whole query and a
      // retry loads them together again.
      const [conversation, conversations, { os }] = await Promise.all([
        digitalCompanion.conversation(id),
        digitalCompanion.listConversations(id),
        app.info(),
      ]);
      return { sessionId: conversation.sessionId, conversations, os };
    },
  });
  // Undefined until the first refresh; from then on it takes precedence over the list loaded at
  // the start.
  const [conversations, setConversations] = useState<readonly CompanionConversationSummary[]>();
  const [selection, setSelection] = useState<Selection>();
  const onSelect = useCallback((sessionId: string | undefined, fresh: boolean) => {
    // With nothing selected, a fresh choice gives 0 + 1 = 1, and the changed key remounts the
    // workbench. A choice that is not fresh gives 0 + 0 = 0, the same as the default below, so the
    // first sent message can bring its session id without losing the screen.
    setSelection((last) => ({ sessionId, generation: (last?.generation ?? 0) + (fresh ? 1 : 0) }));
  }, []);
  const refresh = useCallback(async () => {
    const listed = await digitalCompanion.listConversations(id);
    setConversations(listed);
    return listed;
  }, [digitalCompanion, id]);

  if (companion.data && start.data) {
    // Until someone selects, the session named by the host at the start applies. The fallback
    // tests the whole selection, so a selected undefined session is not replaced by that one.
    const { sessionId, generation } = selection ?? { sessionId: start.data.sessionId, generation: 0 };
    return (
      <DigitalCompanionWorkbench
        key={generation}
        companion={companion.data}
        os={start.data.os}
        models={{ modelOptions, ...modelKnowledge }}
        conversations={conversations ?? start.data.conversations}
        refresh={refresh}
        sessionId={sessionId}
        onSelect={onSelect}
      />
    );
  }
  if (companion.error === undefined && start.error === undefined)
    return (
      <div className="p-6">
        <LoadingState />
      </div>
    );
  return (
    <EmptyState
      role="alert"
      icon={CircleAlert}
      title={t("desktop.digitalCompanion.chatLoadFailed")}
      action={
        <div className="flex gap-2">
          <Button onClick={() => void digitalCompanion.closeChat()}>{t("common.close")}</Button>
          <Button
            tone="primary"
            busy={companion.isFetching || start.isFetching}
            onClick={() => {
              companion.refetch();
              start.refetch();
            }}
          >
            {t("common.retry")}
          </Button>
        </div>
      }
    />
  );
}

/** The application's pages are in its main window: whatever leads to one opens it there. */
const applicationNavigation = (open: (href?: string) => Promise<unknown>) =>
  new Proxy<object>(
    { navigateWorkbenchSession: (id: string) => open(`${WORKBENCH_ROUTE}/${encodeURIComponent(id)}`) },
    {
      // Members of the target object are found first; any other name yields a function that opens
      // the application. With "/a" as its first argument it opens that path, with an object or "a"
      // it opens the application without a route. A navigation method needs its own entry above
      // when its argument is not a path.
      get: (known, name) =>
        Reflect.get(known, name) ??
        ((target?: unknown) => open(isString(target) && target.startsWith("/") ? target : undefined)),
    },
  ) as TabNavigation;

/** The page of the companion's chat window. */
export function DigitalCompanionChatSurface() {
  const { digitalCompanion } = useBridge();
  const workspace = currentWorkspace(use(AccountContext));
  const slug = workspace?.slug ?? "";
  // Kept stable so that consumers of the context re-render for another bridge or slug, not
  // whenever this page renders.
  const navigation = useMemo(
    () =>
      applicationNavigation((href) =>
        digitalCompanion
          .openApplication(href === undefined ? undefined : desktopWorkspaceRoute(href, slug))
          .catch(() => undefined),
      ),
    [digitalCompanion, slug],
  );
  return (
    <NavigationContext value={navigation}>
      {workspace ? (
        <OrchestrationsProvider>
          <SendKeyProvider>
            <Chat />
          </SendKeyProvider>
          <EntryInputDialog />
        </OrchestrationsProvider>
      ) : (
        <LoadingState />
      )}
      <ProductToaster />
    </NavigationContext>
  );
}
