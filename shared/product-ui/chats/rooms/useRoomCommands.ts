/*
 * Gathers what can be done with a room's messages into one memoized set of commands, next to the
 * state of selecting and forwarding. Requests go through mutations that report their own errors.
 * Pinning, unpinning and recalling then refresh the timeline, whereas deleting takes the messages
 * out of it directly. Which commands exist depends on the workspace role and on taking part in the
 * room, so an absent command means that the action isn't offered.
 */
import { MAX_SELECTED_MESSAGES } from "@corvane/client-sdk/groupChats/selections.ts";
import type { GroupChatWorkspaceView } from "@corvane/client-sdk/groupChats/views.ts";
import { messageTextKind } from "@corvane/client-sdk/text/textKind.ts";
import { useMemo, useState } from "react";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useStableCallback } from "../../data/useStableCallback.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { changeChatDraft, readChatDraft } from "../composer/drafts.ts";
import { chatErrors } from "../errors.ts";
import type { MessageCommands } from "../messages/MessageActions.tsx";
import { previewText, readableText } from "../messages/content.ts";
import { useCopyMessage } from "../messages/useCopyMessage.ts";
import { useMessageTask } from "../messages/useMessageTask.ts";
import type { ChatMessage } from "../types.ts";
import { addressReply } from "./roster.ts";
import { draftKeyOf, useRoomsScreen } from "./screen.ts";
import type { RoomTimeline } from "./useRoomTimeline.ts";

interface RoomCommandOptions {
  readonly roomId: string;
  readonly timeline: RoomTimeline;
  readonly view: GroupChatWorkspaceView | undefined;
  readonly focusComposer: () => void;
}

/** What people do with the messages of a room, and those that they have selected. */
export function useRoomCommands({ roomId, timeline, view, focusComposer }: RoomCommandOptions) {
  const t = useTranslate();
  const screen = useRoomsScreen();
  const { api, viewer, workspace } = screen;
  /** By their ids. Those that were selected first may have left the page since. */
  const [selection, setSelection] = useState<ReadonlyMap<string, ChatMessage>>();
  // The messages picked for forwarding, or undefined when there are none. The command only sets
  // this, and the sending is left to whoever uses the hook.
  const [forwarded, setForwarded] = useState<readonly ChatMessage[]>();
  const confirm = useConfirm();
  const refresh = () => void timeline.refresh(true);

  const copy = useCopyMessage();
  const pin = useMutation((message: ChatMessage) => api.pinMessage(roomId, message.id), {
    errors: { ...chatErrors, fallback: "groupChat.pin.failed" },
    successMessage: t("groupChat.pin.succeeded"),
    onSuccess: refresh,
  });
  // Takes no message, since the request names only the room.
  const unpin = useMutation(() => api.unpinMessage(roomId), {
    errors: { ...chatErrors, fallback: "groupChat.unpin.failed" },
    successMessage: t("groupChat.unpin.succeeded"),
    onSuccess: refresh,
  });
  const recall = useMutation((message: ChatMessage) => api.recallMessage(roomId, message.id), {
    errors: { ...chatErrors, fallback: "groupChat.recall.failed" },
    successMessage: t("groupChat.recall.succeeded"),
    onSuccess: refresh,
  });
  const remove = useMutation(
    (messages: readonly ChatMessage[]) =>
      api.deleteMessages({
        channel: "GROUP",
        conversationId: roomId,
        messageIds: messages.map(({ id }) => id),
      }),
    {
      errors: { ...chatErrors, fallback: "groupChat.message.deleteFailed" },
      // The timeline drops messages by their sequences, while the toast counts the ids in the
      // answer and not those that were asked for. Any selection ends here, also when a single
      // message was deleted from its own menu.
      onSuccess({ sequences, messageIds }) {
        timeline.remove(sequences);
        setSelection(undefined);
        // Nobody can answer what they don't see any more.
        changeChatDraft(draftKeyOf(screen, roomId), { replyTo: undefined });
        productToast.success(t("groupChat.message.deleted", { count: messageIds.length }));
      },
    },
  );

  // Both ways to delete, the command of a message and the removal of the selection, pass through
  // this question. Nothing is sent unless it is confirmed.
  const startRemoval = useStableCallback(async (messages: readonly ChatMessage[]) => {
    const isConfirmed = await confirm({
      title: t("groupChat.message.deleteTitle", { count: messages.length }),
      description: t("groupChat.message.deleteDescription"),
      confirmLabel: t("common.delete"),
      dangerous: true,
    });
    if (isConfirmed) remove.mutate(messages);
  });
  const reply = useStableCallback((message: ChatMessage) => {
    const key = draftKeyOf(screen, roomId);
    const draft = readChatDraft(key);
    // The message answered until now is needed to take its agent's mention off the draft again.
    // Somebody who turns from one agent's message to another's would otherwise call both.
    const before = draft.replyTo === undefined ? undefined : timeline.findSeen(draft.replyTo);
    // In a direct chat the other side hears everything.
    const addressed =
      view && view.activeRoom?.kind !== "DIRECT"
        ? addressReply(draft, { to: message, before }, view.participants, viewer.id, t)
        : {};
    // Where nothing was addressed, only the answered message changes and the text stays as it was.
    // That is so in direct chats and as long as the view hasn't loaded.
    changeChatDraft(key, { replyTo: message.id, ...addressed });
    focusComposer();
  });
  const openTask = useMessageTask();
  const createTask = useStableCallback((message: ChatMessage) => {
    const { content, mentions } = message;
    const descriptionKind = messageTextKind(message);
    // The title is at most 200 characters of the preview. A short plain message equals its title
    // and gets no description, while a longer one keeps its full text there.
    const title = previewText(content, descriptionKind, t).slice(0, 200);
    const description = readableText(content, mentions, t);
    void openTask(message, { title, ...(description !== title && { description, descriptionKind }) });
  });
  const toggle = useStableCallback((message: ChatMessage) => {
    // A copy, because React compares by identity and would miss a change to the same map. Without
    // a selection it starts out empty.
    const next = new Map(selection);
    // Deleting tells whether the message was there: if so it is now deselected, and if not it is
    // added. Taking out the last one leaves an empty map, which is not the same as undefined, the
    // state without a selection.
    if (!next.delete(message.id)) next.set(message.id, message);
    if (next.size > MAX_SELECTED_MESSAGES)
      productToast.error(t("groupChat.message.selectLimit", { count: MAX_SELECTED_MESSAGES }));
    else setSelection(next);
  });

  const { activeRoom, pinnedMessage } = view ?? {};
  const canWrite = workspace.role !== "VIEWER";
  // A room can be open to somebody who has no role in it. They may still reply, forward and create
  // tasks if they can write, but not pin, select, recall or delete.
  const takesPart = activeRoom?.currentRole !== undefined;
  // Every role in the room other than a plain member's counts as a manager's.
  const isManager = takesPart && activeRoom.currentRole !== "MEMBER";
  const pinnedId = pinnedMessage?.id;
  // The mutation objects also carry state such as isPending. The memo depends on their functions
  // alone, so that this state is no reason to build the commands anew.
  const [pinOne, unpinOne, recallOne] = [pin.mutate, unpin.mutate, recall.mutate];
  const commands = useMemo<MessageCommands>(
    () => ({
      copy,
      ...(canWrite && { reply, forward: setForwarded, createTask }),
      ...(canWrite &&
        takesPart && {
          pin: pinOne,
          unpin: unpinOne,
          pinnedId,
          select: toggle,
          recall: recallOne,
          // Managers may recall anybody's message, others just their own.
          canRecall: ({ senderId }) => isManager || senderId === viewer.id,
          remove: (messages) => void startRemoval(messages),
        }),
    }),
    [
      reply,
      copy,
      createTask,
      canWrite,
      takesPart,
      pinOne,
      unpinOne,
      pinnedId,
      toggle,
      recallOne,
      isManager,
      viewer.id,
      startRemoval,
    ],
  );
  return {
    commands,
    selection,
    toggle,
    // Sets undefined and not an empty map, which ends selecting altogether.
    clearSelection: () => setSelection(undefined),
    forwarded,
    setForwarded,
    isRemoving: remove.isPending,
    // The caller passes the messages, as the hook doesn't read its own selection here. The
    // selection stays if the question is declined or the request fails.
    removeSelected: (messages: readonly ChatMessage[]) => void startRemoval(messages),
  };
}
