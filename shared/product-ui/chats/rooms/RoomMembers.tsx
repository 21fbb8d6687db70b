/*
 * Shows who takes part in a room and lets the viewer add, remove, promote, demote or write to
 * them. The rows come straight from the view passed in, and no local copy is kept. A change goes
 * to the API through a mutation, and on success the parent is told through a callback so that it
 * can supply a fresh view. Leaving the room is the exception: it uses the same removal call but
 * closes the room instead. What a row's menu offers depends on the viewer's role, the row's role
 * and whether the row is the viewer.
 */
import type { GroupChatWorkspaceView, ShownParticipant } from "@corvane/client-sdk/groupChats/views.ts";
import MessageSquare from "lucide-react/icons/message-square";
import ShieldCheck from "lucide-react/icons/shield-check";
import ShieldOff from "lucide-react/icons/shield-off";
import UserMinus from "lucide-react/icons/user-minus";
import UserPlus from "lucide-react/icons/user-plus";
import { useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { ChoiceList } from "../../components/forms/Combobox.tsx";
import { VirtualList } from "../../components/lists/VirtualList.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../components/overlays/Popover.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { chatErrors } from "../errors.ts";
import { DirectoryAvatar } from "./avatars.tsx";
import { DetailsSection } from "./DetailsSection.tsx";
import { useDirectoryChoices } from "./RoomDialog.tsx";
import { participantKey, useRoomsScreen } from "./screen.ts";
import { useOpenDirectChat } from "./useOpenDirectChat.ts";

interface RoomMembersProps {
  readonly view: GroupChatWorkspaceView;
  readonly roomId: string;
  readonly onSaved: () => void;
}

function AddParticipant({ view, roomId, onSaved }: RoomMembersProps) {
  const t = useTranslate();
  const { api, directory } = useRoomsScreen();
  const [isOpen, setOpen] = useState(false);
  // A participant's targetId is what corresponds to a directory entry's id; the participant's own
  // id is a different value. Comparing the wrong one would offer people who are already in the
  // room.
  const taken = new Set(view.participants.map(({ targetId }) => targetId));
  const entries = (directory.data?.directory ?? []).filter(({ id }) => !taken.has(id));
  const add = useMutation(
    async (key: string) => {
      // The choice list hands back a key, not an entry, so the entry is looked up again. If none
      // matches, no request is sent and the result is undefined.
      const entry = entries.find((each) => participantKey(each) === key);
      if (entry) await api.addParticipant(roomId, entry.id);
      return entry?.type;
    },
    {
      errors: { ...chatErrors, fallback: "groupChat.action.participantAddFailed" },
      concurrent: true,
      // An undefined type means that nothing was added, so the toast is skipped, yet the parent is
      // still told.
      onSuccess(type) {
        if (type)
          productToast.success(
            t("groupChat.action.participantAdded", { type: t(`groupChat.participant.type.${type}`) }),
          );
        onSaved();
      },
    },
  );
  // Picking doesn't close the popover, so several participants can be added in a row. Since the
  // mutation allows concurrent runs, the check of pendingInputs is what keeps a second click on
  // the same choice from sending a second request.
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger>
        <IconButton size="compact" icon={UserPlus} label={t("groupChat.members.add")} />
      </PopoverTrigger>
      <PopoverContent align="end" aria-label={t("groupChat.members.add")} className="flex w-72 flex-col p-0">
        {view.activeRoom?.visibility === "PRIVATE" && (
          <p className="px-3 pt-3 text-sm text-muted">{t("groupChat.members.addHint")}</p>
        )}
        <ChoiceList
          choices={useDirectoryChoices(entries)}
          selected={[]}
          loading={directory.isPending || add.isPending}
          onPick={(key) => add.pendingInputs.includes(key) || add.mutate(key)}
        />
      </PopoverContent>
    </Popover>
  );
}

export function RoomMembers(props: RoomMembersProps) {
  const { view, roomId, onSaved } = props;
  const t = useTranslate();
  const { api, viewer, openRoom } = useRoomsScreen();
  const confirm = useConfirm();
  const openDirectChat = useOpenDirectChat();
  // A viewer without a role in the room has an undefined currentRole and so counts as no manager.
  const isManager = view.currentRole === "OWNER" || view.currentRole === "ADMIN";
  // Removal takes the participant's own id, whereas the role change below takes the targetId. The
  // two must not be swapped.
  const remove = useMutation(({ id }: ShownParticipant) => api.removeParticipant(roomId, id), {
    errors: { ...chatErrors, fallback: "groupChat.action.participantRemoveFailed" },
    successMessage: t("groupChat.action.participantRemoved"),
    concurrent: true,
    // After leaving, the viewer has no place in this room, so it is closed rather than refreshed.
    onSuccess: (_result, { targetId }) => (targetId === viewer.id ? openRoom(undefined) : onSaved()),
  });
  // Whatever isn't ADMIN is sent as MEMBER, so this call can't hand out ownership.
  const changeRole = useMutation(
    ({ targetId, role }: Pick<ShownParticipant, "targetId" | "role">) =>
      api.updateParticipantRole(roomId, targetId, role === "ADMIN" ? "ADMIN" : "MEMBER"),
    {
      errors: { ...chatErrors, fallback: "groupChat.admin.updateFailed" },
      concurrent: true,
      onSuccess(_result, { role }) {
        productToast.success(t(`groupChat.admin.${role === "ADMIN" ? "promoted" : "demoted"}`));
        onSaved();
      },
    },
  );

  // Serves both leaving and removing someone else; only the wording differs. Nothing is sent
  // unless the dialog is confirmed.
  async function askToRemove(participant: ShownParticipant) {
    const isSelf = participant.targetId === viewer.id;
    const isConfirmed = await confirm({
      title: isSelf
        ? t("groupChat.members.leaveTitle", { name: view.activeRoom?.title ?? "" })
        : t("groupChat.members.removeTitle", { name: participant.label }),
      confirmLabel: t(isSelf ? "groupChat.members.leave" : "common.remove"),
      dangerous: true,
    });
    if (isConfirmed) remove.mutate(participant);
  }

  // Adding is offered to anyone with a role in the room, not only to managers.
  return (
    <DetailsSection
      title={t("groupChat.members.title", { count: view.participants.length })}
      action={view.currentRole !== undefined && <AddParticipant {...props} />}
    >
      <VirtualList
        aria-label={t("groupChat.members.title", { count: view.participants.length })}
        items={view.participants}
        itemKey={({ id }) => id}
        className="-mx-2 max-h-96"
      >
        {(participant) => {
          // From here on id means the targetId, which is what the viewer, the avatar and direct
          // chats are matched by. The removal needs the participant's own id, so it gets the whole
          // participant instead.
          const { targetId: id, type, label, role, avatarObjectId } = participant;
          const isSelf = id === viewer.id;
          const isMember = type === "MEMBER";
          // An owner can be neither removed nor leave from here. A plain member sees the entry on
          // their own row only, while an admin sees it on each row but the owner's, other admins
          // included.
          const canRemove = role !== "OWNER" && (isSelf || isManager);
          // The caption shows a role other than MEMBER by name. For the MEMBER role it names the
          // participant's type, and stays blank when that type is MEMBER as well.
          return (
            <div className="flex h-9 items-center gap-2 rounded-md px-2 hover:bg-fill/60">
              <DirectoryAvatar entry={{ id, type, label, avatarObjectId }} />
              <bdi className="min-w-0 truncate">{label}</bdi>
              <span className="grow truncate text-sm text-muted">
                {role === "MEMBER"
                  ? !isMember && t(`groupChat.participant.type.${type}`)
                  : t(`groupChat.role.${role}`)}
              </span>
              {(canRemove || !isSelf) && (
                <ActionMenu label={t("groupChat.members.actions", { name: label })}>
                  {!isSelf && type !== "ORCHESTRATION" && (
                    <DropdownMenuItem
                      icon={MessageSquare}
                      onSelect={() => openDirectChat({ id, type, label })}
                    >
                      {t("groupChat.members.write")}
                    </DropdownMenuItem>
                  )}
                  {isManager && isMember && !isSelf && role !== "OWNER" && (
                    <DropdownMenuItem
                      icon={role === "ADMIN" ? ShieldOff : ShieldCheck}
                      onSelect={() =>
                        changeRole.mutate({ targetId: id, role: role === "ADMIN" ? "MEMBER" : "ADMIN" })
                      }
                    >
                      {t(`groupChat.admin.${role === "ADMIN" ? "demote" : "promote"}`)}
                    </DropdownMenuItem>
                  )}
                  {canRemove && (
                    <DropdownMenuItem
                      icon={UserMinus}
                      dangerous
                      onSelect={() => void askToRemove(participant)}
                    >
                      {t(isSelf ? "groupChat.members.leave" : "groupChat.members.remove")}
                    </DropdownMenuItem>
                  )}
                </ActionMenu>
              )}
            </div>
          );
        }}
      </VirtualList>
    </DetailsSection>
  );
}
