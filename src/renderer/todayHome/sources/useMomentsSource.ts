/*
 * Connects the moments of the product's UI to this desktop: useMomentsSource builds one object of
 * functions over the workspace's bridge and adds the unread count and the files to it. Most
 * functions pass straight through; the others add the language, limit and cancel the reading of
 * pictures, or choose a model for work. The object is remembered per scope, and a ref holds what
 * those functions must read afresh. Work takes two calls: createWorkAction makes the action, then
 * startWork sends it to the companion under the action's id.
 */
import { userTextOf } from "@corvane/client-sdk/text/namedAddresses.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { literalLine } from "@corvane/client-sdk/text/literalText.ts";
import {
  OFFLINE_ASSISTANT_MODEL,
  type WorkbenchModelOption,
} from "@corvane/client-sdk/modelProviders/options.ts";
import { createTodayMomentNotificationNonce } from "@corvane/client-sdk/todayHome/moments/notifications.ts";
import type { TodayMomentsSource } from "@corvane/client-sdk/todayHome/moments/posts.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useDocumentTabVisible } from "@corvane/product-ui/shell/tabs/documentTab.ts";
import { MOMENTS_KEY } from "@corvane/product-ui/todayHome/keys.ts";
import type { MomentPictureContent, MomentsSource } from "@corvane/product-ui/todayHome/moments/port.ts";
import { useEffect, useMemo, useRef } from "react";
import { createSerialQueue, type SerialQueue } from "../../../shared/async/serialQueue.ts";
import { useWorkAttachmentPort } from "../../attachments/workAttachmentPort.ts";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../../data/pageContext.ts";
import { useNavigation } from "../../shell/context.ts";
import { useModelOptions } from "../../workbench/useModelOptions.ts";
import { onTodayChange } from "../signals.ts";

/** The host reads no more than 4 drawings at once for a page. */
const ARTWORK_READS = 3;

/**
 * NEWS and MEMORY_TOPIC are missing because openMomentSource deals with them before it looks here.
 * A new type needs either an entry or a branch of its own.
 */
const SOURCE_ROUTES = { WORK_ITEM: "/issues", PROJECT: "/projects", TODO: "/external-todos" } as const;

/** News open as links. */
export function openMomentSource(
  { type, sourceId }: TodayMomentsSource,
  workspaceId: string,
  navigate: (route: string) => unknown,
): void {
  if (type === "NEWS") return;
  if (type === "MEMORY_TOPIC") {
    // The id joins two parts: "en-US:t1" gives the locale en-US and the topic t1.
    const [locale, topicId] = sourceId.split(":");
    const detail = { workspaceId, locale, topicId };
    dispatchEvent(new CustomEvent("corvane:open-memory-topic", { detail }));
    return;
  }
  // The id becomes part of a route, so one that isn't a UUID stops here, before any navigation.
  if (!isUuid(sourceId)) throw new Error("TODAY_MOMENTS_SOURCE_INVALID");
  void navigate(`${SOURCE_ROUTES[type]}/${encodeURIComponent(sourceId)}`);
}

/**
 * The cast concerns the type alone, since Blob wants bytes that lie in an ArrayBuffer; nothing is
 * converted.
 */
const toPicture = ({
  bytes,
  mediaType,
}: {
  readonly bytes: Uint8Array;
  readonly mediaType: string;
}): MomentPictureContent => ({
  status: "ready",
  kind: "IMAGE",
  content: new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mediaType }),
});

/**
 * The name AbortError lets callers tell a picture that nobody waits for from one that couldn't be
 * read.
 */
function stopIfAborted(isStale: boolean): void {
  if (isStale) throw new DOMException("TODAY_MOMENTS_PICTURE_ABORTED", "AbortError");
}

/** The offline assistant knows a few sentences and would report work that it didn't do. */
function requireModel(options: readonly WorkbenchModelOption[]): WorkbenchModelOption {
  // The offline assistant is taken out before the default is looked up, so it isn't chosen even
  // when it is the default. If it is, and two other models follow, none of those is marked and the
  // first of them is used.
  const able = options.filter(({ model }) => model !== OFFLINE_ASSISTANT_MODEL);
  const chosen = able.find(({ isDefault }) => isDefault) ?? able[0];
  if (!chosen) throw new Error("TODAY_MOMENTS_MODEL_REQUIRED");
  return chosen;
}

/** Without what changes while the member reads. */
type OwnSource = Omit<MomentsSource, "unreadCount" | "files" | "openFile">;

/** How many moments the member hasn't seen. It shares its load with the newest moment of the front page. */
function useUnreadCount(source: OwnSource): number | undefined {
  return useQuery({
    key: [...MOMENTS_KEY, "newest"],
    enabled: useDocumentTabVisible(),
    invalidateOn: [source.onChanged],
    // Queries with the same key share one result, so a change of this page size has to be made
    // wherever the key is used.
    load: () => source.loadPage({ page: 1, pageSize: 10 }),
  }).data?.unreadCount;
}

export function useMomentsSource(): MomentsSource {
  const locale = useLocale();
  const { actorId } = useAccount();
  const { id: workspaceId, tenantId } = useWorkspace();
  const { closeChat } = useBridge().digitalCompanion;
  const { productSettings, digitalCompanion } = useWorkspaceBridge();
  const { navigate } = useNavigation();
  const files = useWorkAttachmentPort();
  const models = useModelOptions(useDocumentTabVisible());

  // Changes with the tenant, workspace, account or language. Artwork reads begun under an earlier
  // scope count as stale.
  const scope = [tenantId, workspaceId, actorId, locale].join(":");
  // Lets the functions made in useMemo read present values. As models isn't among the
  // dependencies, a new list of models doesn't rebuild the source and its lanes.
  const latest = useRef({ scope, models });
  // It has no dependency list, so it runs after each committed render and the ref doesn't lag
  // behind.
  useEffect(() => {
    latest.current = { scope, models };
  });

  const source = useMemo((): OwnSource => {
    // A queue runs its reads one after another, so three queues mean at most three reads at once
    // for this source, one below the host's limit.
    const lanes: readonly SerialQueue[] = Array.from({ length: ARTWORK_READS }, createSerialQueue);
    let reads = 0;
    // The scope can change without an abort of the signal, so both are looked at.
    const isStale = (signal: AbortSignal) => signal.aborted || latest.current.scope !== scope;

    async function readArtwork(postId: string, mediaId: string, signal: AbortSignal) {
      // The read may have waited in its lane; if it has become stale there, it isn't sent to the
      // host at all.
      stopIfAborted(isStale(signal));
      // The bridge isn't given the signal. This id is what names the read when it has to be
      // cancelled.
      const requestId = createTodayMomentNotificationNonce();
      // A failed cancel is swallowed: nobody waits for its answer, and it would otherwise surface
      // as an unhandled rejection.
      const cancel = () =>
        void productSettings.cancelTodayMomentArtworkRead(requestId).catch(() => undefined);
      signal.addEventListener("abort", cancel, { once: true });
      try {
        const content = await productSettings.readTodayMomentArtworkContent(postId, mediaId, requestId);
        // The cancel may come too late to stop the answer, and a change of scope sends none, so
        // the result is checked again before use.
        stopIfAborted(isStale(signal));
        return toPicture(content);
      } finally {
        // Without this, an abort after the end would still send a cancel for a read that is over.
        signal.removeEventListener("abort", cancel);
      }
    }

    return {
      key: scope,
      onChanged: onTodayChange("moments"),
      loadPage: (query) => productSettings.listTodayMoments({ ...query, locale }),
      loadPost: (postId) => productSettings.getTodayMoment(postId, locale),
      refresh: () => productSettings.refreshTodayMoments(locale),
      markRead: productSettings.markTodayMomentRead,
      updateReaction: productSettings.updateTodayMomentsReaction,
      updatePreferences: productSettings.updateTodayMomentsPreferences,
      loadBodyLanguage: (postId) => productSettings.loadTodayMomentsBodyLanguage(postId, locale),
      requestBodyLanguage: (postId) => productSettings.requestTodayMomentsBodyLanguage(postId, locale),
      openSource: (reference) => openMomentSource(reference, workspaceId, navigate),
      // Unlike artwork, an image has no cancel: a read that has begun runs to its end, and the
      // second check drops its result if the signal was aborted meanwhile.
      async loadMomentImage(postId, fileId, signal) {
        signal.throwIfAborted();
        const content = await productSettings.readTodayMomentImageContent(postId, fileId);
        signal.throwIfAborted();
        return { ...toPicture(content), momentImageEvidenceState: content.evidenceState };
      },
      // Reads take the lanes in turn: the first three go to lanes 0, 1 and 2, and the fourth to
      // lane 0 again, where it waits for the first even if another lane is free.
      loadMomentArtwork: (postId, mediaId, signal) =>
        (lanes[reads++ % ARTWORK_READS] as SerialQueue)(() => readArtwork(postId, mediaId, signal)),

      loadComments: productSettings.listTodayMomentsComments,
      addComment: productSettings.createTodayMomentsComment,
      getEvidence: productSettings.getTodayMomentEvidence,
      loadContinuity: productSettings.listTodayMomentContinuity,
      confirmCorrection: productSettings.confirmTodayMomentCorrection,

      loadPublisherFollow: productSettings.getTodayMomentPublisherFollow,
      updatePublisherFollow: productSettings.updateTodayMomentPublisherFollow,
      loadSourceFollows: productSettings.getTodayMomentSourceFollows,
      updateSourceFollow: productSettings.updateTodayMomentSourceFollow,
      loadFollowingSources: productSettings.listTodayMomentFollowedSources,
      updateFollowingSource: productSettings.updateTodayMomentManagedSourceFollow,
      loadPolicy: productSettings.getTodayMomentsPolicy,
      updatePolicy: productSettings.updateTodayMomentsPolicy,

      async createWorkAction(postId, draft) {
        // Called for its error alone. Without a usable model the work couldn't start, so this
        // comes before the action is created.
        requireModel(latest.current.models);
        return productSettings.createTodayMomentsWorkAction(postId, draft);
      },
      loadWorkActions: productSettings.listTodayMomentsWorkActions,
      async startWork({ id: actionId, postId, prompt, userText }, body) {
        // Looked up again, as the models may have changed since the action was created.
        const { provider, model } = requireModel(latest.current.models);
        // slice counts UTF-16 units, so the cut at 160 can split an emoji; toWellFormed then puts
        // U+FFFD in place of the half that is left.
        const label = literalLine(body).slice(0, 160).toWellFormed();
        // The actionId ties the message to the action that createWorkAction made.
        const selected = { kind: "moment", id: postId, label, intent: "work", actionId };
        await digitalCompanion.send(prompt, { provider, model } as WorkbenchModelSelection, {
          userText: userTextOf({ text: prompt, userText }),
          approvalPolicy: "on-request",
          sensitivePromptConfirmed: true,
          homeContext: { version: 2, section: "moments", locale, cards: [], selected },
        });
      },
      // The order counts: the conversation is chosen first, then an open chat is closed and a new
      // one opened. A refusal because of the scope ends quietly and leaves the chat as it is;
      // other failures reach the caller.
      async openWork(conversationId) {
        try {
          await digitalCompanion.openConversation(conversationId);
        } catch (failure) {
          // That of the home page itself is beside the moment.
          if (failureText(failure).includes("DIGITAL_COMPANION_SESSION_SCOPE_DENIED")) return;
          throw failure;
        }
        // One that is open goes on showing its own conversation.
        await closeChat();
        await digitalCompanion.openChat();
      },

      loadWorkItemActionPreview: productSettings.previewTodayMomentWorkItemAction,
      submitWorkItemAction: productSettings.submitTodayMomentWorkItemAction,
      loadWorkItemChoices: productSettings.listTodayMomentWorkItemChoices,
      loadWorkExecutorChoices: productSettings.listTodayMomentWorkExecutorChoices,
      loadWorkItemAttachmentChoices: productSettings.listTodayMomentWorkItemAttachmentChoices,
      loadWorkItemActionHistory: productSettings.listTodayMomentWorkItemActionHistory,
      loadWorkItemAction: productSettings.getTodayMomentWorkItemAction,
      loadWorkItemExecution: productSettings.getTodayMomentWorkItemExecution,
      loadWorkItemFiles: productSettings.listTodayMomentWorkItemFiles,
    };
  }, [scope, locale, workspaceId, productSettings, digitalCompanion, closeChat, navigate]);

  // Joined outside the memo, so a new unread count gives a new outer object while the functions of
  // source stay the same.
  return {
    ...source,
    unreadCount: useUnreadCount(source),
    files,
    openFile: (file) => void navigate(files.previewHref(file)),
  };
}
