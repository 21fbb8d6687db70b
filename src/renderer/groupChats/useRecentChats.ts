import type { AssistantRecentData } from "@corvane/client-sdk/conversations/assistant.ts";
import { CHAT_LISTS } from "@corvane/product-ui/chats/rooms/screen.ts";
import { useQuery, type Query } from "@corvane/product-ui/data/useQuery.ts";
import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useEffect, useState } from "react";
import { useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { isRealtimeLive, subscribeDesktopWorkspace } from "../realtime/subscriptions.ts";

/** What changes more than one room in the lists; for the rest see `useRoomChanges`. */
export const ROOM_LIST_EVENTS = ["work_message", "work_message_directory"];

const FALLBACK_READ_MS = 30_000;

function useIsLive(workspaceId: string): boolean {
  const [isLive, setLive] = useState(true);
  useEffect(
    () =>
      subscribeDesktopWorkspace({
        workspaceId,
        onEvent: () => undefined,
        onState: (state) => setLive(isRealtimeLive(state)),
      }),
    [workspaceId],
  );
  return isLive;
}

/**
 * The chats of all kinds, from which every list and unread count is taken. One component keeps them current for all
 * others: each that did so would read them once more after every event.
 */
export function useRecentChats(keepsCurrent = false): Query<AssistantRecentData> {
  const { assistant } = useWorkspaceBridge();
  const { id } = useWorkspace();
  const locale = useLocale();
  return useQuery({
    key: CHAT_LISTS,
    load: () => assistant.loadRecent(locale),
    invalidateOn: keepsCurrent ? [onWorkspaceEvents(id, [...ROOM_LIST_EVENTS, "conversation"])] : [],
    pollMs: !useIsLive(id) && keepsCurrent && FALLBACK_READ_MS,
    staleMs: Infinity,
  });
}
