/*
 * Lets the user pick chats and participants and send something to all of them, with an optional
 * note. `RecipientDialog` knows nothing of what is sent: it keeps the selection as string keys,
 * splits them into rooms and recipients, and passes these to the caller's `submit`.
 * `ForwardDialog` uses it to forward chat messages. Selections beyond the limit are kept but can't
 * be sent until enough are removed.
 */
import { MAX_FORWARD_NOTE_LENGTH, MAX_FORWARD_TARGETS } from "@corvane/client-sdk/groupChats/selections.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { PARTICIPANT_TYPES } from "@corvane/client-sdk/groupChats/records.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { useState, type ReactNode } from "react";
import { ChoiceList } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { chatErrors } from "../errors.ts";
import type { ChatMessage } from "../types.ts";
import { DirectoryAvatar, RoomAvatar } from "./avatars.tsx";
import { CHAT_LISTS, participantKey, useRoomsScreen } from "./screen.ts";

export interface Recipients {
  readonly roomIds: string[];
  readonly recipients: { id: string; type: (typeof PARTICIPANT_TYPES)[number] }[];
}

/**
 * Marks the keys of rooms, so that rooms and participants can share one flat list of choices.
 */
const ROOM = "ROOM:";

/**
 * Undoes the keys: "ROOM:r1" ends up in `roomIds` as "r1", and a key such as "MEMBER:m1" becomes a
 * recipient with that type and id. A key whose type isn't a participant type gives no recipient.
 */
function splitTargets(selected: readonly string[]): Recipients {
  const recipients = selected.flatMap((key) => {
    const [type = "", id = ""] = key.split(":");
    return isOneOf(type, PARTICIPANT_TYPES) ? [{ id, type }] : [];
  });
  return {
    roomIds: selected.filter((key) => key.startsWith(ROOM)).map((key) => key.slice(ROOM.length)),
    recipients,
  };
}

interface RecipientDialogProps {
  readonly title: string;
  readonly submitLabel: string;
  /** More than one message can go as one record. */
  readonly canMerge: boolean;
  /**
   * The note is undefined when it is blank. The mode is "SEPARATE" whenever merging isn't offered.
   */
  readonly submit: (
    recipients: Recipients,
    rest: { readonly note: string | undefined; readonly mode: "SEPARATE" | "MERGED" },
  ) => Promise<unknown>;
  /**
   * Receives the number of chosen targets, rooms and participants together.
   */
  readonly successMessage: (count: number) => string;
  /** What whoever sends it should know of those who get it. */
  readonly warning?: (recipients: Recipients) => ReactNode;
  readonly onDone: () => void;
  readonly onClose: () => void;
}

/** Picks chats, people and workers that something is sent to. */
export function RecipientDialog(props: RecipientDialogProps) {
  const t = useTranslate();
  const { rooms, directory, viewer } = useRoomsScreen();
  // Keys in the order they were picked. The limit and the number on the submit button both count
  // this list.
  const [selected, setSelected] = useState<readonly string[]>([]);
  const [note, setNote] = useState("");
  // Merging is the default where it is possible. The switch is shown only then, so otherwise the
  // mode stays as it starts.
  const [mode, setMode] = useState<"SEPARATE" | "MERGED">(props.canMerge ? "MERGED" : "SEPARATE");
  // After sending, the chat lists are invalidated so that they are loaded again.
  const form = useWriteForm(
    () => props.submit(splitTargets(selected), { note: trimText(note) || undefined, mode }),
    {
      errors: { ...chatErrors, fallback: "groupChat.forward.failed" },
      invalidates: [CHAT_LISTS],
      successMessage: props.successMessage(selected.length),
      onClose: props.onClose,
      onSuccess: props.onDone,
    },
  );
  // Rooms in which the viewer has no role aren't offered.
  const joined = (rooms.data ?? []).filter(({ currentRole }) => currentRole !== undefined);
  // The ids of those with whom a direct chat exists. They are offered as that chat, and a second
  // entry from the directory would let the same person be picked twice.
  const known = new Set(
    joined.flatMap(({ kind, avatarTargets }) => (kind === "DIRECT" ? avatarTargets.map(({ id }) => id) : [])),
  );
  // Chats come first, then the directory without the viewer, orchestrations and those already
  // `known`. Until either has loaded, its part is empty.
  const choices = [
    ...joined.map((room) => ({
      value: `${ROOM}${room.id}`,
      label: room.title,
      icon: <RoomAvatar room={room} className="size-6" />,
      group: t("groupChat.forward.recent"),
    })),
    ...(directory.data?.directory ?? [])
      .filter(({ id, type }) => id !== viewer.id && type !== "ORCHESTRATION" && !known.has(id))
      .map((entry) => ({
        value: participantKey(entry),
        label: entry.label,
        description: entry.roleTitle,
        icon: <DirectoryAvatar entry={entry} />,
        group: t(`actorPicker.type.${entry.type}`),
      })),
  ];
  // Adds a key or removes it if present, so no key occurs twice. It doesn't stop at the limit: a
  // 21st pick over a limit of 20 is kept and reported.
  const toggle = (key: string) =>
    setSelected(selected.includes(key) ? selected.filter((each) => each !== key) : [...selected, key]);
  const limit =
    selected.length > MAX_FORWARD_TARGETS
      ? t("groupChat.forward.limit", { count: MAX_FORWARD_TARGETS })
      : undefined;
  // The limit's message takes precedence over an earlier failure to send. The caller's warning is
  // worked out only for a selection that could be sent.
  return (
    <FormDialog
      {...form}
      error={limit ?? form.error}
      title={props.title}
      submitLabel={selected.length > 0 ? `${props.submitLabel} (${selected.length})` : props.submitLabel}
      submitDisabled={selected.length === 0 || limit !== undefined}
    >
      <div className="mb-4 flex h-80 flex-col overflow-clip rounded-md border border-line [&_[cmdk-list]]:max-h-none [&_[cmdk-list]]:grow [&_[cmdk-root]]:grow">
        <ChoiceList choices={choices} selected={selected} loading={rooms.isPending} onPick={toggle} />
      </div>
      {selected.length > 0 && limit === undefined && props.warning?.(splitTargets(selected))}
      {props.canMerge && (
        <SegmentedControl
          aria-label={t("groupChat.forward.mode")}
          value={mode}
          onValueChange={setMode}
          choices={(["MERGED", "SEPARATE"] as const).map((value) => ({
            value,
            label: t(`groupChat.forward.mode.${value}`),
          }))}
        />
      )}
      <Field label={t("groupChat.forward.note")} className="mt-3">
        <Input value={note} maxLength={MAX_FORWARD_NOTE_LENGTH} onValueChange={setNote} />
      </Field>
    </FormDialog>
  );
}

interface ForwardDialogProps {
  readonly channel: "GROUP" | "DIRECT";
  readonly conversationId: string;
  readonly messages: readonly ChatMessage[];
  readonly onDone: () => void;
  readonly onClose: () => void;
}

/**
 * Forwards the given messages from one conversation. They can be merged only if there are at least
 * two.
 */
export function ForwardDialog({ channel, conversationId, messages, onDone, onClose }: ForwardDialogProps) {
  const t = useTranslate();
  const { api } = useRoomsScreen();
  // A second click, or a retry after a lost response, forwards nothing twice.
  const [requestId] = useState(() => crypto.randomUUID());
  // Keeps the order in which the messages were passed in.
  const messageIds = messages.map(({ id }) => id);
  // Room ids are sent even when empty, whereas `recipients` and `note` are left out of the request
  // if there are none.
  return (
    <RecipientDialog
      title={t("groupChat.forward.title", { count: messages.length })}
      submitLabel={t("groupChat.message.forward")}
      canMerge={messages.length > 1}
      successMessage={(count) => t("groupChat.forward.succeeded", { count })}
      submit={({ roomIds, recipients }, { note, mode }) =>
        api.forwardMessages({
          channel,
          conversationId,
          messageIds,
          requestId,
          mode,
          roomIds,
          ...(recipients.length > 0 && { recipients }),
          ...(note !== undefined && { note }),
        })
      }
      onDone={onDone}
      onClose={onClose}
    />
  );
}
