/*
 * Copies messages from a group room, or from another kind of conversation, into one or more rooms.
 * The selection is read with the caller's own rights and brought into one common shape. It then
 * becomes either a single merged record or separate copies, followed by the caller's note if there
 * is one. Everything runs in one transaction, so a room that refuses takes back the copies already
 * stored in the others.
 */
import type { RoomForward } from "@corvane/client-sdk/controlPlane/operations/groupChats.ts";
import { MAX_ROOM_MESSAGE_LENGTH } from "@corvane/client-sdk/groupChats/records.ts";
import { readableContent } from "@corvane/client-sdk/messages/content.ts";
import { forwardedRecordText } from "@corvane/client-sdk/messages/forwardedRecord.ts";
import { parseGroupChatAnnouncement } from "@corvane/client-sdk/messages/markers.ts";
import { quotation } from "@corvane/client-sdk/text/earlierTexts.ts";
import { previewText } from "@corvane/client-sdk/text/shorten.ts";
import { messageTextKind } from "@corvane/client-sdk/text/textKind.ts";
import { createTranslator } from "@corvane/localization";
import { findFile } from "../files/fileStore.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import { requireReadable } from "./access.ts";
import { createAppearances } from "./actors.ts";
import { asPlainText, messageNotFound, storeMessage } from "./messages.ts";
import { forwardSources, type ForwardedMessage } from "./services.ts";
import { fileIdsOf, isShownTo, selectMessages } from "./store.ts";
import { roomView } from "./views.ts";

/** The first with room for all messages, which quotations must not keep from being forwarded. */
const QUOTATION_LENGTHS = [1000, 40, 0];

/** In the order of the room, whatever the order of the selection. */
function readSelection(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  roomId: string,
  messageIds: readonly string[],
) {
  const { room } = requireReadable(plane, caller, roomId);
  const appearance = createAppearances(plane, caller);
  const ownName = appearance("MEMBER", caller.actorId, "").name;
  // Recalled messages, system messages and those hidden from the caller drop out silently here.
  // forwardMessages notices by comparing the counts.
  const messages = selectMessages(
    plane,
    fragment`room_id = ${room.id} AND id IN (SELECT value FROM json_each(${JSON.stringify(messageIds)}))
      AND recalled_at IS NULL AND sender_type <> 'SYSTEM' AND ${isShownTo(caller.actorId)} ORDER BY sequence`,
  );
  const t = createTranslator(caller.locale);
  /** Of those that aren't selected, nothing goes along. */
  function quote(id: string | null): string | undefined {
    // Looks only among the selected messages. A reply to anything else yields no quotation, so its
    // text doesn't leak into the target rooms.
    const quoted = messages.find((message) => message.id === id);
    if (!quoted) return undefined;
    const { senderType, senderId, senderName, content, details, sequence } = quoted;
    const task = t("workMessage.taskCard.label");
    const files = fileIdsOf(plane, room.id, sequence).flatMap(
      (each) => findFile(plane, each)?.fileName ?? [],
    );
    // Text and file names form one line: a message "Look" with plan.txt is quoted as "Look
    // plan.txt", and one without text by its files alone.
    const said = [readableContent(content, details.mentions ?? [], { task }), ...files].filter(Boolean);
    return t("common.labelled", {
      label: appearance(senderType, senderId, senderName).name,
      text: quotation(said.join(" ").replaceAll(/\s+/g, " ")),
    });
  }
  return {
    title: roomView(plane, caller, room, appearance).title,
    messages: messages.map(
      ({
        senderType,
        senderId,
        senderName,
        content,
        sequence,
        createdAt,
        details,
        replyTo,
      }): ForwardedMessage => {
        const { name } = appearance(senderType, senderId, senderName);
        const announced = parseGroupChatAnnouncement(content)?.content;
        // Forwarded again, it is still its author's.
        const author = details.forwardedFrom ?? name;
        // The caller's own words carry no author. If Ada forwards Ben's message the copy names
        // Ben, and if Ben forwards that copy the name goes away again.
        return {
          senderName: name,
          author: author === ownName ? undefined : author,
          // Forwarding an announcement announces nothing.
          content: announced === undefined ? content : asPlainText(announced),
          textKind: messageTextKind({ senderType, textKind: details.textKind }),
          fileIds: fileIdsOf(plane, room.id, sequence),
          createdAt: new Date(createdAt).toISOString(),
          inReplyTo: quote(replyTo),
        };
      },
    ),
  };
}

/** To all rooms or to none. */
export function forwardMessages(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { channel, conversationId, messageIds, requestId, mode, roomIds, note }: RoomForward,
): void {
  plane.transaction(() => {
    const { title, messages } =
      channel === "GROUP"
        ? readSelection(plane, caller, conversationId, messageIds)
        : {
            title: "",
            messages: plane
              .service(forwardSources)(caller, conversationId, messageIds)
              .map((message) => ({ ...message, content: asPlainText(message.content) })),
          };
    // One missing message refuses the whole selection instead of forwarding a part. In a group an
    // id that is given twice fails too, since its row is found once.
    if (messages.length !== messageIds.length) throw messageNotFound();
    const recordText = (maxQuotation: number) =>
      forwardedRecordText({
        roomTitle: title,
        messages: messages.map(({ senderName, content, textKind, fileIds, createdAt, inReplyTo }) => ({
          senderName,
          inReplyTo: inReplyTo && maxQuotation > 0 ? previewText(inReplyTo, maxQuotation) : undefined,
          content,
          textKind,
          attachmentNames: fileIds.flatMap((id) => findFile(plane, id)?.fileName ?? []),
          createdAt,
        })),
      });
    const hasRoom = (maxQuotation: number) => recordText(maxQuotation).length <= MAX_ROOM_MESSAGE_LENGTH;
    // Tries quotations of 1000 characters, then 40, then none, and takes the first length at which
    // the record fits. If even none is too long, the record is built without quotations and
    // refused below. A file that hangs on several messages is attached once.
    const record = () => ({
      author: undefined,
      textKind: undefined,
      content: recordText(QUOTATION_LENGTHS.find(hasRoom) ?? 0),
      fileIds: [...new Set(messages.flatMap(({ fileIds }) => fileIds))],
    });
    const forwarded = mode === "MERGED" ? [record()] : messages;
    // The note comes last, so its index tells it apart from the copies further down.
    const copies = [
      ...forwarded,
      ...(note ? [{ author: undefined, content: note, textKind: undefined, fileIds: [] }] : []),
    ];
    // Checked before the first copy is stored, for separate copies and the note as well as for the
    // record.
    if (copies.some(({ content }) => content.length > MAX_ROOM_MESSAGE_LENGTH))
      throw new ApiError(413, "GROUPCHAT_FORWARD_TOO_LONG");
    for (const roomId of roomIds) {
      copies.forEach(({ author: forwardedFrom, content, textKind, fileIds }, index) => {
        // Built from the request, so sending the same request again yields the same ids and no
        // second copies. A merged record with a note becomes "forward:R:0" and "forward:R:1" for a
        // request R.
        const clientMessageId = `forward:${requestId}:${index}`;
        // Copies come from messages that are already stored and may hold reserved markers. The
        // note is the caller's own text, so it isn't marked as checked.
        const isChecked = index < forwarded.length;
        // Empty for a copy, of which the forwarder has typed nothing.
        const userText = isChecked ? "" : undefined;
        const body = { clientMessageId, content, userText, fileIds, orchestrationInputs: {} };
        storeMessage(plane, caller, roomId, body, { forwardedFrom, textKind, isChecked });
      });
    }
  });
}
