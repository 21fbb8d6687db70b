/*
 * Searches chat messages and lists what was found, either in one room with a filter by kind or
 * over all rooms. Both searches load page by page, using the id of the last message found as the
 * cursor for the next request. `MessageSearch` runs its own query from the first page on, while
 * `FoundInRooms` continues from results it is given. Both show their results through
 * `FoundMessages`, which puts the links or file names that matter above the message's text.
 */
import { MAX_FOUND_MESSAGES, type FoundMessage } from "@corvane/client-sdk/groupChats/records.ts";
import { linksIn, MESSAGE_FILTERS, type MessageFilter } from "@corvane/client-sdk/messages/filters.ts";
import { messageTextKind } from "@corvane/client-sdk/text/textKind.ts";
import { holdsWords } from "@corvane/localization/nameSearch.ts";
import X from "lucide-react/icons/x";
import { useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { cn } from "../../components/cn.ts";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { LoadMore } from "../../components/lists/LoadMore.tsx";
import { highlightSearchMatches } from "../../components/text/highlightSearchMatches.tsx";
import { useCursorQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { chatErrors } from "../errors.ts";
import { previewText } from "../messages/content.ts";
import { messageTimeLabel } from "../messages/timeLabel.ts";
import { CHATS, useRoomsScreen } from "./screen.ts";

interface FoundMessagesProps {
  readonly messages: readonly FoundMessage[];
  readonly query: string;
  /** Of the kind that was looked for: what it is about comes first. */
  readonly filter?: MessageFilter;
  /** Where several rooms were searched. */
  readonly withRoom?: boolean;
  /**
   * Gets the whole found entry, so that the caller can tell its room as well as the message.
   */
  readonly onOpen: (message: FoundMessage) => void;
}

/** The files or addresses for which somebody looks through a chat. */
function subjectOf(
  { message: { content, attachmentNames } }: FoundMessage,
  filter: MessageFilter,
  query: string,
): string {
  // One link per line; the list keeps these line breaks when showing them.
  if (filter === "LINK") return linksIn(content).join("\n");
  // Without a filter, the text is checked for the words: if "report" is in the content, no subject
  // is needed. If it isn't, the names of the attachments are shown, as the match may be in
  // "report.pdf".
  const isFoundByText = filter === "TEXT" || (filter === "ALL" && holdsWords(content, query));
  return isFoundByText ? "" : attachmentNames.join("\n");
}

function FoundMessages({ messages, query, filter = "ALL", withRoom = false, onOpen }: FoundMessagesProps) {
  const [t, locale] = [useTranslate(), useLocale()];
  return (
    <ul>
      {messages.map((found) => {
        const { id, senderName, content, attachmentNames, createdAt } = found.message;
        const subject = subjectOf(found, filter, query);
        // `previewText` is also given the attachment names. For a message without text whose
        // subject is already shown, the preview is skipped so that the names don't appear twice.
        const text =
          subject && !content ? "" : previewText(content, messageTextKind(found.message), t, attachmentNames);
        // Marks the matches in the subject and in the text alike.
        const shown = (part: string) => highlightSearchMatches({ locale, query, text: part, lead: 20 });
        return (
          <li key={id}>
            <button
              type="button"
              className="grid w-full gap-0.5 rounded-md px-3 py-2 text-left hover:bg-fill/60 focus-visible:-outline-offset-2"
              onClick={() => onOpen(found)}
            >
              <span className="flex items-center gap-2 text-sm text-muted">
                <bdi className="truncate">{withRoom ? `${found.roomTitle} · ${senderName}` : senderName}</bdi>
                <span className="ml-auto shrink-0 text-xs">{messageTimeLabel(createdAt, locale, t)}</span>
              </span>
              {subject && (
                <span className="line-clamp-4 whitespace-pre-line wrap-anywhere">{shown(subject)}</span>
              )}
              {text && (
                <span className={cn("wrap-anywhere", subject ? "line-clamp-1 text-muted" : "line-clamp-2")}>
                  {shown(text)}
                </span>
              )}
            </button>
          </li>
        );
      })}
    </ul>
  );
}

/** The server gives no more at once. */
const cursorAfter = (messages: readonly FoundMessage[]) =>
  messages.length < MAX_FOUND_MESSAGES ? undefined : messages.at(-1)?.message.id;

type FoundInRoomsProps = Pick<FoundMessagesProps, "messages" | "query" | "onOpen">;

/** What a search over all rooms has found: the newest messages came with the rooms, and earlier ones follow. */
export function FoundInRooms({ messages, query, onOpen }: FoundInRoomsProps) {
  const { api } = useRoomsScreen();
  // A first page that isn't full means there is nothing earlier, so this is undefined and the
  // query below stays disabled.
  const oldest = cursorAfter(messages);
  // `oldest` is part of the key, so a changed first page starts a new sequence of earlier ones
  // instead of continuing from a cursor that no longer fits.
  const earlier = useCursorQuery<FoundMessage>({
    key: [CHATS, "found-earlier", query, oldest],
    enabled: oldest !== undefined,
    async load(before) {
      // The first page is already in `messages`, so this one is empty and only supplies the
      // cursor. No request is made until more is asked for.
      if (before === undefined) return { items: [], nextCursor: oldest };
      // No room id means a search over all rooms.
      const items = await api.findMessages(undefined, query, "ALL", before);
      // A full page may have been the last. The next one is then empty, which is shorter than the
      // maximum and ends the paging.
      return { items, nextCursor: cursorAfter(items) };
    },
  });
  // The given messages go before the earlier pages, so the list runs on in one order.
  return (
    <>
      <FoundMessages
        withRoom
        messages={[...messages, ...(earlier.data ?? [])]}
        query={query}
        onOpen={onOpen}
      />
      <LoadMore query={earlier} />
    </>
  );
}

interface MessageSearchProps {
  readonly roomId: string;
  /**
   * Takes the message's sequence in the room, not its id.
   */
  readonly onOpen: (sequence: number) => void;
  readonly onClose: () => void;
}

/** Looks for a text in one room, or for its files, links and the like. */
export function MessageSearch({ roomId, onOpen, onClose }: MessageSearchProps) {
  const t = useTranslate();
  const { api } = useRoomsScreen();
  const [text, setText] = useState("");
  const [filter, setFilter] = useState<MessageFilter>("ALL");
  // Blanks at the ends don't count: typing a space after a word leaves the query's key the same
  // and starts no new search.
  const query = text.trim();
  // A filter alone is enough to search, for instance to list all links of a room. With neither
  // text nor filter, nothing is requested and no results are shown.
  const isSearching = query !== "" || filter !== "ALL";
  // Text and filter are both in the key, so changing either begins again at the first page.
  // `keepPrevious` leaves the old results in place meanwhile, so the list doesn't go blank at each
  // keystroke.
  const found = useCursorQuery<FoundMessage>({
    key: [CHATS, "found", roomId, query, filter],
    enabled: isSearching,
    keepPrevious: true,
    // `before` is undefined for the first page and afterwards the id of the last message already
    // loaded.
    async load(before) {
      const items = await api.findMessages(roomId, query, filter, before);
      return { items, nextCursor: cursorAfter(items) };
    },
  });
  return (
    <>
      <div className="flex shrink-0 items-center gap-1 p-3">
        <SearchField
          autoFocus
          value={text}
          placeholder={t("groupChat.search.inRoom")}
          className="grow"
          onValueChange={setText}
        />
        <IconButton icon={X} label={t("common.close")} onClick={onClose} />
      </div>
      <div className="shrink-0 px-3 pb-2">
        <Select
          size="compact"
          aria-label={t("groupChat.search.kind")}
          value={filter}
          choices={MESSAGE_FILTERS.map((value) => ({ value, label: t(`groupChat.search.kind.${value}`) }))}
          onValueChange={setFilter}
        />
      </div>
      <div className="min-h-0 grow overflow-y-auto px-1 pb-3">
        {isSearching && (
          <>
            <AsyncView query={found} errors={chatErrors} empty={<EmptyState title={t("common.noResults")} />}>
              {(messages) => (
                <FoundMessages
                  messages={messages}
                  query={query}
                  filter={filter}
                  onOpen={({ message }) => onOpen(message.sequence)}
                />
              )}
            </AsyncView>
            <LoadMore query={found} />
          </>
        )}
      </div>
    </>
  );
}
