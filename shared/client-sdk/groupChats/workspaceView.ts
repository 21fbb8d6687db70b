/*
 * Assembles the data behind a group chat page from several control plane requests. The main loader
 * starts its requests together and then joins their results: participant records become shown
 * participants, and these in turn give the caller's own messages their receipts. Reference data
 * has a loader of its own, which reaches the main one only as a callback, so the caller decides
 * whether it is fetched. Avatar ids are collected last, from a finished view. No state is kept
 * between calls.
 */
import type { DescribedWorker, OnlineState } from "../agents/workers.ts";
import type { ControlPlaneClient } from "../controlPlane/client.ts";
import type { MemberRecord } from "../controlPlane/operations/workspaces.ts";
import { isSameId, present } from "../validation/values.ts";
import {
  NEWEST_SEQUENCE,
  ROOM_MESSAGE_PAGE_SIZE,
  type ListedRoom,
  type ParticipantRecord,
  type RoomMessage,
} from "./records.ts";
import type {
  GroupChatWorkspaceView,
  MessageDirectoryEntry,
  ReceiptActor,
  ShownMessage,
  ShownParticipant,
} from "./views.ts";

/** What changes rarely: who is there, and what they can do. */
export interface GroupChatReferenceData {
  readonly members: readonly MemberRecord[];
  readonly directory: readonly MessageDirectoryEntry[];
  readonly skills: readonly { readonly id: string; readonly name: string }[];
}

/**
 * A busy worker counts as online, and one without a known state as offline.
 */
const isOnline = (state: OnlineState | undefined) => state === "ONLINE" || state === "BUSY";

/**
 * With `||`, empty text counts as missing: a blank role title gives way to the description, and
 * two blanks leave it undefined.
 */
const workerEntry = (worker: DescribedWorker): MessageDirectoryEntry =>
  present({
    id: worker.id,
    type: worker.workerKind,
    label: worker.name,
    avatarObjectId: worker.avatarObjectId,
    description: worker.roleTitle || worker.description || undefined,
    online: isOnline(worker.onlineState),
    roleTitle: worker.roleTitle || undefined,
  });

const memberEntry = ({
  actorId,
  displayName,
  avatarObjectId,
  position,
}: MemberRecord): MessageDirectoryEntry =>
  present({
    id: actorId,
    type: "MEMBER" as const,
    label: displayName,
    avatarObjectId: avatarObjectId ?? undefined,
    roleTitle: position?.name,
  });

/** Members come first. */
export async function loadGroupChatWorkspaceReferenceData(
  client: ControlPlaneClient,
  bearer: string,
  tenantId: string,
  workspaceId: string,
): Promise<GroupChatReferenceData> {
  // Members, workers and squads are required, so a failure of any of them rejects the whole load.
  // Orchestrations and skills are extras: their failure gives an empty list, which callers can't
  // tell from a workspace that has none.
  const [members, workers, squads, orchestrations, skills] = await Promise.all([
    client.listWorkspaceMembersV1(workspaceId, bearer),
    // Without their instructions, which are long.
    client.listWorkerSummariesV1(tenantId, workspaceId, bearer),
    client.listSquadsV1(tenantId, workspaceId, bearer),
    client.listExecutableOrchestrationsV1(tenantId, workspaceId, bearer).catch(() => []),
    client.listSkillNamesV1(tenantId, workspaceId, bearer).catch(() => []),
  ]);
  const squadEntries = squads.map(({ id, name, description, avatarObjectId }) =>
    present({
      id,
      type: "SQUAD" as const,
      label: name,
      description: description || undefined,
      avatarObjectId,
    }),
  );
  return {
    members,
    directory: [
      ...members.map(memberEntry),
      ...workers.map(workerEntry),
      ...squadEntries,
      ...orchestrations.map(({ id, name }) => ({ id, type: "ORCHESTRATION" as const, label: name })),
    ],
    skills,
  };
}

export interface WorkspaceViewRequest {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly bearer: string;
  readonly actorId: string;
  readonly roomId?: string | undefined;
  readonly beforeSequence?: number | undefined;
  /**
   * Missing or empty, it still goes along with the room list, but no message search is made.
   */
  readonly searchQuery?: string | undefined;
  /** Off when only the room itself is wanted, which is then the only one listed. */
  readonly listsRooms?: boolean;
  /** Undefined when only the conversation is wanted: the directory then stays empty. */
  readonly loadReferenceData?: (() => Promise<GroupChatReferenceData>) | undefined;
  readonly loadParticipants: (roomId: string) => Promise<readonly ParticipantRecord[]>;
}

/**
 * `id` belongs to the participation, `targetId` to the member or other party behind it;
 * comparisons with an actor id need the latter. An empty nickname falls back to the name.
 */
const shownParticipant = ({
  id,
  target,
  role,
  nickname,
  name,
  avatarObjectId,
  joinedAt,
  readSequence,
}: ParticipantRecord): ShownParticipant =>
  present({
    id,
    targetId: target.id,
    type: target.type,
    role,
    label: nickname || name,
    avatarObjectId,
    joinedAt,
    readSequence,
  });

/** Who has read one of the caller's own messages; those who joined later don't count. */
export function messageReceipt(
  { senderId, sequence, createdAt }: Pick<RoomMessage, "senderId" | "sequence" | "createdAt">,
  participants: readonly ShownParticipant[],
): NonNullable<ShownMessage["receipt"]> {
  const read: ReceiptActor[] = [];
  const unread: ReceiptActor[] = [];
  for (const { type, targetId, label, avatarObjectId, joinedAt, readSequence } of participants) {
    // Only members other than the sender get into either list. Someone who joined at the very
    // moment of the message still counts.
    if (type !== "MEMBER" || targetId === senderId || joinedAt > createdAt) continue;
    // Reading up to the message itself is enough: for sequence 7, a `readSequence` of 7 means read
    // and 6 unread.
    (readSequence >= sequence ? read : unread).push(present({ id: targetId, label, avatarObjectId }));
  }
  return { read, unread };
}

/**
 * Pinned rooms first, then the latest update, then the higher id, so that ties keep a stable
 * order. If only `other` is pinned, 1 - 0 is positive and puts it ahead. A room without
 * `updatedAt` compares as empty text and comes last among those pinned alike.
 */
export const byImportance = (one: ListedRoom, other: ListedRoom) =>
  Number(other.preference.pinned) - Number(one.preference.pinned) ||
  (other.updatedAt ?? "").localeCompare(one.updatedAt ?? "") ||
  other.id.localeCompare(one.id);

/** Reads the rooms, and with a room id that room's page, all at once. */
export async function loadGroupChatWorkspaceWithClient(
  client: ControlPlaneClient,
  request: WorkspaceViewRequest,
): Promise<GroupChatWorkspaceView> {
  const { tenantId, workspaceId, bearer, actorId, roomId, searchQuery = "" } = request;
  const path = [tenantId, workspaceId] as const;
  const before = request.beforeSequence ?? NEWEST_SEQUENCE;
  // One failure here rejects the whole view. `rooms` stays undefined when no list was asked for,
  // which differs from an empty list: only the former is replaced by the active room below.
  const [rooms, detail, participantRecords, reference, foundMessages] = await Promise.all([
    request.listsRooms === false ? undefined : client.listGroupChatsV1(...path, searchQuery, bearer),
    roomId === undefined
      ? undefined
      : client.getGroupChatV1(...path, roomId, before, ROOM_MESSAGE_PAGE_SIZE, 0, "", bearer),
    roomId === undefined ? [] : request.loadParticipants(roomId),
    request.loadReferenceData?.(),
    searchQuery === ""
      ? []
      : client.searchGroupChatMessagesV1(...path, searchQuery, roomId, undefined, undefined, bearer),
  ]);
  const participants = participantRecords.map(shownParticipant);
  const own = reference?.members.find((member) => isSameId(member.actorId, actorId));
  // Stands in for the caller's avatar when the reference data wasn't loaded or has none. The type
  // is checked too, so that only a member's participation can match.
  const ownParticipation = participants.find(
    ({ type, targetId }) => type === "MEMBER" && isSameId(targetId, actorId),
  );
  // Receipts go only on the caller's own messages in the loaded page; search results are passed on
  // without them.
  const messages = (detail?.messages ?? []).map((message): ShownMessage =>
    message.senderType === "MEMBER" && isSameId(message.senderId, actorId)
      ? { ...message, receipt: messageReceipt(message, participants) }
      : message,
  );
  // `toSorted` copies, so the client's list keeps its order. `latestSequence` is that of the last
  // message in this page, or 0 without messages; it describes the page, not the room as a whole.
  return present({
    currentActorId: actorId,
    currentActorAvatarObjectId: own?.avatarObjectId ?? ownParticipation?.avatarObjectId,
    currentActorAvatarPreset: own?.avatarPreset ?? undefined,
    currentActorGender: own?.gender,
    rooms: (rooms ?? (detail ? [detail.group] : [])).toSorted(byImportance),
    directory: reference?.directory ?? [],
    activeRoom: detail?.group,
    currentRole: detail?.group.currentRole,
    participants,
    messages,
    latestSequence: messages.at(-1)?.sequence ?? 0,
    nextBeforeSequence: detail?.next?.beforeSequence,
    messageVisibilityVersion: detail?.messageVisibilityVersion ?? 0,
    announcement: detail?.announcement,
    pinnedMessage: detail?.pinnedMessage,
    collaborations: detail?.collaborations ?? [],
    externalBindings: detail?.externalBindings ?? [],
    skills: reference?.skills ?? [],
    foundMessages,
  });
}

/** Every picture that the view shows a person or worker by. */
export function avatarObjectIds(view: GroupChatWorkspaceView): string[] {
  const ids = [
    ...view.rooms.flatMap((room) => room.avatarObjectIds),
    ...view.directory.map(({ avatarObjectId }) => avatarObjectId),
    ...view.participants.map(({ avatarObjectId }) => avatarObjectId),
    ...view.messages.map(({ senderAvatarObjectId }) => senderAvatarObjectId),
    view.currentActorAvatarObjectId,
  ];
  // The same person can turn up in the directory, as a participant and as a sender, so ids are
  // reduced to their first occurrence: a, undefined, a, b gives a, b.
  return [...new Set(ids.filter((id) => id !== undefined))];
}
