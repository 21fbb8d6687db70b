/*
 * Lists, reads, creates, changes and deletes chat rooms, along with each participant's preferences
 * and the room's announcement. Reads go through requireReadable or the caller's own room ids;
 * changes to an existing room first ask for participation or management and run in one
 * transaction. Changes to the room itself also compare the caller's tag with the room's version,
 * and updates raise that version, so a second writer with the same tag gets a conflict.
 * Announcement files are kept under sequence 0 of the room, beside the files of its messages.
 */
import { hash } from "node:crypto";
import { setImmediate as nextTurn } from "node:timers/promises";
import type {
  RoomAnnouncementBody,
  RoomChange,
  RoomCreation,
  RoomPreferenceChange,
} from "@corvane/client-sdk/controlPlane/operations/groupChats.ts";
import {
  ROOM_MESSAGE_PAGE_SIZE,
  type ListedRoom,
  type RoomDetail,
  type RoomPreference,
} from "@corvane/client-sdk/groupChats/records.ts";
import { holdsWords } from "@corvane/localization/nameSearch.ts";
import { inWrittenOrder } from "@corvane/localization/writtenOrder.ts";
import { isCount, present } from "@corvane/client-sdk/validation/values.ts";
import { roomConversationId, roomKey } from "@corvane/client-sdk/workbench/sessions.ts";
import { executionQueue } from "../executions/services.ts";
import { deleteRepeatedUploads, deleteUnusedUploads } from "../files/fileStore.ts";
import { recordAudit } from "../governance/services.ts";
import { newId } from "../ids.ts";
import { ApiError, requireVersion, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { notifier } from "../notifications/services.ts";
import { fragment } from "../storage/fragments.ts";
import {
  accessDenied,
  announceRoom,
  announceToMember,
  requireManager,
  requireParticipation,
  requireReadable,
} from "./access.ts";
import { createAppearances, requireCandidate } from "./actors.ts";
import { appendMessage } from "./append.ts";
import { requireFiles } from "./files.ts";
import { insertParticipant } from "./participants.ts";
import { foldedQuery } from "./searchText.ts";
import {
  contains,
  fileIdsOf,
  findRoom,
  isShownTo,
  ownRoomIds,
  participantsOf,
  saveFiles,
  selectMessages,
  selectRooms,
  type Room,
} from "./store.ts";
import { listCollaborations, selectCollaborations } from "./work/collaborationRecords.ts";
import { attachmentsOf, messageView, roomView, roomViews } from "./views.ts";

const VERSION_CONFLICT = "GROUPCHAT_VERSION_CONFLICT";
/**
 * Limits the rows read from the table. listRooms filters by title afterwards, so it may return
 * fewer.
 */
const MAX_LISTED_ROOMS = 1000;
/** Between them the server answers others. */
const ROOMS_AT_ONCE = 100;

/** The groups that the caller is in. */
export const ownGroups = (plane: ControlPlane, caller: WorkspaceCaller): Pick<Room, "id" | "title">[] =>
  selectRooms(
    plane,
    fragment`workspace_id = ${caller.workspaceId} AND kind = 'GROUP' AND id IN (${ownRoomIds(caller)})
      ORDER BY updated_at DESC LIMIT ${MAX_LISTED_ROOMS}`,
  );

export async function listRooms(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  query: string,
): Promise<ListedRoom[]> {
  const { workspaceId, actorId } = caller;
  const text = query.trim();
  const own = ownRoomIds(caller);
  // Rooms open to the workspace which the caller isn't necessarily in. Those the caller was taken
  // out of are left out, though they remain open to others.
  const isOpen = fragment`visibility = 'WORKSPACE' AND kind = 'GROUP' AND holds_words(title, ${text})
    AND id NOT IN (SELECT room_id FROM chat_removals WHERE actor_id = ${actorId})`;
  // Open rooms are added only when something is searched for; an empty query lists just the
  // caller's own. Own rooms aren't matched by title here, because the stored title of a direct
  // room isn't the one shown.
  const rooms = selectRooms(
    plane,
    fragment`workspace_id = ${workspaceId} AND (id IN (${own}) ${text === "" ? fragment`` : fragment`OR ${isOpen}`})
      ORDER BY updated_at DESC LIMIT ${MAX_LISTED_ROOMS}`,
  );
  const appearance = createAppearances(plane, caller);
  const listed: ListedRoom[] = [];
  for (let start = 0; start < rooms.length; start += ROOMS_AT_ONCE) {
    // 250 rooms make three batches with a pause before the second and the third. A short list is
    // built without any pause.
    if (start > 0) await nextTurn();
    listed.push(...roomViews(plane, caller, rooms.slice(start, start + ROOMS_AT_ONCE), appearance));
  }
  // Direct rooms are called like the other side, which the table doesn't know.
  return listed.filter(({ title }) => holdsWords(title, text));
}

/**
 * An empty parameter takes the fallback. Anything else must be a count once converted, so "abc"
 * turns into NaN and is answered with 400.
 */
function toSequence(value: string, fallback: number): number {
  const sequence = value === "" ? fallback : Number(value);
  if (!isCount(sequence)) throw new ApiError(400, "REQUEST_INVALID", { field: "beforeSequence" });
  return sequence;
}

export interface PageRequest {
  readonly before: string;
  readonly limit: string;
  readonly after: string;
  readonly search: string;
}

/**
 * Returns one page of messages together with the room's details. Without an after value it reads
 * backwards from before; with one it reads forwards from there, for catching up on what is new.
 */
export function readRoom(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  roomId: string,
  request: PageRequest,
): RoomDetail {
  const { room, own } = requireReadable(plane, caller, roomId);
  const appearance = createAppearances(plane, caller);
  const before = toSequence(request.before, Number.MAX_SAFE_INTEGER);
  const after = toSequence(request.after, 0);
  // An empty limit and "0" both mean the full page size, and a larger number is cut down to it.
  const limit = Math.min(toSequence(request.limit, 0) || ROOM_MESSAGE_PAGE_SIZE, ROOM_MESSAGE_PAGE_SIZE);
  const text = foldedQuery(request.search);
  // One row more than the page holds is asked for, which shows whether there is more without a
  // count. With a limit of 20, 21 rows mean that something older remains.
  const found = selectMessages(
    plane,
    fragment`room_id = ${room.id} AND sequence < ${before} AND sequence > ${after}
      AND ${isShownTo(caller.actorId)} AND ${text === "" ? fragment`TRUE` : contains(fragment`search_text`, text)}
      ORDER BY sequence ${after > 0 ? fragment`ASC` : fragment`DESC`} LIMIT ${limit + 1}`,
  );
  // Cut before sorting: the surplus row is the last in query order, which is the oldest when
  // reading backwards. Sorted first, the newest message would be dropped instead. The page is
  // ascending in both directions.
  const page = found.slice(0, limit).toSorted((one, other) => one.sequence - other.sequence);
  // Offered only when reading backwards. The next request then uses the lowest sequence of this
  // page as its bound, which is itself excluded.
  const hasOlder = after === 0 && found.length > limit;
  const [pinned] =
    room.pinnedSequence === null
      ? []
      : selectMessages(plane, fragment`room_id = ${room.id} AND sequence = ${room.pinnedSequence}`);
  // Somebody who reads an open room without being in it has no participant row, hence the
  // visibility version of 0.
  return present({
    group: roomView(plane, caller, room, appearance),
    messages: page.map((message) => messageView(plane, caller, message, appearance)),
    next: hasOlder ? { beforeSequence: page[0]?.sequence ?? 1 } : undefined,
    announcement: room.announcement && {
      ...room.announcement,
      attachments: attachmentsOf(plane, room.id, 0),
    },
    pinnedMessage: pinned && messageView(plane, caller, pinned, appearance),
    messageVisibilityVersion: own?.hiddenVersion ?? 0,
    collaborations: listCollaborations(plane, room.id),
    externalBindings: [],
  });
}

/** Rooms that the caller can't see may have any name. */
function requireFreeTitle(plane: ControlPlane, caller: WorkspaceCaller, title: string, exceptId = ""): void {
  // An open room's title is taken for everybody, a private one's only for those inside. exceptId
  // keeps a room from colliding with itself when it is renamed.
  const [taken] = selectRooms(
    plane,
    fragment`workspace_id = ${caller.workspaceId} AND kind = 'GROUP' AND title = ${title} AND id <> ${exceptId}
      AND (visibility = 'WORKSPACE' OR id IN (${ownRoomIds(caller)})) LIMIT 1`,
  );
  if (taken) throw new ApiError(409, "GROUPCHAT_TITLE_EXISTS");
}

/**
 * Under EXPLICIT_MENTION a coordinator that was sent along is dropped, not refused. Every other
 * policy needs one.
 */
const coordinatorOf = ({ coordinator, invocationPolicy }: RoomChange) => {
  if (invocationPolicy === "EXPLICIT_MENTION") return undefined;
  if (!coordinator) throw new ApiError(400, "GROUPCHAT_COORDINATOR_REQUIRED");
  return coordinator;
};

/**
 * JSON.stringify(undefined) gives undefined and not a string, so a missing value is turned into
 * SQL's null.
 */
const stored = (value: unknown) => (value === undefined ? null : JSON.stringify(value));

/**
 * Creates a group, or opens the direct room that two sides share. Asking for a direct room that
 * already exists returns it unchanged, so the call can be repeated; a group's title must be free.
 */
export function createRoom(plane: ControlPlane, caller: WorkspaceCaller, body: RoomCreation): ListedRoom {
  const { kind, description, visibility, invocationPolicy, participants = [] } = body;
  const title = inWrittenOrder(body.title);
  const isDirect = kind === "DIRECT";
  return plane.transaction<ListedRoom>(() => {
    const self = { id: caller.actorId, type: "MEMBER" } as const;
    // The caller is inserted separately below with a role of their own, so their entry in the list
    // is dropped. A direct room with only the caller in it therefore fails the next check.
    const others = participants
      .filter(({ id }) => id !== caller.actorId)
      .map((target) => requireCandidate(plane, caller, target));
    const [partner] = others;
    if (isDirect && (!partner || others.length !== 1))
      throw new ApiError(400, "GROUPCHAT_DIRECT_PARTICIPANT_REQUIRED");
    // Sorted so that both sides arrive at the same key: "b" writing to "a" and "a" writing to "b"
    // both give "a:b". Groups have null and are never looked up by it.
    const directKey = isDirect && partner ? [caller.actorId, partner.id].toSorted().join(":") : null;
    const appearance = createAppearances(plane, caller);
    const [existing] =
      directKey === null
        ? []
        : selectRooms(plane, fragment`workspace_id = ${caller.workspaceId} AND direct_key = ${directKey}`);
    if (existing) {
      // The key alone doesn't let the caller in; the room found must still be readable for them.
      requireReadable(plane, caller, existing.id);
      return roomView(plane, caller, existing, appearance);
    }
    if (!isDirect) requireFreeTitle(plane, caller, title);
    const id = newId();
    const coordinator = coordinatorOf(body);
    if (coordinator) requireCandidate(plane, caller, coordinator);
    // A direct room is stored as private whatever visibility was asked for, and takes the
    // partner's name as its title.
    plane.sql.run`INSERT INTO chat_rooms (id, workspace_id, kind, direct_key, title, description, visibility,
        invocation_policy, coordinator, updated_at)
      VALUES (${id}, ${caller.workspaceId}, ${kind}, ${directKey}, ${partner && isDirect ? partner.name : title},
        ${description}, ${isDirect ? "PRIVATE" : visibility}, ${invocationPolicy}, ${stored(coordinator)},
        ${plane.now()})`;
    const room = findRoom(plane, caller.workspaceId, id) as Room;
    // Two people share a direct room, so neither can delete it.
    const ownRole = partner?.type === "MEMBER" && isDirect ? "MEMBER" : "OWNER";
    // Must follow the room's INSERT, since the participant takes the room's id and latest sequence
    // from the stored row.
    insertParticipant(plane, room, requireCandidate(plane, caller, self), ownRole);
    // Keyed by type and id, so a coordinator who is also listed as a participant, or somebody
    // listed twice, is inserted once.
    const added = new Map(
      [...others, ...(coordinator ? [requireCandidate(plane, caller, coordinator)] : [])].map((each) => [
        `${each.type}:${each.id}`,
        each,
      ]),
    );
    for (const target of added.values()) {
      insertParticipant(plane, room, target, "MEMBER");
      if (target.type === "MEMBER") announceToMember(plane, caller, target.id, "GROUPCHAT_INVITED", id);
    }
    announceToMember(plane, caller, caller.actorId, "GROUPCHAT_CREATED", id);
    return roomView(plane, caller, room, appearance);
  });
}

/**
 * Replaces the settings as a whole. A direct room keeps its title and stays private, whatever the
 * body says about them.
 */
export function updateRoom(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  roomId: string,
  tag: string,
  body: RoomChange,
): ListedRoom {
  return plane.transaction<ListedRoom>(() => {
    const { room } = requireManager(plane, caller, roomId);
    requireVersion(tag, room.version, VERSION_CONFLICT);
    const isDirect = room.kind === "DIRECT";
    const title = isDirect ? room.title : inWrittenOrder(body.title);
    // An unchanged title isn't checked again, so other settings can be saved without it having to
    // be free.
    if (!isDirect && title !== room.title) requireFreeTitle(plane, caller, title, room.id);
    const coordinator = coordinatorOf(body);
    if (coordinator) {
      const candidate = requireCandidate(plane, caller, coordinator);
      // A coordinator has to be in the room. One who is there already keeps their row and role,
      // and a new one joins as a plain member.
      const isThere = participantsOf(plane, room).some(({ targetId }) => targetId === candidate.id);
      if (!isThere) insertParticipant(plane, room, candidate, "MEMBER");
    }
    plane.sql.run`UPDATE chat_rooms SET title = ${title}, description = ${body.description},
        visibility = ${isDirect ? "PRIVATE" : body.visibility}, invocation_policy = ${body.invocationPolicy},
        coordinator = ${stored(coordinator)}, version = version + 1 WHERE id = ${room.id}`;
    announceRoom(plane, caller, room, "GROUPCHAT_UPDATED");
    // Read again because the room in hand still has the old version; the caller needs the new one
    // as the tag for the next change.
    const updated = findRoom(plane, caller.workspaceId, room.id) as Room;
    return roomView(plane, caller, updated, createAppearances(plane, caller));
  });
}

/** The source of those that a member's desktop has begun there. */
export const recordedRunsIn = ({ id }: Pick<Room, "id">, caller: WorkspaceCaller, actorId: string) =>
  ({ type: "DIRECT", id: roomConversationId(hash("sha256", roomKey({ ...caller, actorId }, id))) }) as const;

/**
 * Takes the room away together with what hangs on it elsewhere: notifications, running work,
 * uploads and recorded runs. Only the owner may, so nobody can delete a direct room between two
 * members.
 */
export function deleteRoom(plane: ControlPlane, caller: WorkspaceCaller, roomId: string, tag: string): void {
  plane.transaction(() => {
    const { room, own } = requireParticipation(plane, caller, roomId);
    if (own.role !== "OWNER") throw accessDenied();
    requireVersion(tag, room.version, VERSION_CONFLICT);
    // Members, files and collaborations are collected before the room's row goes, because the
    // steps after the DELETE work from these lists.
    const members = participantsOf(plane, room).filter(({ type }) => type === "MEMBER");
    const files = plane.sql.all`SELECT DISTINCT file_id FROM chat_files WHERE room_id = ${room.id}`;
    const collaborations = selectCollaborations(plane, fragment`room_id = ${room.id}`);
    plane.sql.run`DELETE FROM chat_rooms WHERE id = ${room.id}`;
    plane.service(notifier).withdraw(room.workspaceId, { target: { type: "GROUP_CHAT", id: room.id } });
    // A collaboration without an attempt has nothing in the queue to cancel.
    for (const { attemptId } of collaborations)
      if (attemptId !== null) plane.service(executionQueue).cancel(attemptId, "USER_CANCELLED");
    deleteUnusedUploads(
      plane,
      files.map((row) => row["file_id"] as string),
    );
    // Each member's runs have a source derived from their own id, so they are forgotten one member
    // at a time. The members are also told one by one, from the list read earlier.
    for (const { targetId } of members) {
      plane.service(executionQueue).forget(targetId, recordedRunsIn(room, caller, targetId));
      announceToMember(plane, caller, targetId, "WORK_MESSAGE_VISIBILITY_CHANGED", room.id);
    }
    // The title goes into the audit entry only if the room was open to the workspace; a private
    // room is recorded by its id. The message figure is the last sequence reached.
    recordAudit(plane, caller, {
      action: "group-chat.deleted",
      targetType: "group-chat",
      targetId: room.id,
      riskLevel: "MEDIUM",
      ...(room.visibility === "WORKSPACE" && { targetDisplayName: room.title }),
      payload: { messages: room.latestSequence, members: members.length },
    });
  });
}

export function updatePreference(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  roomId: string,
  patch: RoomPreferenceChange,
): RoomPreference {
  return plane.transaction<RoomPreference>(() => {
    const { room, own } = requireParticipation(plane, caller, roomId);
    // Only null and undefined fall back to the stored value, so false and an empty nickname are
    // taken as given. The table holds the two flags as numbers.
    const preference = {
      muted: patch.muted ?? own.muted === 1,
      pinned: patch.pinned ?? own.pinned === 1,
      nickname: inWrittenOrder(patch.nickname ?? own.nickname),
    };
    const { muted, pinned, nickname } = preference;
    plane.sql.run`UPDATE chat_participants SET muted = ${Number(muted)}, pinned = ${Number(pinned)},
      nickname = ${nickname} WHERE id = ${own.id}`;
    // Everybody sees the name; the rest concerns only the member's own devices.
    const audience = nickname === own.nickname ? caller.actorId : undefined;
    announceRoom(plane, caller, room, "GROUPCHAT_PREFERENCE_UPDATED", {}, audience);
    return preference;
  });
}

/**
 * Puts up a new announcement and, unless it is silent, writes a message about it. Sending the same
 * request twice has no second effect while its content is still the current announcement.
 */
export function publishAnnouncement(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  roomId: string,
  tag: string,
  { clientMessageId, content, publishMode, fileIds }: RoomAnnouncementBody,
): void {
  plane.transaction(() => {
    const { room, own } = requireManager(plane, caller, roomId);
    const wasSent = plane.sql.get`SELECT 1 FROM chat_messages
      WHERE room_id = ${room.id} AND sender_id = ${caller.actorId} AND client_message_id = ${clientMessageId}`;
    // Once another one has replaced it, its publisher wants it back.
    if (wasSent && room.announcement?.content === content)
      return deleteRepeatedUploads(plane, caller, fileIds);
    // Checked only after the repeat above. A repeated request carries the tag from before its
    // first success and would otherwise end in a conflict.
    requireVersion(tag, room.version, VERSION_CONFLICT);
    const publisher = createAppearances(plane, caller)("MEMBER", caller.actorId, own.name);
    // Has to be read before saveFiles puts the new list under the same sequence 0.
    const earlierFiles = fileIdsOf(plane, room.id, 0);
    const announcement: NonNullable<Room["announcement"]> = {
      content,
      publishMode,
      publisherId: caller.actorId,
      publisherName: publisher.name,
      publishedAt: new Date(plane.now()).toISOString(),
    };
    requireFiles(plane, caller, fileIds);
    plane.sql.run`UPDATE chat_rooms SET announcement = ${JSON.stringify(announcement)}, version = version + 1
      WHERE id = ${room.id}`;
    saveFiles(plane, room.id, 0, fileIds);
    if (publishMode !== "SILENT") {
      // The base64url alphabet has no colon, so the text can't be confused with the separators of
      // the marker. "Hi" becomes "SGk".
      const text = Buffer.from(content).toString("base64url");
      // When an announcement is put up again, its client id already belongs to the earlier
      // message, so the new one goes without.
      appendMessage(plane, caller, room, {
        senderType: "MEMBER",
        senderId: caller.actorId,
        senderName: publisher.name,
        content: `cvn-group-chat-event:v1:announcement:${publishMode}:${text}`,
        clientMessageId: wasSent ? undefined : clientMessageId,
        fileIds,
      });
    }
    // Runs after the new list is saved, so a file that both announcements use is already listed
    // for the new one.
    deleteUnusedUploads(plane, earlierFiles);
    announceRoom(plane, caller, room, "GROUPCHAT_ANNOUNCEMENT_UPDATED");
  });
}
