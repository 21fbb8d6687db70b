/*
 * Joins the companion's conversation to the shared workbench screen: hooks gather the session,
 * directory, models, mentions and outcomes, which become the actions and props of
 * ProductLocalWorkbenchPage. The screen waits until both the companion's directory and the
 * conversation's page are there, and an error takes its place only when there is no earlier data
 * to show. What the actions read again through readPage goes into the query cache under the key
 * that useHomeConversation reads, so the page and the screen share one result.
 */
import { productRouteLabelKey } from "@corvane/client-sdk/navigation/routeLabels.ts";
import { ErrorState, LoadingState } from "@corvane/product-ui/components/feedback/AsyncView.tsx";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useCacheWrite } from "@corvane/product-ui/data/useQuery.ts";
import { externalTodoPath } from "@corvane/product-ui/externalTodos/paths.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import type { PreviewTarget } from "@corvane/product-ui/preview/types.ts";
import { HomeOutcomes } from "@corvane/product-ui/todayHome/companion/HomeOutcomes.tsx";
import { MessageSubjects } from "@corvane/product-ui/todayHome/companion/MessageSubjects.tsx";
import type { HomeConversationProps } from "@corvane/product-ui/todayHome/types.ts";
import { ProductLocalWorkbenchPage } from "@corvane/product-ui/workbench/ProductLocalWorkbenchPage.tsx";
import { useCallback, useMemo, useState } from "react";
import { useAccount, useBridge, useWorkspace } from "../../data/pageContext.ts";
import { companionDirectory, companionPreview } from "../../digitalCompanion/chat/actions.ts";
import { useCompanion } from "../../digitalCompanion/useCompanion.ts";
import { useCompanionWorkbench } from "../../digitalCompanion/useCompanionWorkbench.ts";
import { useConfigureModels } from "../../modelProviders/useConfigureModels.ts";
import { useDesktopSendBehavior } from "../../productSettings/sendBehavior.ts";
import { useNavigation, useShell } from "../../shell/context.ts";
import { workbenchError } from "../../workbench/errors.ts";
import { createDesktopWorkbenchDictationController } from "../../workbench/models.ts";
import { useModelKnowledge, useModelOptions } from "../../workbench/useModelOptions.ts";
import { useHomeOutcomes } from "../useHomeOutcomes.ts";
import { createHomeConversationActions } from "./actions.ts";
import { useHomeMentions } from "./useHomeMentions.ts";
import { homeConversationKey, useHomeConversation, useReadConversation } from "./useHomeConversation.ts";

/** A link such as "/issues/ID" reads like the path of a file. */
const isPage = (target: PreviewTarget): target is { readonly path: string } =>
  "path" in target &&
  /^\/[a-z-]+(?:\/[\da-f-]{36})?$/.test(target.path) &&
  productRouteLabelKey(target.path) !== undefined;

/** The companion's conversation beside the page, or that about one to-do. Key it by its subject. */
export function HomeConversation({ subject, readContext, ...screen }: HomeConversationProps) {
  const t = useTranslate();
  const bridge = useBridge();
  const { actorId } = useAccount();
  const { id: workspaceId, tenantId, slug } = useWorkspace();
  const { digitalCompanion, modelProviders, productSettings } = bridge;
  const { navigate, openNewTab } = useNavigation();
  const context = useCompanionWorkbench(useShell().applicationInfo?.os, navigate);
  const onConfigureModels = useConfigureModels();
  const onConfigureSpeech = useConfigureModels("SPEECH");
  const companion = useCompanion();
  const outcomes = useHomeOutcomes();
  const page = useHomeConversation(subject?.id);
  // One set for the life of the component. The actions add the id of each session they build, and
  // the ids must outlast the actions, which are made anew when their dependencies change. Another
  // subject gets a fresh set only through another key.
  const [known] = useState(() => new Set<string>());

  const subjectId = subject?.id;
  const writeCache = useCacheWrite();
  const readConversation = useReadConversation(subjectId);
  // Passes no session id, just as useHomeConversation does, so the result fits the same cache key.
  // The actions call it to list the session and after a message was sent; without the write,
  // page.data and the session id taken from it would stay old until the query loads again. A
  // failed read writes nothing.
  const readPage = useCallback(async () => {
    const latest = await readConversation();
    writeCache(homeConversationKey(subjectId), latest);
    return latest;
  }, [readConversation, subjectId, writeCache]);

  // Taken out of the data one by one, so that the memo below depends on these two values and not
  // on the object around them. A reload that brings the same values then keeps the directory, and
  // with it the actions.
  const { runtimeDirectory, runtimeDirectoryBookmark } = companion.data ?? {};
  const directory = useMemo(
    () =>
      runtimeDirectory !== undefined && runtimeDirectoryBookmark !== undefined
        ? companionDirectory({ runtimeDirectory, runtimeDirectoryBookmark })
        : undefined,
    [runtimeDirectory, runtimeDirectoryBookmark],
  );
  // Undefined as long as there is no directory, which keeps the loading state on screen. The
  // actions hold their own listeners and retry timer, so a changed dependency starts those afresh;
  // a readContext that is new in each render would do so each time.
  const actions = useMemo(
    () =>
      directory &&
      createHomeConversationActions({
        ...context,
        known,
        directory,
        subject,
        readConversation,
        readPage,
        homeContext: readContext,
      }),
    [context, known, directory, subject, readConversation, readPage, readContext],
  );
  const dictation = useMemo(
    () => createDesktopWorkbenchDictationController(modelProviders, workspaceId, slug),
    [modelProviders, workspaceId, slug],
  );
  const models = useModelOptions(true);
  const knowledge = useModelKnowledge(models);
  // The id is also undefined while the page loads, so orchestrations are held back until a session
  // is known.
  const roster = useHomeMentions(page.data?.sessionId);
  const sendBehavior = useDesktopSendBehavior(productSettings, workspaceId);

  // A path goes to the app's own navigation only if isPage accepts it. "/src/main.ts" fails, since
  // its second part is no id of 36 characters, and is handed to the host's preview. openPreview
  // may be declared below because preview runs only after the render.
  const preview = (target: PreviewTarget) =>
    void (isPage(target) ? navigate(target.path) : openPreview(target));
  // The caller discards this promise, so a failure has to be caught here to reach the member as a
  // message.
  const openPreview = (target: PreviewTarget) =>
    digitalCompanion
      .openPreview(workspaceId, companionPreview(target))
      .catch((error: unknown) => productToast.error(workbenchError(error, t)));

  // Returns begin only here because React needs the same hooks to run in each render. An error
  // beside existing data, as after a failed reload, leaves the conversation on screen.
  if ((page.error !== undefined && !page.data) || (companion.error !== undefined && !companion.data))
    return (
      <ErrorState
        message={t("todayHome.loadFailed")}
        onRetry={() => {
          // Both are read again, whichever of them failed.
          companion.refetch();
          page.refetch();
        }}
      />
    );
  // Actions imply a directory, but testing it too narrows its type for the props below. A
  // companion that loaded without a runtime directory stays in this state as well.
  if (!actions || !directory || !page.data)
    return (
      <div className="p-4">
        <LoadingState />
      </div>
    );
  // The props after the spread of screen win over its own of the same name. The memory scope ends
  // in the subject's id, or in nothing for the page's own conversation, which keeps the two apart.
  return (
    <MessageSubjects>
      <HomeOutcomes source={outcomes}>
        <ProductLocalWorkbenchPage
          {...screen}
          compact
          actions={actions}
          layout="conversation"
          projectMemoryScope={["today-home", tenantId, workspaceId, actorId, subject?.id ?? ""].join(":")}
          initialDirectory={directory}
          initialSessionId={page.data.sessionId ?? null}
          modelOptions={models}
          {...knowledge}
          sendBehavior={sendBehavior}
          roster={roster}
          dictation={dictation}
          onConfigureModels={onConfigureModels}
          onConfigureSpeech={onConfigureSpeech}
          onOpenTodo={(id) => void openNewTab(externalTodoPath(id))}
          onPreviewRequest={preview}
        />
      </HomeOutcomes>
    </MessageSubjects>
  );
}
