/*
 * Binds the group chat operations of the client SDK to the functions that carry them out and
 * registers the result, with its migrations, as a control plane module. A handler that only
 * delegates drops the tenant and workspace arguments, passes the plane, the caller and the rest
 * on, and makes no access check itself. Sending does more: it stores the message and consumes its
 * origin assertion in one transaction. The module also provides the file references of chats and
 * the rules for who may follow a room in realtime.
 */
import { groupChatOperations } from "@corvane/client-sdk/controlPlane/operations/groupChats.ts";
import { groupChatMessageIntent } from "@corvane/client-sdk/groupChats/intents.ts";
import { fileReferences } from "../files/owners.ts";
import { ApiError, byName, controlPlaneModule, type WorkspaceCaller } from "../module.ts";
import { realtimeAccessRules } from "../realtime/access.ts";
import { requestIntentDigest } from "../runtimeIdentity/digests.ts";
import { originAssertions } from "../runtimeIdentity/services.ts";
import { provide } from "../services.ts";
import { isParticipant, openRoom, requireReadable } from "./access.ts";
import { createAppearances } from "./actors.ts";
import { chatFileReferences } from "./files.ts";
import { forwardMessages } from "./forwarding.ts";
import { deleteMessages, markRead, pinMessage, recallMessage, storeMessage } from "./messages.ts";
import { addParticipant, removeParticipant, updateRole } from "./participants.ts";
import {
  createRoom,
  deleteRoom,
  listRooms,
  publishAnnouncement,
  readRoom,
  updatePreference,
  updateRoom,
} from "./rooms.ts";
import { searchMessages } from "./search.ts";
import { groupChatMigrations, participantsOf } from "./store.ts";
import { describeTaskCard, findMembersWithoutTask } from "./taskCards.ts";
import { participantView } from "./views.ts";

/** No outside chat can be reached from here. */
const notConfigured = (): never => {
  // Since it never returns, this function fits the result type of both external binding
  // operations; each call answers 409 whatever its arguments.
  throw new ApiError(409, "GROUPCHAT_EXTERNAL_CHAT_NOT_CONFIGURED");
};

export const groupChats = controlPlaneModule({
  name: "groupChats",
  operations: groupChatOperations,
  migrations: groupChatMigrations,
  provides: [
    provide(fileReferences, chatFileReferences),
    provide(realtimeAccessRules, (plane) => ({
      scopes: { group_chat: (reader, roomId) => openRoom(plane, reader, roomId) !== undefined },
      events: {
        // Events ask for participation, which is narrower than reading: requireReadable can return
        // a room to a caller who has no participant entry in it.
        group_chat: (reader, { aggregateId }) => isParticipant(plane, aggregateId, reader.actorId),
      },
    })),
  ],
  handlers: (plane) => ({
    listGroupChatsV1: (caller, _tenant, _workspace, query) => listRooms(plane, caller, query),
    getGroupChatV1: byName(groupChatOperations.getGroupChatV1, (caller, request) => {
      // This request arrives as one object with names instead of a row of positions, and the two
      // sequence bounds become before and after.
      const { roomId, beforeSequence, afterSequence, limit, search } = request;
      return readRoom(plane, caller, roomId, { before: beforeSequence, after: afterSequence, limit, search });
    }),
    searchGroupChatMessagesV1: (caller, _tenant, _workspace, query, roomId, beforeMessageId, filter) =>
      searchMessages(plane, caller, query, roomId, beforeMessageId, filter),
    createGroupChatV1: (caller, _tenant, _workspace, body) => createRoom(plane, caller, body),
    updateGroupChatV1: (caller, _tenant, _workspace, roomId, tag, body) =>
      updateRoom(plane, caller, roomId, tag, body),
    deleteGroupChatV1: (caller, _tenant, _workspace, roomId, tag) => deleteRoom(plane, caller, roomId, tag),

    listGroupChatParticipantsV1(caller, _tenant, _workspace, roomId) {
      const appearance = createAppearances(plane, caller);
      // Reading rights are enough here, so a caller who has not joined the room can still list who
      // is in it. The check runs first, as the argument of participantsOf.
      return participantsOf(plane, requireReadable(plane, caller, roomId).room).map((each) =>
        participantView(each, appearance),
      );
    },
    addGroupChatParticipantV1: (caller, _tenant, _workspace, roomId, body) =>
      addParticipant(plane, caller, roomId, body),
    // Ids are put in lower case, the form in which findMentions also compares target ids, so AB12
    // arrives as ab12.
    removeGroupChatParticipantV1: (caller, _tenant, _workspace, roomId, targetId, type) =>
      removeParticipant(plane, caller, roomId, targetId.toLowerCase(), type),
    updateGroupChatParticipantRoleV1: (caller, _tenant, _workspace, roomId, id, type, { role }) =>
      updateRole(plane, caller, roomId, id.toLowerCase(), type, role),

    sendGroupChatMessageV1(caller: WorkspaceCaller, _tenant, workspaceId, roomId, body) {
      // The assertion is taken off first, so neither the stored message nor the intent computed
      // from it contains the assertion itself.
      const { originAssertion, ...message } = body;
      // Both steps share this transaction: when consume throws, the message stored just before it
      // is not kept either.
      return plane.transaction(() => {
        const receipt = storeMessage(plane, caller, roomId, message);
        // A repeated message comes with an assertion of its own, which then has nothing left to vouch for.
        if (originAssertion) {
          const intent = groupChatMessageIntent(requestIntentDigest, workspaceId, roomId, message);
          plane.service(originAssertions).consume(caller, originAssertion, intent);
        }
        return receipt;
      });
    },
    forwardGroupChatMessagesV1: (caller, _tenant, _workspace, body) => forwardMessages(plane, caller, body),
    findMembersWithoutTaskV1: (caller, _tenant, _workspace, body) => ({
      memberIds: findMembersWithoutTask(plane, caller, body),
    }),
    describeTaskCardV1: (caller, _tenant, _workspace, roomId, taskId) =>
      describeTaskCard(plane, caller, roomId, taskId),
    // Deleting hides messages from the caller alone, while recalling below empties them for
    // everybody.
    deleteGroupChatMessagesV1: (caller, _tenant, _workspace, roomId, { messageIds }) =>
      deleteMessages(plane, caller, roomId, messageIds),
    recallGroupChatMessageV1: (caller, _tenant, _workspace, roomId, messageId) =>
      recallMessage(plane, caller, roomId, messageId),
    markGroupChatReadV1: (caller, _tenant, _workspace, roomId, { sequence }) =>
      markRead(plane, caller, roomId, sequence),
    pinGroupChatMessageV1: (caller, _tenant, _workspace, roomId, { messageId }) =>
      pinMessage(plane, caller, roomId, messageId),
    // An undefined message id clears the pin, so pinning and unpinning share one function.
    unpinGroupChatMessageV1: (caller, _tenant, _workspace, roomId) =>
      pinMessage(plane, caller, roomId, undefined),
    updateGroupChatPreferenceV1: (caller, _tenant, _workspace, roomId, patch) =>
      updatePreference(plane, caller, roomId, patch),
    publishGroupChatAnnouncementV1: (caller, _tenant, _workspace, roomId, tag, body) =>
      publishAnnouncement(plane, caller, roomId, tag, body),
    createGroupChatExternalBindingV1: notConfigured,
    removeGroupChatExternalBindingV1: notConfigured,
  }),
});
