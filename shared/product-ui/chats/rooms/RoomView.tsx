/*
 * Shows one open room: a header with its actions, a strip for the announcement and the pinned
 * message, the conversation, and a side panel for details or search. A single timeline object
 * feeds it all; this component subscribes to the timeline's view and passes the timeline on to the
 * conversation and the details. Jumps to a message, whether from the pinned strip, the search
 * panel or the focused sequence, go through the conversation's ref. Changes to preferences or to
 * the room end in a refresh of the timeline, while deletion closes the room.
 */
import { isComposing } from "../../components/forms/composition.ts";
import { shortcutKey } from "@corvane/localization/keyboard.ts";
import ArrowLeft from "lucide-react/icons/arrow-left";
import BellOff from "lucide-react/icons/bell-off";
import Bell from "lucide-react/icons/bell";
import Handshake from "lucide-react/icons/handshake";
import Megaphone from "lucide-react/icons/megaphone";
import Pencil from "lucide-react/icons/pencil";
import Pin from "lucide-react/icons/pin";
import PinOff from "lucide-react/icons/pin-off";
import Search from "lucide-react/icons/search";
import Trash2 from "lucide-react/icons/trash-2";
import Users from "lucide-react/icons/users";
import { useRef, useState, useSyncExternalStore } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem, DropdownMenuSeparator } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { Tooltip } from "../../components/overlays/Tooltip.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import type { ConversationHandle } from "../ConversationView.tsx";
import { chatErrors } from "../errors.ts";
import { quotedText } from "../messages/MessageRow.tsx";
import { CollaborationDialog, type CollaborationGoal } from "./CollaborationDialog.tsx";
import { MessageSearch } from "./MessageSearch.tsx";
import { RoomConversation } from "./RoomConversation.tsx";
import { RoomDetails } from "./RoomDetails.tsx";
import { RoomDialog } from "./RoomDialog.tsx";
import { CHAT_LISTS, useRoomsScreen } from "./screen.ts";
import { useRoomTimeline } from "./useRoomTimeline.ts";
import { useOncePer } from "../../data/useOncePer.ts";

/**
 * The key matters because the open panel, the edit dialog and the collaboration goal are local
 * state. Without a new key they would carry over from one room to the next.
 */
export interface RoomViewProps {
  /** Give each room its own `key`. */
  readonly roomId: string;
  /** Opens what stands before this sequence. */
  readonly beforeSequence?: number | undefined;
  /** A message that was looked for. */
  readonly focusedSequence?: number | undefined;
}

/** An open room on the messages page. */
export function RoomView({ roomId, beforeSequence, focusedSequence }: RoomViewProps) {
  const t = useTranslate();
  const format = useFormat();
  const { api, openRoom, workspace } = useRoomsScreen();
  const timeline = useRoomTimeline(roomId, beforeSequence);
  // Only the view part of the snapshot is read. React compares it by identity, so a timeline
  // change that leaves the same view object doesn't redraw the header and panels.
  const view = useSyncExternalStore(timeline.subscribe, () => timeline.getSnapshot().view);
  // Null until the conversation has mounted, hence the optional calls wherever it is used.
  const conversation = useRef<Pick<ConversationHandle, "reveal">>(null);
  // One value for both panels, so opening one replaces the other; undefined means that none is
  // open.
  const [panel, setPanel] = useState<"details" | "search">();
  const [isEditing, setEditing] = useState(false);
  // Undefined keeps the dialog closed. The menu opens it with an empty prompt, and the
  // conversation can open it with a goal of its own.
  const [goal, setGoal] = useState<CollaborationGoal>();
  const confirmDeletion = useConfirmDeletion();
  const isLoaded = view !== undefined;
  // The sequence is held back until the view has loaded, so the jump isn't used up before there is
  // a conversation to scroll.
  useOncePer(isLoaded ? focusedSequence : undefined, (sequence) => conversation.current?.reveal(sequence));

  const refresh = () => void timeline.refresh();
  // The chat lists show the muted and pinned marks and the room itself, so their queries are
  // marked stale after a preference change or a deletion.
  const rooms = [CHAT_LISTS];
  // A patch carries just the field that changes. Muting sends { muted: true } and leaves pinned
  // out, so it can't overwrite the pin with an outdated value.
  const prefer = useMutation(
    (patch: { readonly muted?: boolean; readonly pinned?: boolean }) => api.updatePreference(roomId, patch),
    {
      errors: { ...chatErrors, fallback: "groupChat.preference.updateFailed" },
      successMessage: t("groupChat.preference.updated"),
      invalidates: rooms,
      onSuccess: refresh,
    },
  );
  // No refresh here, unlike above: the room is gone after success, so the screen moves away from
  // it.
  const remove = useMutation(() => api.deleteRoom(roomId), {
    errors: { ...chatErrors, fallback: "groupChat.action.deleteFailed" },
    successMessage: t("groupChat.action.deleted"),
    invalidates: rooms,
    onSuccess: () => openRoom(undefined),
  });

  // While the view is loading, the empty object makes all three undefined. The header then still
  // draws its back button, but no title or actions.
  const { activeRoom: room, announcement, pinnedMessage } = view ?? {};
  const isGroup = room?.kind === "GROUP";
  // Managers may edit a group. Deletion is narrower and checks for OWNER on its own.
  const isManager = room?.currentRole === "OWNER" || room?.currentRole === "ADMIN";
  // With details open, choosing details again closes the panel, while choosing search switches to
  // it.
  const toggle = (next: NonNullable<typeof panel>) => setPanel(panel === next ? undefined : next);
  // The side panel needs both the view and its active room. It lies over the conversation in
  // narrow containers and takes its own column from 1400 px, where the static position applies.
  // The back button is hidden from 640 px; it passes the room's kind along when closing the room.
  // The actions menu is there only for viewers with a role in the room, and starting a
  // collaboration also requires a group and a workspace role other than VIEWER.
  return (
    <div
      className="relative flex min-h-0 grow"
      onKeyDown={(event) => {
        // Keys pressed while an input method is composing belong to it. Otherwise an Escape meant
        // to drop a half-typed word would close the panel too.
        if (isComposing(event)) return;
        if ((event.ctrlKey || event.metaKey) && shortcutKey(event) === "f") {
          // Keeps the browser's own find bar from opening on Ctrl+F or Cmd+F.
          event.preventDefault();
          // Sets the panel rather than toggling it, so pressing the shortcut again leaves the
          // search open.
          setPanel("search");
        } else if (event.key === "Escape" && panel) setPanel(undefined);
      }}
    >
      <div className="flex min-w-0 grow flex-col">
        <header className="flex h-13 shrink-0 items-center gap-1 border-b border-line pr-4 pl-6">
          <IconButton
            icon={ArrowLeft}
            label={t("common.back")}
            className="-ml-3 @min-[640px]/chats:hidden"
            onClick={() => openRoom(undefined, room?.kind)}
          />
          <h2 className="min-w-0 truncate font-semibold">
            <bdi>{room?.title}</bdi>
          </h2>
          {room?.preference.muted && decorativeIcon(BellOff, "ml-1 size-3.5 text-muted")}
          <div className="grow" />
          {room && (
            <>
              {isGroup && (
                <Tooltip content={t("groupChat.details.title")}>
                  <Button
                    tone="ghost"
                    icon={Users}
                    aria-label={t("groupChat.details.open", { count: room.participantCount })}
                    aria-pressed={panel === "details"}
                    className="text-muted tabular-nums hover:text-ink"
                    onClick={() => toggle("details")}
                  >
                    {format.number(room.participantCount)}
                  </Button>
                </Tooltip>
              )}
              <IconButton
                icon={Search}
                label={t("groupChat.search.inRoom")}
                aria-pressed={panel === "search"}
                onClick={() => toggle("search")}
              />
              {room.currentRole !== undefined && (
                <ActionMenu size="default">
                  <DropdownMenuItem
                    icon={room.preference.muted ? Bell : BellOff}
                    onSelect={() => prefer.mutate({ muted: !room.preference.muted })}
                  >
                    {t(`groupChat.preference.${room.preference.muted ? "unmute" : "mute"}`)}
                  </DropdownMenuItem>
                  <DropdownMenuItem
                    icon={room.preference.pinned ? PinOff : Pin}
                    onSelect={() => prefer.mutate({ pinned: !room.preference.pinned })}
                  >
                    {t(`groupChat.preference.${room.preference.pinned ? "unpin" : "pin"}`)}
                  </DropdownMenuItem>
                  {isGroup && workspace.role !== "VIEWER" && (
                    <DropdownMenuItem icon={Handshake} onSelect={() => setGoal({ prompt: "" })}>
                      {t("groupChat.collaboration.title")}
                    </DropdownMenuItem>
                  )}
                  {isGroup && isManager && (
                    <DropdownMenuItem icon={Pencil} onSelect={() => setEditing(true)}>
                      {t("groupChat.room.edit")}
                    </DropdownMenuItem>
                  )}
                  {room.currentRole === "OWNER" && (
                    <>
                      <DropdownMenuSeparator />
                      <DropdownMenuItem
                        icon={Trash2}
                        dangerous
                        onSelect={() =>
                          void confirmDeletion(t("groupChat.room.deleteTitle", { name: room.title })).then(
                            (isConfirmed) => isConfirmed && remove.mutate(),
                          )
                        }
                      >
                        {t("groupChat.room.delete")}
                      </DropdownMenuItem>
                    </>
                  )}
                </ActionMenu>
              )}
            </>
          )}
        </header>
        {(announcement || pinnedMessage) && (
          <div className="flex h-10 shrink-0 items-center gap-4 border-b border-line px-6 text-sm">
            {announcement && (
              <button
                type="button"
                className="flex min-w-0 shrink items-center gap-2 hover:text-accent-ink"
                onClick={() => setPanel("details")}
              >
                <Megaphone aria-hidden="true" className="size-4 shrink-0 text-accent-ink" />
                <span className="truncate">{announcement.content}</span>
              </button>
            )}
            {announcement && pinnedMessage && (
              <span aria-hidden="true" className="h-4 w-px shrink-0 bg-line" />
            )}
            {pinnedMessage && (
              <button
                type="button"
                className="flex max-w-1/2 min-w-24 items-center gap-2 text-muted hover:text-ink"
                onClick={() => conversation.current?.reveal(pinnedMessage.sequence)}
              >
                <Pin aria-hidden="true" className="size-4 shrink-0" />
                <span className="truncate">{quotedText(pinnedMessage, t)}</span>
              </button>
            )}
          </div>
        )}
        <RoomConversation
          ref={conversation}
          roomId={roomId}
          timeline={timeline}
          view={view}
          onContinueGoal={setGoal}
        />
      </div>
      {panel && view && room && (
        <aside className="absolute inset-y-0 right-0 z-20 flex w-70 max-w-full flex-col overflow-hidden border-l border-line bg-surface shadow-overlay @min-[1400px]/chats:static @min-[1400px]/chats:shrink-0 @min-[1400px]/chats:shadow-none">
          {panel === "details" ? (
            <RoomDetails view={view} timeline={timeline} onClose={() => setPanel(undefined)} />
          ) : (
            <MessageSearch
              roomId={roomId}
              onOpen={(sequence) => conversation.current?.reveal(sequence)}
              onClose={() => setPanel(undefined)}
            />
          )}
        </aside>
      )}
      {goal && view && (
        <CollaborationDialog roomId={roomId} view={view} goal={goal} onClose={() => setGoal(undefined)} />
      )}
      {isEditing && room && <RoomDialog room={room} onSaved={refresh} onClose={() => setEditing(false)} />}
    </div>
  );
}
