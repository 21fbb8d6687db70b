/*
 * Lists recent chats, or what a search finds, in one virtual list. The query picks the source:
 * empty, it is the recent data from the parent; otherwise a query of its own that returns rooms
 * and conversations under the same field names. Both take the same path through allChats and
 * inOrder into rows, and only the plain list drops hidden chats. People and messages that were
 * found follow in the list's footer. Choosing a chat or a message reports a place through onOpen,
 * while choosing a person goes to startChat.
 */
import type { AssistantRecentData } from "@corvane/client-sdk/conversations/assistant.ts";
import { holdsWords } from "@corvane/localization/nameSearch.ts";
import MessagesSquare from "lucide-react/icons/messages-square";
import { useDeferredValue } from "react";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { VirtualList } from "../../components/lists/VirtualList.tsx";
import { useQuery, type AsyncState } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { ChatRow } from "../ChatRow.tsx";
import { chatErrors } from "../errors.ts";
import { previewText } from "../messages/content.ts";
import { DirectoryAvatar, RoomAvatar } from "../rooms/avatars.tsx";
import { FoundInRooms } from "../rooms/MessageSearch.tsx";
import { chatPlaceholder, lastLineOf } from "../rooms/RoomList.tsx";
import { CHAT_LISTS, draftKeyOf, useRoomsScreen } from "../rooms/screen.ts";
import { LostChats } from "../rooms/UnsentWords.tsx";
import { useOpenDirectChat } from "../rooms/useOpenDirectChat.ts";
import { useCalmOrder } from "../useCalmOrder.ts";
import { useWorkersScreen } from "../workers/screen.ts";
import { ChatMenu, type AssistantApi } from "./ChatMenu.tsx";
import { useListPreferences, type ChatPlace } from "./listPreferences.ts";
import { allChats, inOrder, isListed, type RecentChat } from "./recentChats.ts";

/**
 * The people stand in the footer as plain rows, one element for each match, so their number is
 * capped. The cut comes after the filter: these are 20 matches, not the first 20 entries of the
 * directory.
 */
const MAX_PEOPLE = 20;

interface RecentListProps {
  readonly api: AssistantApi;
  readonly recent: AsyncState<AssistantRecentData>;
  readonly query: string;
  readonly autoFocus: boolean;
  readonly onSearch: (query: string) => void;
  readonly onOpen: (place: ChatPlace) => void;
}

function Row({ chat, api, onOpen }: Pick<RecentListProps, "api" | "onOpen"> & { readonly chat: RecentChat }) {
  const t = useTranslate();
  const [screen, workers] = [useRoomsScreen(), useWorkersScreen()];
  const { id, channel, room, conversation } = chat;
  const worker = screen.directory.data?.directory.find((each) => each.id === conversation?.target.workerId);
  // Stands in while the directory is loading or no longer has the worker, so that the avatar still
  // gets an id and a label. Rooms also end up with this fallback, but they draw a RoomAvatar and
  // don't use it.
  const entry = worker ?? {
    id: conversation?.target.workerId ?? id,
    type: "AGENT" as const,
    label: chat.title,
  };
  const latest = conversation?.latestMessage;
  // The menu is a sibling of the row, not inside it, so a click on it doesn't open the chat. It is
  // made transparent instead of being left out: the keyboard can still reach it, and focus within
  // the row shows it. It also stays visible while its button is marked as expanded, even when the
  // pointer has left.
  return (
    <div className="group/row relative">
      <ChatRow
        chatId={id}
        avatar={room ? <RoomAvatar room={room} /> : <DirectoryAvatar entry={entry} className="size-8" />}
        title={chat.title}
        time={chat.time}
        lastLine={
          room ? lastLineOf(room, screen.viewer.id, t) : previewText(latest?.content ?? "", "literal", t)
        }
        draftKey={draftKeyOf(screen, id)}
        outbox={room ? screen.outbox : workers.outbox}
        unreadCount={chat.unreadCount}
        mentioned={room?.mentioned ?? false}
        muted={chat.muted}
        pinned={chat.pinned}
        active={false}
        onOpen={() => onOpen({ channel, id })}
      />
      <div className="absolute top-1 right-1.5 rounded-md opacity-0 group-focus-within/row:opacity-100 group-hover/row:opacity-100 has-aria-expanded:opacity-100">
        <ChatMenu chat={chat} api={api} />
      </div>
    </div>
  );
}

/** Chats of all kinds by their last message. Its search also finds messages, and people to write to. */
export function RecentList({ api, recent, query, autoFocus, onSearch, onOpen }: RecentListProps) {
  const [t, locale] = [useTranslate(), useLocale()];
  const { api: rooms, draftPrefix, directory, viewer, workspace } = useRoomsScreen();
  const preferences = useListPreferences(draftPrefix);
  const startChat = useOpenDirectChat();
  // Deferred so that typing stays quick: the field shows query at once, while the results may lag
  // behind by a render. Spaces alone count as no search.
  const words = useDeferredValue(query.trim());
  const isSearching = words !== "";
  const found = useQuery({
    key: [...CHAT_LISTS, "search", words],
    enabled: isSearching,
    keepPrevious: true,
    // The two kinds are searched differently. The rooms' request takes the words along and also
    // returns messages; the conversations are fetched without them and matched by title here. If
    // either request fails, the whole search fails.
    load: async () => {
      const [view, conversations] = await Promise.all([
        rooms.load(locale, undefined, undefined, words, "DIRECT", false, true),
        api.searchConversations(),
      ]);
      return {
        groupRooms: view.rooms,
        conversations: conversations.filter(({ title }) => holdsWords(title, words)),
        messages: view.foundMessages,
      };
    },
  });
  // Only the two fields that both sources share are used from here on, so the rest of the
  // component needn't know which one it has.
  const shown: AsyncState<Pick<AssistantRecentData, "groupRooms" | "conversations">> = isSearching
    ? found
    : recent;
  // A search also finds what was hidden.
  const chats = inOrder(shown.data ? allChats(shown.data, preferences) : []).filter(
    (chat) => isSearching || isListed(chat, preferences),
  );
  const calm = useCalmOrder(chats);
  // Their chat is listed already.
  const partners = new Set(
    chats.flatMap(({ room }) => (room?.kind === "DIRECT" ? room.avatarTargets.map(({ id }) => id) : [])),
  );
  // Offers people to start a chat with, only during a search and not to a VIEWER. Left out are the
  // reader, orchestrations and the partners of direct rooms among the chats above: if the room
  // with Ben is listed, "Ben" doesn't appear a second time as a person. Until the directory has
  // loaded there are none.
  const people =
    isSearching && workspace.role !== "VIEWER"
      ? (directory.data?.directory ?? [])
          .filter(
            ({ id, type, label }) =>
              id !== viewer.id && !partners.has(id) && type !== "ORCHESTRATION" && holdsWords(label, words),
          )
          .slice(0, MAX_PEOPLE)
      : [];
  // Checks isSearching as well, so that results still held from an earlier search don't appear
  // below the plain list.
  const messages = isSearching ? (found.data?.messages ?? []) : [];
  // The list counts as empty only if chats, people and messages are all missing; a search that
  // finds nothing but a person must still render the footer. A message that was found passes its
  // sequence along with the room, which lets the opened chat scroll to it. LostChats is shown only
  // outside a search, once the recent data is there.
  return (
    <>
      <div className="shrink-0 px-3 pb-2">
        <SearchField
          value={query}
          placeholder={t("assistantDrawer.search")}
          className="w-full"
          autoFocus={autoFocus}
          onValueChange={onSearch}
        />
      </div>
      <div className="flex min-h-0 grow flex-col px-2 pb-2" {...calm.hold}>
        {recent.data && !isSearching && (
          <LostChats listed={recent.data.groupRooms} onOpen={(id) => onOpen({ channel: "GROUP", id })} />
        )}
        <AsyncView
          query={shown}
          errors={chatErrors}
          skeleton={chatPlaceholder}
          isEmpty={() => chats.length + people.length + messages.length === 0}
          empty={
            isSearching ? (
              <EmptyState title={t("common.noResults")} description={t("groupChat.search.withoutAgents")} />
            ) : (
              <EmptyState
                icon={MessagesSquare}
                title={t("groupChat.empty.list")}
                description={t("assistantDrawer.recent.emptyHint")}
              />
            )
          }
        >
          {() => (
            <VirtualList
              aria-label={t("nav.groupChat")}
              items={calm.items}
              itemKey={({ id }) => id}
              estimatedHeight={52}
              footer={
                <>
                  {people.length > 0 && (
                    <>
                      <h3 className="px-2.5 pt-3 pb-1 text-xs text-muted">{t("assistantDrawer.people")}</h3>
                      <ul>
                        {people.map((entry) => (
                          <li key={`${entry.type}:${entry.id}`}>
                            <button
                              type="button"
                              className="flex h-10 w-full items-center gap-2.5 rounded-md px-2.5 text-left hover:bg-fill/60 focus-visible:-outline-offset-2"
                              onClick={() => startChat(entry)}
                            >
                              <DirectoryAvatar entry={entry} />
                              <bdi className="truncate">{entry.label}</bdi>
                            </button>
                          </li>
                        ))}
                      </ul>
                    </>
                  )}
                  {messages.length > 0 && (
                    <>
                      <h3 className="px-2.5 pt-3 pb-1 text-xs text-muted">
                        {t("groupChat.search.messages")}
                      </h3>
                      <FoundInRooms
                        messages={messages}
                        query={words}
                        onOpen={({ roomId, message }) =>
                          onOpen({ channel: "GROUP", id: roomId, sequence: message.sequence })
                        }
                      />
                    </>
                  )}
                </>
              }
            >
              {(chat) => <Row chat={chat} api={api} onOpen={onOpen} />}
            </VirtualList>
          )}
        </AsyncView>
      </div>
    </>
  );
}
