import type { FoundMessage } from "@corvane/client-sdk/groupChats/records.ts";
import X from "lucide-react/icons/x";
import { useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { highlightSearchMatches } from "../../components/text/highlightSearchMatches.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { chatErrors } from "../errors.ts";
import { previewText } from "../messages/content.ts";
import { messageTimeLabel } from "../messages/timeLabel.ts";
import { CHATS, useRoomsScreen } from "./screen.ts";

interface FoundMessagesProps {
  readonly messages: readonly FoundMessage[];
  readonly query: string;
  /** Where several rooms were searched. */
  readonly withRoom?: boolean;
  readonly onOpen: (message: FoundMessage) => void;
}

export function FoundMessages({ messages, query, withRoom = false, onOpen }: FoundMessagesProps) {
  const [t, locale] = [useTranslate(), useLocale()];
  return (
    <ul>
      {messages.map((found) => {
        const { id, senderName, content, attachmentNames, createdAt } = found.message;
        const text = previewText(content, t, attachmentNames);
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
              <span className="line-clamp-2 wrap-anywhere">
                {highlightSearchMatches({ locale, query, text, lead: 20 })}
              </span>
            </button>
          </li>
        );
      })}
    </ul>
  );
}

interface MessageSearchProps {
  readonly roomId: string;
  readonly onOpen: (sequence: number) => void;
  readonly onClose: () => void;
}

/** Looks for a text in one room. */
export function MessageSearch({ roomId, onOpen, onClose }: MessageSearchProps) {
  const [t, locale] = [useTranslate(), useLocale()];
  const { api } = useRoomsScreen();
  const [text, setText] = useState("");
  const query = text.trim();
  const found = useQuery({
    key: [CHATS, "found", roomId, query],
    enabled: query !== "",
    keepPrevious: true,
    load: async () => (await api.load(locale, roomId, undefined, query, "GROUP", false, true)).foundMessages,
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
      <div className="min-h-0 grow overflow-y-auto px-1 pb-3">
        {query !== "" && (
          <AsyncView query={found} errors={chatErrors} empty={<EmptyState title={t("common.noResults")} />}>
            {(messages) => (
              <FoundMessages
                messages={messages}
                query={query}
                onOpen={({ message }) => onOpen(message.sequence)}
              />
            )}
          </AsyncView>
        )}
      </div>
    </>
  );
}
