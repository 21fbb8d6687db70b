/*
 * Draws the searchable list of chat rooms for one room kind. Rooms from the query are narrowed to
 * that kind, given their order by a hook, and handed to a virtual list that draws a memoized row
 * for each one on screen. While a search text is set, matching messages appear in a footer below
 * the rooms and the block of lost chats is left out. The search text and the active room belong to
 * the parent, which hears of typing and clicks through callbacks.
 */
import type { ListedRoom, RoomKind } from "@corvane/client-sdk/groupChats/records.ts";
import type { GroupChatWorkspaceView } from "@corvane/client-sdk/groupChats/views.ts";
import { messageTextKind } from "@corvane/client-sdk/text/textKind.ts";
import type { Translate } from "@corvane/localization";
import MessagesSquare from "lucide-react/icons/messages-square";
import { memo, type ComponentProps, type ReactNode } from "react";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Skeleton, skeletonLineWidth } from "../../components/feedback/Skeleton.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { VirtualList } from "../../components/lists/VirtualList.tsx";
import type { AsyncState } from "../../data/useQuery.ts";
import { useStableCallback } from "../../data/useStableCallback.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ChatRow } from "../ChatRow.tsx";
import { chatErrors } from "../errors.ts";
import { noticeText, previewText } from "../messages/content.ts";
import { useCalmOrder } from "../useCalmOrder.ts";
import { RoomAvatar } from "./avatars.tsx";
import { FoundInRooms } from "./MessageSearch.tsx";
import { draftKeyOf, useRoomsScreen } from "./screen.ts";
import { LostChats } from "./UnsentWords.tsx";

/**
 * The checks run in order of priority: no message gives an empty string, then a recall, then a
 * system notice, then a preview. Because the recall check returns first, the content of a recalled
 * message never reaches the preview. In a DIRECT room the other side's text stands alone, while
 * one's own gets the "you" label; in other rooms the sender's name is the label.
 */
export function lastLineOf({ kind, latestMessage }: ListedRoom, viewerId: string, t: Translate): string {
  if (!latestMessage) return "";
  const { senderId, senderType, senderName, content, attachmentNames, recalledAt } = latestMessage;
  const isOwn = senderId === viewerId;
  if (recalledAt)
    return t("groupChat.message.recalled", { name: isOwn ? t("groupChat.list.you") : senderName });
  if (senderType === "SYSTEM") return noticeText(latestMessage, t);
  const text = previewText(content, messageTextKind(latestMessage), t, attachmentNames);
  if (kind === "DIRECT" && !isOwn) return text;
  return t("common.labelled", { label: isOwn ? t("groupChat.list.you") : senderName, text });
}

/**
 * Pixels, and only an estimate for the virtual list. It agrees with the h-13 of the placeholder
 * rows: 13 steps of 4 px make 52 at Tailwind's default scale.
 */
const ROW_HEIGHT = 52;

/**
 * Built once when the module loads. The index can serve as the key because these eight rows are
 * never reordered.
 */
export const chatPlaceholder = Array.from({ length: 8 }, (_, index) => (
  <div key={index} className="flex h-13 items-center gap-2.5 px-2.5">
    <Skeleton className="size-8 rounded-md" />
    <div className="grid grow gap-2">
      <Skeleton className={skeletonLineWidth(index)} />
      <Skeleton className="w-4/5" />
    </div>
  </div>
));

interface RoomRowProps extends Pick<ComponentProps<typeof ChatRow>, "outbox" | "active" | "onOpen"> {
  readonly room: ListedRoom;
  readonly viewerId: string;
  readonly draftKey: string;
}

/** A message changes one room, and the others needn't be drawn again. */
const RoomRow = memo(function RoomRow({ room, viewerId, ...rowProps }: RoomRowProps) {
  const t = useTranslate();
  // The spread stands first, so the props named after it win. A room without messages falls back
  // to its updatedAt for the time.
  return (
    <ChatRow
      {...rowProps}
      chatId={room.id}
      avatar={<RoomAvatar room={room} />}
      title={room.title}
      time={room.latestMessage?.createdAt ?? room.updatedAt}
      lastLine={lastLineOf(room, viewerId, t)}
      unreadCount={room.unreadCount}
      mentioned={room.mentioned}
      muted={room.preference.muted}
      pinned={room.preference.pinned}
    />
  );
});

/** With the messages that a search finds. */
export type FoundRooms = Pick<GroupChatWorkspaceView, "rooms" | "foundMessages">;

interface RoomListProps {
  /**
   * Holds rooms of whatever kind the query returned; the component does the filtering by kind.
   */
  readonly rooms: AsyncState<FoundRooms>;
  readonly kind: RoomKind;
  readonly activeId: string | undefined;
  /**
   * An empty string means that no search is on.
   */
  readonly searchQuery: string;
  readonly onSearch: (query: string) => void;
  readonly onOpen: (roomId: string) => void;
  readonly onOpenMessage: (roomId: string, sequence: number) => void;
  readonly start: ReactNode;
}

export function RoomList(props: RoomListProps) {
  const { rooms, kind, activeId, searchQuery } = props;
  // Rows are memoized, so a handler with a new identity on each render would redraw them all.
  const onOpen = useStableCallback(props.onOpen);
  const t = useTranslate();
  const screen = useRoomsScreen();
  const listed = (rooms.data?.rooms ?? []).filter((room) => room.kind === kind);
  const calm = useCalmOrder(listed);
  const isSearching = searchQuery !== "";
  // Ignored without a search text, so found messages still held in the data don't show once the
  // field is cleared.
  const found = isSearching ? (rooms.data?.foundMessages ?? []) : [];
  // The lost chats get the unfiltered rooms, not just the listed kind, and wait until data is
  // there. Emptiness counts found messages too: a search that matches no room but two messages
  // still draws the list, with those two in its footer.
  return (
    <>
      <div className="shrink-0 px-3 pt-1 pb-2">
        <SearchField
          value={searchQuery}
          placeholder={t("groupChat.search.label")}
          className="w-full"
          onValueChange={props.onSearch}
        />
      </div>
      <div className="flex min-h-0 grow flex-col px-2 pb-2" {...calm.hold}>
        {kind === "GROUP" && rooms.data && !isSearching && (
          <LostChats listed={rooms.data.rooms} activeId={activeId} onOpen={onOpen} />
        )}
        <AsyncView
          query={rooms}
          errors={chatErrors}
          skeleton={chatPlaceholder}
          isEmpty={() => listed.length === 0 && found.length === 0}
          empty={
            isSearching ? (
              <EmptyState title={t("common.noResults")} description={t("groupChat.search.withoutAgents")} />
            ) : (
              <EmptyState
                icon={MessagesSquare}
                title={t("groupChat.empty.list")}
                description={kind === "DIRECT" && t("groupChat.empty.directHint")}
                action={props.start}
              />
            )
          }
        >
          {() => (
            <VirtualList
              aria-label={t(`groupChat.tab.${kind}`)}
              items={calm.items}
              itemKey={({ id }) => id}
              estimatedHeight={ROW_HEIGHT}
              footer={
                found.length > 0 && (
                  <>
                    <h2 className="px-2.5 pt-3 pb-1 text-xs text-muted">{t("groupChat.search.messages")}</h2>
                    <FoundInRooms
                      messages={found}
                      query={searchQuery}
                      onOpen={({ roomId, message }) => props.onOpenMessage(roomId, message.sequence)}
                    />
                  </>
                )
              }
            >
              {(room) => (
                <RoomRow
                  room={room}
                  viewerId={screen.viewer.id}
                  draftKey={draftKeyOf(screen, room.id)}
                  outbox={screen.outbox}
                  active={room.id === activeId}
                  onOpen={onOpen}
                />
              )}
            </VirtualList>
          )}
        </AsyncView>
      </div>
    </>
  );
}
