/*
 * Lays out the messages page: a list of rooms at the side and either the open room or a hint in
 * the middle. Which room, tab and search apply is decided by the route that is passed in, so
 * opening a room means calling `openRoom` and being rendered again with a new `roomId`. The page
 * itself remembers just two things: whether the dialog for a new group is open, and which message
 * of a search result should be focused. Groups start in that dialog and direct chats in a popover
 * with the directory, and viewers are offered neither.
 */
import type { RoomKind } from "@corvane/client-sdk/groupChats/records.ts";
import MessagesSquare from "lucide-react/icons/messages-square";
import SquarePen from "lucide-react/icons/square-pen";
import { useState, type ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { ChoiceState } from "../../components/feedback/EmptyState.tsx";
import { ChoiceList } from "../../components/forms/Combobox.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../components/overlays/Popover.tsx";
import type { AsyncState } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { MessagesFrame, type MessagesTab } from "../MessagesFrame.tsx";
import { RoomDialog, useDirectoryChoices } from "./RoomDialog.tsx";
import { RoomList, type FoundRooms } from "./RoomList.tsx";
import { RoomView } from "./RoomView.tsx";
import { participantKey, useRoomsScreen } from "./screen.ts";
import { useOpenDirectChat } from "./useOpenDirectChat.ts";

/** What the page's route says. */
export interface GroupChatRoute {
  /**
   * Undefined means that no room is open, and the page then shows the hint in place of a
   * conversation.
   */
  readonly roomId: string | undefined;
  readonly beforeSequence: number | undefined;
  readonly searchQuery: string;
  readonly kind: RoomKind;
}

interface ProductGroupChatPageProps {
  readonly route: GroupChatRoute;
  readonly rooms: AsyncState<FoundRooms>;
  /** Unread messages by tab. */
  readonly counts: Partial<Record<MessagesTab, number>>;
  readonly onSearch: (query: string) => void;
  readonly onTabChange: (tab: MessagesTab) => void;
}

/**
 * Wraps the given trigger in a popover that lists whom one can talk to. The page uses it twice, as
 * an icon above the list and as a button within it, and each use has its own open state.
 * `useDirectoryChoices` is a hook although it is called within the JSX, so that call must not
 * become conditional.
 */
function NewDirectChat({ trigger }: { readonly trigger: ReactNode }) {
  const t = useTranslate();
  const { directory, viewer } = useRoomsScreen();
  const open = useOpenDirectChat();
  const [isOpen, setOpen] = useState(false);
  // Leaves out the viewer and the orchestrations. While the directory has not arrived the list is
  // empty, and `loading` tells that apart from a directory without anybody to choose.
  const entries = (directory.data?.directory ?? []).filter(
    ({ id, type }) => id !== viewer.id && type !== "ORCHESTRATION",
  );
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger>{trigger}</PopoverTrigger>
      <PopoverContent aria-label={t("groupChat.direct.start")} className="flex w-80 flex-col p-0">
        <ChoiceList
          choices={useDirectoryChoices(entries)}
          selected={[]}
          loading={directory.isPending}
          emptyText={t("groupChat.direct.nobody")}
          onPick={(key) => {
            // The list hands back only a key, so the entry is looked up by the same
            // `participantKey` that made the key. If it is no longer among the entries, the
            // popover just closes.
            const entry = entries.find((each) => participantKey(each) === key);
            if (entry) open(entry);
            setOpen(false);
          }}
        />
      </PopoverContent>
    </Popover>
  );
}

/** A day's talk in one place: groups, people, and workers on a tab of their own. */
export function ProductGroupChatPage(props: ProductGroupChatPageProps) {
  const { route, rooms, counts, onSearch, onTabChange } = props;
  const t = useTranslate();
  const { openRoom, workspace } = useRoomsScreen();
  const { roomId, beforeSequence, searchQuery, kind } = route;
  const [isCreating, setCreating] = useState(false);
  // Keeps the room along with the sequence, because the route can change without passing through
  // the list. With room "a" and sequence 40 stored, a route to room "b" gets no focus at all,
  // where a bare 40 would point at an unrelated message.
  const [focused, setFocused] = useState<{ readonly roomId: string; readonly sequence: number }>();
  const canWrite = workspace.role !== "VIEWER";
  const create = () => setCreating(true);
  const isGroup = kind === "GROUP";
  return (
    <MessagesFrame
      tab={kind}
      onTabChange={onTabChange}
      counts={counts}
      isOpen={roomId !== undefined}
      action={
        canWrite &&
        (isGroup ? (
          <IconButton icon={SquarePen} label={t("groupChat.room.create")} onClick={create} />
        ) : (
          <NewDirectChat trigger={<IconButton icon={SquarePen} label={t("groupChat.direct.start")} />} />
        ))
      }
      list={
        <RoomList
          rooms={rooms}
          kind={kind}
          activeId={roomId}
          searchQuery={searchQuery}
          onSearch={onSearch}
          onOpen={(id) => {
            // Opening a room from the list itself must forget an earlier search result, or the
            // same room would still be given the old message to focus.
            setFocused(undefined);
            openRoom(id, kind);
          }}
          onOpenMessage={(id, sequence) => {
            // A new object is stored on each pick, along with the room it belongs to. The
            // comparison with `roomId` further down lets it take effect only once the route shows
            // that room.
            setFocused({ roomId: id, sequence });
            openRoom(id, kind);
          }}
          start={
            canWrite &&
            (isGroup ? (
              <Button onClick={create}>{t("groupChat.room.create")}</Button>
            ) : (
              <NewDirectChat trigger={<Button>{t("groupChat.direct.start")}</Button>} />
            ))
          }
        />
      }
    >
      {roomId === undefined ? (
        <ChoiceState
          icon={MessagesSquare}
          title={t("groupChat.empty.start")}
          description={!isGroup && t("groupChat.empty.directHint")}
        />
      ) : (
        <RoomView
          key={roomId}
          roomId={roomId}
          beforeSequence={beforeSequence}
          focusedSequence={focused?.roomId === roomId ? focused.sequence : undefined}
        />
      )}
      {isCreating && (
        <RoomDialog onSaved={(id) => openRoom(id, "GROUP")} onClose={() => setCreating(false)} />
      )}
    </MessagesFrame>
  );
}
