/*
 * Keeps words that never reached a chat within the reader's reach. They come from two places:
 * messages waiting in the outbox and drafts saved under a key made of the screen's prefix and the
 * room's id. One component lists them where the composer would be, and another adds rows for chats
 * that are no longer listed. The second finds a draft only if the marking hook ran while it was
 * being written, as the key alone doesn't tell a room's draft from others.
 */
import { ownText } from "@corvane/client-sdk/text/ownText.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import MessageCircleOff from "lucide-react/icons/message-circle-off";
import { useEffect, useSyncExternalStore } from "react";
import { decorativeIcon } from "../../components/icon.tsx";
import { UnsentTexts } from "../../components/text/UnsentTexts.tsx";
import { useDraftKeys } from "../../data/drafts.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ChatRow } from "../ChatRow.tsx";
import { changeChatDraft, readChatDraft, useChatDraft } from "../composer/drafts.ts";
import type { OutgoingMessage } from "../composer/outbox.ts";
import { isChatGone } from "../errors.ts";
import { draftKeyOf, useRoomsScreen } from "./screen.ts";

/**
 * React calls both functions without their object, so they must not rely on "this". The snapshot
 * has to stay the same array until something changes, or React would render again and again.
 */
function useOutgoing(): readonly OutgoingMessage[] {
  const { outbox } = useRoomsScreen();
  return useSyncExternalStore(outbox.subscribe, outbox.getSnapshot);
}

interface UnsentWordsProps {
  readonly roomId: string;
  /** Otherwise its messages show those that wait. */
  readonly isHidden: boolean;
}

/** In place of the composer, for a reader who may no longer write here. */
export function UnsentWords({ roomId, isHidden }: UnsentWordsProps) {
  const t = useTranslate();
  const screen = useRoomsScreen();
  const draftKey = draftKeyOf(screen, roomId);
  const { text } = useChatDraft(draftKey);
  // Unless the room is hidden this is empty, and only the draft is left to show.
  const outgoing = useOutgoing().filter((message) => isHidden && message.conversationId === roomId);
  const texts = outgoing.map(({ clientMessageId: id, content, fileNames }) => ({
    id,
    text: [content, ...fileNames].filter(Boolean).join("\n"),
    discard: () => screen.outbox.discard(id),
  }));
  // The draft joins the list in the same shape as a waiting message, with its key as id.
  // Discarding it empties the text.
  const draft = { id: draftKey, text, discard: () => changeChatDraft(draftKey, ownText("")) };
  return (
    <>
      {screen.workspace.role === "VIEWER" && (
        <p className="pb-2 text-center text-sm text-muted">{t("groupChat.composer.viewer")}</p>
      )}
      <UnsentTexts texts={text.trim() === "" ? texts : [...texts, draft]} />
    </>
  );
}

/**
 * The ids in "listed" are taken as all the chats there are. While some are still to be loaded,
 * their drafts would pass for lost ones.
 */
interface LostChatsProps {
  readonly listed: readonly { readonly id: string }[];
  readonly activeId?: string | undefined;
  readonly onOpen: (roomId: string) => void;
}

/** A draft says where it was begun, so that it is found when the chat is gone. */
export function useMarkedDraft(draftKey: string): void {
  // The hook takes a prefix and may return longer keys as well, so the exact key is looked for.
  // The mark is written only once a draft exists, and so opening a room leaves none behind.
  const isWriting = useDraftKeys(draftKey).includes(draftKey);
  useEffect(() => {
    if (isWriting) changeChatDraft(draftKey, { isInRoom: true });
  }, [draftKey, isWriting]);
}

function useDraftRooms(): readonly string[] {
  const { draftPrefix } = useRoomsScreen();
  return useDraftKeys(`${draftPrefix}:`).flatMap((key) => {
    // One more than the prefix, for the colon that draftKeyOf puts before the id.
    const id = key.slice(draftPrefix.length + 1);
    // Other things of the chats have keys beside them.
    return isUuid(id) && readChatDraft(key).isInRoom ? [id] : [];
  });
}

/** Chats that the list has no more, though something was written there that never reached them. */
export function LostChats({ listed, activeId, onOpen }: LostChatsProps) {
  const t = useTranslate();
  const screen = useRoomsScreen();
  // Other failures stay out, because their chat still exists and can show them itself.
  const lost = useOutgoing().filter(({ state, problem }) => state === "FAILED" && isChatGone(problem));
  // A chat with both a failed message and a draft gets one row. Those with failed messages come
  // first.
  const ids = new Set([...lost.map(({ conversationId }) => conversationId), ...useDraftRooms()]);
  for (const { id } of listed) ids.delete(id);
  return [...ids].map((id) => (
    <ChatRow
      key={id}
      chatId={id}
      avatar={decorativeIcon(MessageCircleOff, "mx-2 text-muted")}
      title={t("groupChat.error.roomGone")}
      time={undefined}
      lastLine=""
      draftKey={draftKeyOf(screen, id)}
      outbox={screen.outbox}
      unreadCount={0}
      muted={false}
      active={id === activeId}
      onOpen={onOpen}
    />
  ));
}
