import { EMPTY_DIRECT_CHAT, type Conversation } from "@corvane/client-sdk/conversations/records.ts";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import type { MessageKey } from "@corvane/localization";
import { AsyncView } from "@corvane/product-ui/components/feedback/AsyncView.tsx";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { errorMessage } from "@corvane/product-ui/data/errorMessage.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useStableCallback } from "@corvane/product-ui/data/useStableCallback.ts";
import {
  ProductDirectChatPage,
  type DirectChatActions,
} from "@corvane/product-ui/directChat/ProductDirectChatPage.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useMemo } from "react";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { useDesktopSendBehavior } from "../productSettings/sendBehavior.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useNavigation, useRoute, useTabTitle } from "../shell/context.ts";

export const DIRECT_CHAT = "directChat";

/** A conversation, and the message before which it is shown. */
export function parseRoute(query: URLSearchParams) {
  const before = Number(query.get("before"));
  return {
    conversationId: query.get("conversation")?.trim() || undefined,
    beforeSequence: isCount(before) && before > 0 ? before : undefined,
  };
}

const conversationRoute = (conversationId: string, beforeSequence?: number) =>
  `/chat?conversation=${encodeURIComponent(conversationId)}${beforeSequence ? `&before=${beforeSequence}` : ""}`;

export function DesktopDirectChatPage() {
  const t = useTranslate();
  const { directChat } = useWorkspaceBridge();
  const { productSettings } = useBridge();
  const { id: workspaceId } = useWorkspace();
  const account = useAccount();
  const { navigate } = useNavigation();
  const { conversationId, beforeSequence } = parseRoute(useRoute().query);
  const query = useQuery({
    key: [DIRECT_CHAT, conversationId, beforeSequence],
    load: () => directChat.load(conversationId, beforeSequence),
    keepPrevious: true,
    invalidateOn: [onWorkspaceEvents(workspaceId, ["conversation"])],
  });
  useTabTitle(query.data?.activeSession?.title);
  const sendBehavior = useDesktopSendBehavior(productSettings, workspaceId);

  const run = useStableCallback(
    async (call: () => Promise<unknown>, failed: MessageKey, succeeded?: MessageKey): Promise<boolean> => {
      try {
        await call();
      } catch (error) {
        productToast.error(errorMessage(error, { fallback: failed }, t));
        return false;
      } finally {
        query.refetch();
      }
      if (succeeded) productToast.success(t(succeeded));
      return true;
    },
  );
  /** Before the waiting copy goes away. The message has been accepted, whatever becomes of this. */
  const showSent = useStableCallback(async (id: string) => {
    if (beforeSequence !== undefined) return navigate(conversationRoute(id));
    await directChat.load(id).then(query.setData, () => undefined);
  });
  const actions = useMemo(
    (): DirectChatActions => ({
      create: (workerId, title) =>
        run(
          async () => navigate(conversationRoute(await directChat.create(workerId, title))),
          "chat.notice.createFailed",
          "chat.notice.created",
        ),
      rename: ({ id, version }: Conversation, title) =>
        run(() => directChat.rename(id, version, title), "chat.notice.renameFailed", "chat.notice.renamed"),
      delete: ({ id, version }: Conversation) =>
        run(
          async () => {
            await directChat.delete(id, version);
            await navigate("/chat");
          },
          "chat.notice.deleteFailed",
          "chat.notice.deleted",
        ),
      send: (id, message, context) =>
        run(async () => {
          await directChat.send(id, { message, contextKind: context?.kind, contextId: context?.id });
          await showSent(id);
        }, "chat.notice.sendFailed"),
      cancel: (streamId) =>
        run(() => directChat.cancel(streamId), "chat.notice.stopFailed", "chat.notice.stopped"),
      markRead: (id, sequence) =>
        directChat.markRead(id, sequence).then(
          () => true,
          () => false,
        ),
      updatePreference: (id, patch) =>
        run(
          () => directChat.updatePreference(id, patch),
          "assistantDrawer.recent.preferenceUpdateFailed",
          "assistantDrawer.recent.preferenceUpdated",
        ),
    }),
    [directChat, navigate, run, showSent],
  );
  return (
    <AsyncView query={query} errors={{ fallback: "chat.notice.loadFailed" }} isEmpty={() => false}>
      {(data) => (
        <ProductDirectChatPage
          data={data ?? EMPTY_DIRECT_CHAT}
          actions={actions}
          workspaceId={workspaceId}
          actorId={account.actorId}
          ownName={account.displayName}
          sendBehavior={sendBehavior}
          onOpen={(id, before) => void navigate(conversationRoute(id, before))}
        />
      )}
    </AsyncView>
  );
}
