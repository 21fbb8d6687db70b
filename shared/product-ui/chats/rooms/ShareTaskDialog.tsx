/*
 * Lets a reader pick rooms and people, then sends each of them a message that carries a task's
 * card, with the reader's note after it if there is one. While recipients are being chosen, a
 * query looks for members who can't see the task, and its answer becomes the warning. On submit,
 * people are first turned into direct rooms, and only then are messages sent, room by room.
 */
import { useState } from "react";
import { Alert } from "../../components/feedback/Alert.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { RecipientDialog, type Recipients } from "./ForwardDialog.tsx";
import { CHATS, useRoomsScreen } from "./screen.ts";
import { sharedTaskText, useHiddenFromText } from "./ShareTask.tsx";

interface ShareTaskDialogProps {
  readonly taskId: string;
  readonly onClose: () => void;
}

/** They would get a card that says only that they can't see the task. */
function HiddenFrom({
  taskId,
  recipients: given,
}: Pick<ShareTaskDialogProps, "taskId"> & { readonly recipients: Recipients }) {
  const textOf = useHiddenFromText();
  const { api } = useRoomsScreen();
  // Only members are asked about one by one. Other kinds of recipients fall out of the list here,
  // while rooms go to the query by their ids.
  const { roomIds } = given;
  const memberIds = given.recipients.flatMap(({ type, id }) => (type === "MEMBER" ? id : []));
  const { data: hidden = [] } = useQuery({
    key: [CHATS, "withoutTask", taskId, roomIds, memberIds],
    load: () => api.findMembersWithoutTask(taskId, roomIds, memberIds),
    keepPrevious: true,
  });
  return hidden.length > 0 && <Alert tone="warning">{textOf(hidden)}</Alert>;
}

/** Sends the card of a work item to chats and people. */
export function ShareTaskDialog({ taskId, onClose }: ShareTaskDialogProps) {
  const t = useTranslate();
  const { api, workspace } = useRoomsScreen();
  // After a failure, another try sends nothing twice.
  const [messageIds] = useState(() => new Map<string, string>());
  // The map is changed in place, since nothing shown depends on it. It lasts as long as the dialog
  // is mounted, so a room keeps its id through every submit until then.
  const messageIdFor = (roomId: string) => {
    const id = messageIds.get(roomId) ?? crypto.randomUUID();
    messageIds.set(roomId, id);
    return id;
  };
  return (
    <RecipientDialog
      title={t("groupChat.task.share")}
      submitLabel={t("groupChat.composer.send")}
      canMerge={false}
      warning={(recipients) => <HiddenFrom taskId={taskId} recipients={recipients} />}
      successMessage={(count) => t("groupChat.task.shared", { count })}
      submit={async ({ roomIds, recipients }, { note }) => {
        // If one room can't be opened, this rejects before any message is sent.
        const opened = await Promise.all(
          recipients.map((partner) =>
            api.createRoom({
              title: "-",
              description: "",
              visibility: "PRIVATE",
              kind: "DIRECT",
              participants: [partner],
            }),
          ),
        );
        const card = sharedTaskText(workspace.slug, taskId);
        // Somebody's direct room may also have been picked as a room, and the set sends the card
        // there once.
        for (const roomId of new Set([...roomIds, ...opened.map(({ id }) => id)])) {
          const id = messageIdFor(roomId);
          await api.sendMessage(roomId, card, undefined, [], id, "SHARE");
          if (note) await api.sendMessage(roomId, note, undefined, [], `${id}:note`, "SHARE");
        }
      }}
      onDone={onClose}
      onClose={onClose}
    />
  );
}
