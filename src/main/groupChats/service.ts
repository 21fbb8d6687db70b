/*
 * Answers what pages ask about group chats. Where a method checks ids, it does so before it asks
 * the core for a scope, which holds the api and the signed-in account; the scope then makes the
 * requests. Writing rooms, messages and announcements is left to the functions of the neighbouring
 * modules. The only shared state is in the core, which keeps participants, reference data and
 * mentions between calls. Methods that change who is in a room drop its participants after the
 * write, so that the next `load` reads them again.
 */
import type { groupChatsRequests, UnreadChat } from "../../shared/groupChats/requests.ts";
import type { NamedInput } from "../../shared/ipc/contract.ts";
import {
  MAX_ROOM_NICKNAME_LENGTH,
  NEWEST_SEQUENCE,
  type ExternalChatBinding,
  type FoundMessage,
  type GroupChatRoom,
  type GroupChatRoomInput,
  type GroupChatSendResult,
  type ListedRoom,
  type PublishMode,
  type RoomPreference,
} from "@corvane/client-sdk/groupChats/records.ts";
import type {
  GroupChatForwardInput,
  WorkMessageDeletion,
  WorkMessageDeletionResult,
} from "@corvane/client-sdk/groupChats/selections.ts";
import type { GroupChatRoomDetail, GroupChatWorkspaceView } from "@corvane/client-sdk/groupChats/views.ts";
import {
  avatarObjectIds,
  loadGroupChatWorkspaceReferenceData,
  loadGroupChatWorkspaceWithClient,
} from "@corvane/client-sdk/groupChats/workspaceView.ts";
import { inlineContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import { NEWEST_CONVERSATION } from "@corvane/client-sdk/conversations/loader.ts";
import type { Conversation } from "@corvane/client-sdk/conversations/records.ts";
import { previewText } from "@corvane/client-sdk/text/shorten.ts";
import { messageTextKind } from "@corvane/client-sdk/text/textKind.ts";
import type { MessageFilter } from "@corvane/client-sdk/messages/filters.ts";
import { isCount, isSameId } from "@corvane/client-sdk/validation/values.ts";
import type { AnnouncementInput, PreferencePatch } from "../../shared/groupChats/payloads.ts";
import type { WorkspaceApiScope } from "../identity/workspaceScope.ts";
import { publishAnnouncement, updateAnnouncement, type SeenAnnouncement } from "./announcements.ts";
import { cacheKey, groupChatCode, requireId, strongTag, type GroupChatContext } from "./context.ts";
import { loadAvatarUrls } from "./files.ts";
import { deleteMessages, forwardMessages, sendMessage } from "./messages.ts";
import { createRoom, loadDetail, parseParticipants, parseRooms, requireCursor, updateRoom } from "./rooms.ts";

type BindingInput = Omit<ExternalChatBinding, "id" | "roomId">;

/** Of the latest ones. */
const MAX_UNREAD_AGENTS = 20;
/**
 * Applies to messages that `#saidTo` fetches itself; a `latestMessage` is passed on as it came.
 */
const MAX_UNREAD_LENGTH = 300;

/**
 * Keeps the named fields required and makes the rest optional, so that callers in this process may
 * leave out what has a default.
 */
type Given<Input, Required extends keyof Input> = Pick<Input, Required> & Partial<Input>;

/** Rooms of people and workers. Pages name neither tenant nor account: each call reads who is signed in. */
export class DesktopGroupChatService {
  readonly #core: GroupChatContext;

  constructor(core: GroupChatContext) {
    this.#core = core;
  }

  /**
   * Reads at every call and returns the rooms checked and sorted, the last changed first.
   */
  async listRooms(workspaceId: string): Promise<readonly GroupChatRoom[]> {
    const { api } = await this.#core.context(workspaceId);
    return parseRooms(await api.listGroupChatsV1(""));
  }

  /** What has been said to the user. A room goes on talking behind the message that names or answers them. */
  async #saidTo(scope: WorkspaceApiScope, { id, kind, addressedSequence = 0, latestMessage }: ListedRoom) {
    // No request is needed for a direct room, for a group in which nothing was addressed to the
    // user, or when the addressed message is still the latest. With 2 addressed and 3 the latest,
    // the code below fetches 2.
    if (kind !== "GROUP" || addressedSequence === 0 || latestMessage?.sequence === addressedSequence)
      return latestMessage;
    // The sequence is part of the key, so a new mention gets an entry of its own instead of the
    // text of the previous one.
    const key = cacheKey(scope, id, String(addressedSequence));
    // The bound is exclusive and the page holds one message: for an addressed sequence of 2 it
    // asks for the newest before 3. A failed read turns into undefined, so one room falls back to
    // its latest message and the rest of the list isn't lost.
    const message = await this.#core.mentions
      .read(
        key,
        async () => (await scope.api.getGroupChatV1(id, addressedSequence + 1, 1, 0, "")).messages[0],
      )
      .catch(() => undefined);
    // It may have been taken back.
    if (message?.sequence !== addressedSequence || message.recalledAt !== undefined) return latestMessage;
    return { ...message, content: previewText(message.content, MAX_UNREAD_LENGTH) };
  }

  async listUnread(workspaceId: string): Promise<readonly UnreadChat[]> {
    const scope = await this.#core.anyContext(workspaceId);
    const { api } = scope;
    const { updatedBefore, cursorId } = NEWEST_CONVERSATION;
    // The rooms of people and the user's own chats with workers are read at the same time; if
    // either fails, so does the list.
    const [rooms, { items: ownChats }] = await Promise.all([
      api.listGroupChatsV1(""),
      api.listConversationsV1(updatedBefore, cursorId, MAX_UNREAD_AGENTS),
    ]);
    // Serves rooms and conversations alike, so it asks only for the two fields that both have.
    const isUnread = ({
      unreadCount,
      preference,
    }: Pick<ListedRoom, "unreadCount"> & Pick<Conversation, "preference">) =>
      unreadCount > 0 && !preference.muted;
    // Direct rooms always count. A group counts when it is marked as mentioning the user or when
    // something was addressed to them after what they have read: 4 addressed and 2 read counts, 4
    // and 4 doesn't.
    const isAddressed = ({ kind, mentioned, readSequence, addressedSequence = 0 }: ListedRoom) =>
      kind === "DIRECT" || mentioned || addressedSequence > readSequence;
    const waiting = rooms.filter((room) => isUnread(room) && isAddressed(room));
    // `Promise.all` keeps the order, so `messages[index]` below belongs to the room at the same
    // place in `waiting`.
    const messages = await Promise.all(waiting.map((room) => this.#saidTo(scope, room)));
    return [
      ...waiting.flatMap(({ id, kind, title, mentioned: isMention, addressedSequence }, index) => {
        const message = messages[index];
        // An empty array makes `flatMap` leave the room out.
        if (!message) return [];
        const { id: messageId, content } = message;
        const textKind = messageTextKind(message);
        // In a group the news is the addressed message, not the latest one: chatter after sequence
        // 2 leaves "<id> 2" as it is, and only a new mention, say at 4, changes it. In a direct
        // room each message is news.
        const newsId = kind === "GROUP" ? `${id} ${addressedSequence}` : messageId;
        // A room of kind DIRECT has the channel GROUP as well; the channel DIRECT stands for the
        // conversations with workers that follow.
        return { id, channel: "GROUP", title, content, textKind, isMention, newsId } as const;
      }),
      ...ownChats.filter(isUnread).flatMap(({ id, title, latestMessage }) => {
        // Without a text it has failed, of which the inbox tells.
        if (latestMessage?.role !== "ASSISTANT" || latestMessage.content === "") return [];
        // The answer's own id is the news, so each new answer counts again.
        const { id: newsId, content } = latestMessage;
        return {
          id,
          channel: "DIRECT",
          title,
          content,
          textKind: "literal",
          isMention: false,
          newsId,
        } as const;
      }),
    ];
  }

  /**
   * Serves three depths of view: everything, the conversation only, or the directory without the
   * list of rooms. Cursor and room id are checked first, so a malformed one fails before any
   * request.
   */
  async load({
    workspaceId,
    roomId,
    beforeSequence,
    searchQuery,
    requestedKind = "GROUP",
    refreshReferenceData = false,
    conversationOnly = false,
    directoryOnly = false,
  }: Given<NamedInput<typeof groupChatsRequests, "load">, "workspaceId">): Promise<GroupChatWorkspaceView> {
    if (roomId !== undefined) requireId(roomId, "ID_INVALID");
    if (beforeSequence !== undefined) requireCursor(beforeSequence);
    const scope = await this.#core.context(workspaceId);
    // A full view needs it always. A conversation view needs it only when no room is named and
    // groups are asked for; with a room id it does without.
    const needsReferenceData = !conversationOnly || (roomId === undefined && requestedKind === "GROUP");
    // What events have told of them must not come from the cache.
    if (refreshReferenceData && roomId !== undefined) this.#forgetParticipants(scope, roomId);
    const view = await loadGroupChatWorkspaceWithClient(this.#core.client, {
      ...scope,
      // Every new message reads its room again, and people have hundreds of them.
      listsRooms: !directoryOnly && (!conversationOnly || roomId === undefined),
      roomId,
      beforeSequence,
      searchQuery,
      // Goes through the cache, so opening the same room again doesn't have to fetch its people.
      loadParticipants: (id) => this.#loadParticipants(scope, id),
      loadReferenceData: needsReferenceData
        ? () => this.#loadReferenceData(scope, refreshReferenceData)
        : undefined,
    });
    const ids = avatarObjectIds(view);
    // A conversation view gets addresses that are merely put together from the ids; a full view
    // has its pictures loaded by `loadAvatarUrls`.
    const avatarUrls = conversationOnly
      ? Object.fromEntries(ids.map((id) => [id, inlineContentUrl(workspaceId, id)]))
      : await loadAvatarUrls(this.#core, scope, ids);
    // A conversation view has `avatarUrls` even when it is empty; a full view without pictures is
    // returned without the field.
    return Object.keys(avatarUrls).length === 0 && !conversationOnly ? view : { ...view, avatarUrls };
  }

  /**
   * Without a room id the search isn't bound to one room. Query and filter go on as they are.
   */
  async findMessages(
    workspaceId: string,
    roomId: string | undefined,
    query: string,
    filter: MessageFilter,
    beforeMessageId?: string,
  ): Promise<readonly FoundMessage[]> {
    if (roomId !== undefined) requireId(roomId, "ID_INVALID");
    const { api } = await this.#core.context(workspaceId);
    return api.searchGroupChatMessagesV1(query, roomId, beforeMessageId, filter);
  }

  /**
   * Asks for a page of one message, since only the room itself is used. Unlike `getRoom`, it reads
   * neither participants nor directory.
   */
  async loadListed(workspaceId: string, roomId: string): Promise<ListedRoom> {
    requireId(roomId, "ID_INVALID");
    const { api } = await this.#core.context(workspaceId);
    return (await api.getGroupChatV1(roomId, NEWEST_SEQUENCE, 1, 0, "")).group;
  }

  async getRoom(workspaceId: string, roomId: string, beforeSequence?: number): Promise<GroupChatRoomDetail> {
    requireId(roomId, "ID_INVALID");
    if (beforeSequence !== undefined) requireCursor(beforeSequence);
    // An undefined cursor makes the default of `loadDetail` apply, which is the newest page.
    return loadDetail(await this.#core.context(workspaceId), roomId, beforeSequence);
  }

  createRoom(workspaceId: string, input: GroupChatRoomInput): Promise<GroupChatRoom> {
    return createRoom(this.#core, workspaceId, input);
  }

  updateRoom(
    workspaceId: string,
    roomId: string,
    input: GroupChatRoomInput,
    seen: GroupChatRoomInput,
  ): Promise<void> {
    return updateRoom(this.#core, workspaceId, roomId, input, seen);
  }

  async deleteRoom(workspaceId: string, roomId: string): Promise<void> {
    const scope = await this.#roomContext(workspaceId, roomId);
    // Read first for its tag, which ties the deletion to the version that was just read.
    const { room } = await loadDetail(scope, roomId);
    await scope.api.deleteGroupChatV1(roomId, strongTag(room));
    // Comes after the deletion: if that fails, the room still exists and its cached people stay.
    this.#forgetParticipants(scope, roomId);
  }

  /** What it asks of agents goes on in the background. */
  sendMessage({
    workspaceId,
    roomId,
    attachments = [],
    orchestrationInputs = {},
    ...message
  }: Given<
    NamedInput<typeof groupChatsRequests, "sendMessage">,
    "workspaceId" | "roomId" | "content"
  >): Promise<GroupChatSendResult> {
    return sendMessage(this.#core, workspaceId, roomId, { ...message, attachments, orchestrationInputs });
  }

  async markRead(workspaceId: string, roomId: string, sequence: number): Promise<void> {
    requireId(roomId, "ID_INVALID");
    // 0 is accepted here, unlike in `requireCursor`, while negative numbers are refused.
    if (!isCount(sequence)) throw new Error(groupChatCode("SEQUENCE_INVALID"));
    const { api } = await this.#core.context(workspaceId);
    await api.markGroupChatReadV1(roomId, { sequence });
  }

  async pinMessage(workspaceId: string, roomId: string, messageId: string): Promise<void> {
    const { api } = await this.#messageContext(workspaceId, roomId, messageId);
    await api.pinGroupChatMessageV1(roomId, { messageId });
  }

  /**
   * Names only the room; the request carries no message id.
   */
  async unpinMessage(workspaceId: string, roomId: string): Promise<void> {
    const { api } = await this.#roomContext(workspaceId, roomId);
    await api.unpinGroupChatMessageV1(roomId);
  }

  async recallMessage(workspaceId: string, roomId: string, messageId: string): Promise<void> {
    const { api } = await this.#messageContext(workspaceId, roomId, messageId);
    await api.recallGroupChatMessageV1(roomId, messageId);
  }

  deleteMessages(workspaceId: string, input: WorkMessageDeletion): Promise<WorkMessageDeletionResult> {
    return deleteMessages(this.#core, workspaceId, input);
  }

  async findMembersWithoutTask(
    workspaceId: string,
    taskId: string,
    roomIds: readonly string[],
    memberIds: readonly string[],
  ): Promise<readonly string[]> {
    const { api } = await this.#core.context(workspaceId);
    // The read-only lists are copied, so the request holds arrays of its own.
    const found = await api.findMembersWithoutTaskV1({
      taskId,
      roomIds: [...roomIds],
      memberIds: [...memberIds],
    });
    return found.memberIds;
  }

  forwardMessages(workspaceId: string, input: GroupChatForwardInput): Promise<void> {
    return forwardMessages(this.#core, workspaceId, input);
  }

  async updatePreference(
    workspaceId: string,
    roomId: string,
    patch: PreferencePatch,
  ): Promise<RoomPreference> {
    requireId(roomId, "ID_INVALID");
    // Measures the nickname without the blanks around it. A patch without a nickname counts as
    // length 0 and passes.
    if ((patch.nickname?.trim().length ?? 0) > MAX_ROOM_NICKNAME_LENGTH)
      throw new Error(groupChatCode("NICKNAME_INVALID"));
    const { api } = await this.#core.context(workspaceId);
    return api.updateGroupChatPreferenceV1(roomId, patch);
  }

  async addParticipant(workspaceId: string, roomId: string, candidateId: string): Promise<void> {
    const scope = await this.#participantContext(workspaceId, roomId, candidateId);
    // Reads the candidates anew, because the page may show somebody who has joined or left since.
    const { candidates } = await loadDetail(scope, roomId);
    const [candidate, ...others] = candidates.filter(({ id }) => isSameId(id, candidateId));
    // Exactly one candidate must match. If ids of two types coincide, the id alone doesn't say who
    // is meant, so nobody is added.
    if (!candidate || others.length > 0) throw new Error(groupChatCode("CANDIDATE_STALE"));
    // The type comes from the directory, so the caller needs to know only the id.
    const { type, id } = candidate;
    await scope.api.addGroupChatParticipantV1(roomId, { type, id, role: "MEMBER" });
    this.#forgetParticipants(scope, roomId);
  }

  async removeParticipant(workspaceId: string, roomId: string, participantId: string): Promise<void> {
    const scope = await this.#participantContext(workspaceId, roomId, participantId);
    // The labels aren't used here, so an empty map does and the directory isn't read.
    const listed = parseParticipants(
      await scope.api.listGroupChatParticipantsV1(roomId),
      scope.actorId,
      new Map(),
    );
    // `participantId` is the id of the entry in the room. The request below needs the person's or
    // worker's own id and type, which this entry supplies.
    const participant = listed.find(({ id }) => isSameId(id, participantId));
    // The owner is refused with the same code as somebody who is no longer there.
    if (!participant || participant.role === "OWNER") throw new Error(groupChatCode("PARTICIPANT_STALE"));
    await scope.api.removeGroupChatParticipantV1(roomId, participant.targetId, participant.type);
    this.#forgetParticipants(scope, roomId);
  }

  async updateParticipantRole(
    workspaceId: string,
    roomId: string,
    participantId: string,
    role: "ADMIN" | "MEMBER",
  ): Promise<void> {
    const scope = await this.#participantContext(workspaceId, roomId, participantId);
    // Unlike in `removeParticipant`, the id goes on unresolved, so it has to be the member's own.
    // The type is fixed: roles are changed for members only.
    await scope.api.updateGroupChatParticipantRoleV1(roomId, participantId, "MEMBER", { role });
    this.#forgetParticipants(scope, roomId);
  }

  publishAnnouncement(
    workspaceId: string,
    roomId: string,
    input: AnnouncementInput,
    seen: SeenAnnouncement,
  ): Promise<void> {
    return publishAnnouncement(this.#core, workspaceId, roomId, input, seen);
  }

  /**
   * `seen` is the announcement the user had before them. If another stands by now, the change is
   * refused with a version conflict instead of replacing it.
   */
  updateAnnouncement(
    workspaceId: string,
    roomId: string,
    content: string,
    publishMode: PublishMode,
    seen: SeenAnnouncement,
  ): Promise<void> {
    return updateAnnouncement(this.#core, workspaceId, roomId, content, publishMode, seen);
  }

  async createExternalBinding(workspaceId: string, roomId: string, input: BindingInput): Promise<void> {
    const { api } = await this.#core.context(workspaceId);
    await api.createGroupChatExternalBindingV1(roomId, input);
  }

  async removeExternalBinding(workspaceId: string, roomId: string, bindingId: string): Promise<void> {
    const { api } = await this.#core.context(workspaceId);
    await api.removeGroupChatExternalBindingV1(roomId, bindingId);
  }

  /**
   * Not async, so a malformed id throws at once instead of rejecting. The callers are async and
   * await it, which turns the throw into a rejection; a new caller should do the same.
   */
  #roomContext(workspaceId: string, roomId: string): Promise<WorkspaceApiScope> {
    requireId(roomId, "ID_INVALID");
    return this.#core.context(workspaceId);
  }

  /**
   * The room is checked before the message, so with two malformed ids the room's code is reported.
   */
  #messageContext(workspaceId: string, roomId: string, messageId: string): Promise<WorkspaceApiScope> {
    requireId(roomId, "ID_INVALID");
    requireId(messageId, "MESSAGE_INVALID");
    return this.#core.context(workspaceId);
  }

  #participantContext(
    workspaceId: string,
    roomId: string,
    participantId: string,
  ): Promise<WorkspaceApiScope> {
    requireId(roomId, "ID_INVALID");
    // Checks the form only; whether it names an entry or a person depends on the calling method.
    requireId(participantId, "PARTICIPANT_INVALID");
    return this.#core.context(workspaceId);
  }

  /**
   * Caches the response as it came; whoever reads it has to parse it.
   */
  #loadParticipants(scope: WorkspaceApiScope, roomId: string) {
    return this.#core.participants.read(cacheKey(scope, roomId), () =>
      scope.api.listGroupChatParticipantsV1(roomId),
    );
  }

  /**
   * The key must be built exactly as in `#loadParticipants`, or the old list would stay.
   */
  #forgetParticipants(scope: WorkspaceApiScope, roomId: string): void {
    this.#core.participants.drop(cacheKey(scope, roomId));
  }

  #loadReferenceData(scope: WorkspaceApiScope, refresh: boolean) {
    const { tenantId, workspaceId, bearer } = scope;
    const key = cacheKey(scope);
    // Must come before the read, which would otherwise return the kept result. The key names no
    // room, so all rooms of this scope share the data.
    if (refresh) this.#core.referenceData.drop(key);
    return this.#core.referenceData.read(key, () =>
      loadGroupChatWorkspaceReferenceData(this.#core.client, bearer, tenantId, workspaceId),
    );
  }
}
