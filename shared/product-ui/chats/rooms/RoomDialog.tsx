/*
 * Creates a group or edits an existing one, in the same form. The presence of `room` decides
 * which: it fills the fields, hides the invitations and picks the way of saving. Editing goes
 * through `useSharedEdit`, which is given the original, the edited fields and a way to load the
 * current state. Creating takes several calls, first for the room and then for each person
 * invited, and remembers its progress so that a retry can go on from there. The choices for people
 * and coordinators are also built here, and other pickers can use them.
 */
import {
  COORDINATOR_TYPES,
  INVOCATION_POLICIES,
  MAX_ROOM_DESCRIPTION_LENGTH,
  MAX_ROOM_TITLE_LENGTH,
  ROOM_VISIBILITIES,
  type GroupChatRoom,
  type GroupChatRoomInput,
  type ParticipantTarget,
} from "@corvane/client-sdk/groupChats/records.ts";
import type { MessageDirectoryEntry } from "@corvane/client-sdk/groupChats/views.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { useRef, useState } from "react";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { chatErrors } from "../errors.ts";
import { DirectoryAvatar } from "./avatars.tsx";
import { CHAT_LISTS, participantKey, useRoomsScreen } from "./screen.ts";

/**
 * Only entries of certain types can coordinate a group, and the list of those types comes from the
 * SDK.
 */
const isCoordinator = (entry: MessageDirectoryEntry) => isOneOf(entry.type, COORDINATOR_TYPES);

/**
 * Turns directory entries into choices for a picker. It is a hook, because it translates the group
 * headings, so call it unconditionally. The value is the `participantKey`, by which callers find
 * the entry again.
 */
export function useDirectoryChoices(entries: readonly MessageDirectoryEntry[]) {
  const t = useTranslate();
  return entries.map((entry) => ({
    value: participantKey(entry),
    label: entry.label,
    description: entry.roleTitle,
    icon: <DirectoryAvatar entry={entry} />,
    group: t(`actorPicker.type.${entry.type}`),
  }));
}

/**
 * Reduces a room to the fields this dialog edits, with the same defaults for a missing room as the
 * states below. The original and the input both pass through it, so they can be compared in one
 * shape. The coordinator is cut down to id and type, so other properties it may carry do not count
 * as a difference.
 */
const fieldsOf = (room: GroupChatRoomInput | undefined) => ({
  title: room?.title ?? "",
  description: room?.description ?? "",
  visibility: room?.visibility ?? "PRIVATE",
  invocationPolicy: room?.invocationPolicy ?? "EXPLICIT_MENTION",
  coordinator: room?.coordinator && { id: room.coordinator.id, type: room.coordinator.type },
});

interface RoomDialogProps {
  /** Undefined for a new one. */
  readonly room?: GroupChatRoom | undefined;
  readonly onSaved: (roomId: string) => void;
  readonly onClose: () => void;
}

/**
 * The states take their values from `room` at the first render only. A room that is refreshed
 * while the dialog is open does not overwrite what the user has typed.
 */
export function RoomDialog({ room, onSaved, onClose }: RoomDialogProps) {
  const t = useTranslate();
  const { api, directory, viewer } = useRoomsScreen();
  const [title, setTitle] = useState(room?.title ?? "");
  const [description, setDescription] = useState(room?.description ?? "");
  const [visibility, setVisibility] = useState(room?.visibility ?? "PRIVATE");
  const [invocationPolicy, setPolicy] = useState(room?.invocationPolicy ?? "EXPLICIT_MENTION");
  // Kept as a key, as that is what the combobox works with. The entry itself is looked up at each
  // render.
  const [coordinatorKey, setCoordinator] = useState(room?.coordinator && participantKey(room.coordinator));
  const [invited, setInvited] = useState<readonly string[]>([]);
  // Outlives a failed save as long as the dialog stays mounted. A ref is changed at once, with no
  // render needed before the next attempt can read it.
  const createdId = useRef<string>(undefined);
  // Ids that have been added already. If "a" succeeds and "b" fails, the next attempt skips "a"
  // and goes on with "b".
  const added = useRef(new Set<string>());
  // The viewer can be neither invited nor chosen as coordinator here. Until the directory arrives
  // the list is empty, so `find` yields nothing either.
  const entries = (directory.data?.directory ?? []).filter(({ id }) => id !== viewer.id);
  const find = (key: string | undefined) => entries.find((entry) => participantKey(entry) === key);
  // Just one policy does without a coordinator. Under the others the form cannot be submitted
  // until the chosen key is found in the directory, which also holds while that is still loading.
  const needsCoordinator = invocationPolicy !== "EXPLICIT_MENTION";
  const coordinator = find(coordinatorKey);

  // Rebuilt at each render from the states. The coordinator is included only if the policy calls
  // for one, yet its key stays in the state, so switching the policy back brings the earlier
  // choice up again.
  const input: GroupChatRoomInput = {
    title: title.trim(),
    description: trimText(description),
    visibility,
    kind: "GROUP",
    invocationPolicy,
    ...(needsCoordinator &&
      coordinator && {
        coordinator: { id: coordinator.id, type: coordinator.type } as ParticipantTarget<never>,
      }),
  };
  const write = useSharedEdit<GroupChatRoomInput | undefined, ReturnType<typeof fieldsOf>>(
    room,
    fieldsOf(input),
    {
      fieldsOf,
      // Fetches the room as it stands now. There is nothing to fetch for a new one, and `save`
      // does not use `write` in that case.
      load: async () => room && (await api.getRoom(room.id)).room,
      labels: {
        title: t("groupChat.room.title"),
        description: t("common.description"),
        visibility: [t("groupChat.room.visibility"), (value) => t(`groupChat.visibility.${value}`)],
        invocationPolicy: [t("groupChat.room.answers"), (value) => t(`groupChat.policy.${value}`)],
        coordinator: [
          t("groupChat.room.coordinator"),
          (value) => (value && find(participantKey(value))?.label) ?? "",
        ],
      },
    },
  );

  async function save(): Promise<string> {
    if (room) {
      // `standing` goes through `fieldsOf` as well, so the API gets the new fields and the ones
      // they are based on in the same form.
      await write((fields, standing) => api.updateRoom(room.id, fields, fieldsOf(standing)));
      return room.id;
    }
    // After a failure the room is there: another try goes on with those who are still missing.
    const roomId = (createdId.current ??= (await api.createRoom(input)).id);
    // One after the other, so a failure stops the loop with the earlier ones already noted.
    for (const key of invited) {
      const { id } = find(key) ?? {};
      // An entry that has left the directory since it was picked has no id and is passed over.
      if (id === undefined || id === coordinator?.id || added.current.has(id)) continue;
      await api.addParticipant(roomId, id);
      // Noted only after the call has succeeded. Noting it earlier would make a retry skip someone
      // who was never added.
      added.current.add(id);
    }
    return roomId;
  }
  const form = useWriteForm(save, {
    errors: {
      ...chatErrors,
      fallback: room ? "groupChat.action.saveFailed" : "groupChat.action.createFailed",
    },
    invalidates: [CHAT_LISTS],
    successMessage: t(`groupChat.action.${room ? "saved" : "created"}`),
    onClose,
    // Closes first and then reports the id, which the caller may use to open the room.
    onSuccess(roomId) {
      onClose();
      onSaved(roomId);
    },
  });
  const people = useDirectoryChoices(entries);
  // Built even when the field is hidden, since a hook must not depend on the policy that is
  // chosen.
  const coordinators = useDirectoryChoices(entries.filter(isCoordinator));
  return (
    <FormDialog
      {...form}
      title={t(room ? "groupChat.room.edit" : "groupChat.room.create")}
      submitLabel={t(room ? "common.save" : "common.create")}
      submitDisabled={title.trim() === "" || (needsCoordinator && !coordinator)}
    >
      <Field label={t("groupChat.room.title")}>
        <Input autoFocus value={title} maxLength={MAX_ROOM_TITLE_LENGTH} onValueChange={setTitle} />
      </Field>
      {!room && (
        <Field label={t("groupChat.room.participants")}>
          <Combobox
            multiple
            choices={people}
            loading={directory.isPending}
            value={invited}
            placeholder={t("groupChat.room.participantsHint")}
            onValueChange={setInvited}
          />
        </Field>
      )}
      <Field label={t("common.description")}>
        <Textarea
          rows={2}
          value={description}
          maxLength={MAX_ROOM_DESCRIPTION_LENGTH}
          onValueChange={setDescription}
        />
      </Field>
      <Field
        label={t("groupChat.room.visibility")}
        description={t(`groupChat.visibility.${visibility}.hint`)}
      >
        <Select
          value={visibility}
          onValueChange={setVisibility}
          choices={ROOM_VISIBILITIES.map((value) => ({ value, label: t(`groupChat.visibility.${value}`) }))}
        />
      </Field>
      <Field label={t("groupChat.room.answers")} description={t(`groupChat.policy.${invocationPolicy}.hint`)}>
        <Select
          value={invocationPolicy}
          onValueChange={setPolicy}
          choices={INVOCATION_POLICIES.map((value) => ({ value, label: t(`groupChat.policy.${value}`) }))}
        />
      </Field>
      {needsCoordinator && (
        <Field label={t("groupChat.room.coordinator")}>
          <Combobox choices={coordinators} value={coordinatorKey} onValueChange={setCoordinator} />
        </Field>
      )}
    </FormDialog>
  );
}
