/*
 * Shows what is known about the open room in a panel beside its conversation, and lets its user
 * change parts of it. All of it is read from `view`, which the caller owns. Members, announcement
 * and outside chats report their changes through one `refresh`, which reloads the timeline,
 * whereas the viewer's own name saves itself. What is offered depends on the role: owners and
 * admins may edit the announcement and see the outside chats, and anyone with a role in the room
 * can set a name for it.
 */
import { MAX_ROOM_NICKNAME_LENGTH } from "@corvane/client-sdk/groupChats/records.ts";
import type { GroupChatWorkspaceView } from "@corvane/client-sdk/groupChats/views.ts";
import Pencil from "lucide-react/icons/pencil";
import X from "lucide-react/icons/x";
import { useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { SavedInput } from "../../components/forms/savedOnLeaving.tsx";
import { LiteralText } from "../../components/text/LiteralText.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { chatErrors } from "../errors.ts";
import { MessageFiles } from "../messages/MessageFiles.tsx";
import { MessageText } from "../messages/MessageText.tsx";
import { AnnouncementDialog } from "./AnnouncementDialog.tsx";
import { DetailsSection } from "./DetailsSection.tsx";
import { OutsideChats } from "./OutsideChats.tsx";
import { RoomMembers } from "./RoomMembers.tsx";
import { useRoomsScreen } from "./screen.ts";
import type { RoomTimeline } from "./useRoomTimeline.ts";

/**
 * The viewer's name in this one room, saved through the preferences without a submit button. The
 * panel gives it the room's id as its key, so that on a change of room the input is built anew and
 * no text typed for one room is carried into the next.
 */
function OwnName({ roomId, nickname }: { readonly roomId: string; readonly nickname: string }) {
  const t = useTranslate();
  const { api } = useRoomsScreen();
  // Sends the nickname alone, so this call names no other preference. An emptied input is passed
  // on as "" like any other text.
  const save = useMutation((text: string) => api.updatePreference(roomId, { nickname: text }), {
    errors: { ...chatErrors, fallback: "groupChat.preference.updateFailed" },
    successMessage: t("groupChat.preference.updated"),
    concurrent: true,
  });
  return (
    <SavedInput
      aria-label={t("groupChat.details.ownName")}
      placeholder={t("groupChat.details.ownNameHint")}
      maxLength={MAX_ROOM_NICKNAME_LENGTH}
      value={nickname}
      onSave={save.run}
    />
  );
}

interface RoomDetailsProps {
  readonly view: GroupChatWorkspaceView;
  readonly timeline: RoomTimeline;
  readonly onClose: () => void;
}

/** Beside the conversation: what the room is, and who is in it. */
export function RoomDetails({ view, timeline, onClose }: RoomDetailsProps) {
  const t = useTranslate();
  const format = useFormat();
  // The dialog is mounted only while this is true, so its state does not outlast a closing.
  const [isAnnouncing, setAnnouncing] = useState(false);
  const { activeRoom: room, announcement, participants } = view;
  // Without an active room there is nothing to describe. The return has to stay below the hooks
  // above, which must run in the same order at each render.
  if (!room) return undefined;
  // Also decides whether an empty announcement is shown: a manager sees the section with "none"
  // and a pencil to write one, while others see no section until there is an announcement.
  const isManager = room.currentRole === "OWNER" || room.currentRole === "ADMIN";
  // Drops the promise, so those who call it neither wait for the new view nor learn of a failure.
  const refresh = () => void timeline.refresh();
  // The room holds only the coordinator's id, so the label is looked up among the participants. If
  // it is not found there, the line with the name is left out and the policy stands alone.
  const coordinator = participants.find(({ targetId }) => targetId === room.coordinator?.id)?.label;
  return (
    <>
      <div className="flex h-13 shrink-0 items-center justify-between border-b border-line pr-3 pl-4">
        <h2 className="font-semibold">{t("groupChat.details.title")}</h2>
        <IconButton icon={X} label={t("common.close")} onClick={onClose} />
      </div>
      <div className="flex min-h-0 grow flex-col gap-5 overflow-y-auto px-4 py-3">
        {room.description && <LiteralText text={room.description} className="text-muted" />}
        {(announcement || isManager) && (
          <DetailsSection
            title={t("groupChat.announcement.title")}
            action={
              isManager && (
                <IconButton
                  size="compact"
                  icon={Pencil}
                  label={t("groupChat.announcement.edit")}
                  onClick={() => setAnnouncing(true)}
                />
              )
            }
          >
            {announcement ? (
              <>
                <MessageText text={announcement.content} kind="literal" />
                <MessageFiles files={announcement.attachments} />
                <p className="mt-1 text-xs text-muted">
                  <bdi>{announcement.publisherName}</bdi> · {format.dateTime(announcement.publishedAt)}
                </p>
              </>
            ) : (
              <p className="text-sm text-muted">{t("common.none")}</p>
            )}
          </DetailsSection>
        )}
        <RoomMembers view={view} roomId={room.id} onSaved={refresh} />
        <DetailsSection title={t("groupChat.room.answers")}>
          <p>{t(`groupChat.policy.${room.invocationPolicy}`)}</p>
          {coordinator && <p className="text-sm text-muted">{coordinator}</p>}
        </DetailsSection>
        {room.currentRole !== undefined && (
          <DetailsSection title={t("groupChat.details.ownName")}>
            <OwnName key={room.id} roomId={room.id} nickname={room.preference.nickname} />
          </DetailsSection>
        )}
        {isManager && <OutsideChats roomId={room.id} bindings={view.externalBindings} onSaved={refresh} />}
      </div>
      {isAnnouncing && (
        <AnnouncementDialog
          roomId={room.id}
          announcement={announcement}
          onSaved={refresh}
          onClose={() => setAnnouncing(false)}
        />
      )}
    </>
  );
}
