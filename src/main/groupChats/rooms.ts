/*
 * Reads rooms from the control plane, checks what comes back against schemas, and checks what a
 * form holds before it is written. `loadDetail` joins a room, its participants and the directory
 * into one view, which `updateRoom` also uses to get the room as it stands now. `createRoom` and
 * `updateRoom` share the checks of `updateBody`; creation adds the kind and the first
 * participants. Nothing is kept between calls.
 */
import {
  INVOCATION_POLICIES,
  MAX_ROOM_DESCRIPTION_LENGTH,
  MAX_ROOM_TITLE_LENGTH,
  NEWEST_SEQUENCE,
  PARTICIPANT_TYPES,
  ROOM_MESSAGE_PAGE_SIZE,
  ROOM_VISIBILITIES,
  type GroupChatRoom,
  type GroupChatRoomInput,
  type ParticipantType,
} from "@corvane/client-sdk/groupChats/records.ts";
import {
  messageSchema,
  participantSchema,
  responseList,
  roomSchema,
} from "@corvane/client-sdk/groupChats/responses.ts";
import type { GroupChatParticipant, GroupChatRoomDetail } from "@corvane/client-sdk/groupChats/views.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { requireMerged } from "@corvane/client-sdk/validation/mergeEdit.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { isCount, isOneOf, isSameId, isUuid, present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkspaceApiScope } from "../identity/workspaceScope.ts";
import { groupChatCode, requireId, requireText, strongTag, type GroupChatContext } from "./context.ts";
import { compareCandidates, loadDirectory, unnamedLabel } from "./directory.ts";

const RESPONSE_INVALID = groupChatCode("RESPONSE_INVALID");
/**
 * Without the prefix of `groupChatCode`, because it is compared with the code in a failure from
 * the control plane and thrown on in that form.
 */
const TITLE_EXISTS = "GROUPCHAT_TITLE_EXISTS";

export const parseRoom = (value: unknown): GroupChatRoom => parse(roomSchema, value, RESPONSE_INVALID);

/**
 * The cursor excludes its own sequence, so 1 is the least that is accepted; 0 is a count but is
 * refused here.
 */
export function requireCursor(sequence: number): void {
  if (!isCount(sequence) || sequence < 1) throw new Error(groupChatCode("CURSOR_INVALID"));
}

/**
 * The latest change comes first. Times are compared as text, a room without one counts as "" and
 * goes last, and rooms changed at the same time are ordered by falling id so that the order stays
 * the same between reads.
 */
function compareRooms(one: GroupChatRoom, other: GroupChatRoom): number {
  const [first = "", second = ""] = [one.updatedAt, other.updatedAt];
  if (first !== second) return first < second ? 1 : -1;
  return one.id < other.id ? 1 : -1;
}

export const parseRooms = (value: unknown): GroupChatRoom[] =>
  parse(responseList(roomSchema), value, RESPONSE_INVALID).toSorted(compareRooms);

const participantsSchema = responseList(participantSchema);

/**
 * The type is part of the key, so that equal ids of different types don't share a label.
 */
export const labelKey = (type: ParticipantType, id: string): string => `${type}:${id}`;

/** The label is the first that exists: the room's, "我", the directory's, or the type with the id's beginning. */
export function parseParticipants(
  value: unknown,
  actorId: string,
  labels: ReadonlyMap<string, string>,
): GroupChatParticipant[] {
  return parse(participantsSchema, value, RESPONSE_INVALID).map(
    ({ id, target: { id: targetId, type }, role, nickname, joinedAt }) => {
      const own = type === "MEMBER" && targetId === actorId ? "我" : undefined;
      // An empty nickname is passed over by `||`, while `??` passes over only what is absent: an
      // empty label from the directory would stand.
      const label = nickname || (own ?? labels.get(labelKey(type, targetId)) ?? unnamedLabel(type, targetId));
      return { id, targetId, type, role, label, joinedAt };
    },
  );
}

export async function loadDetail(
  scope: WorkspaceApiScope,
  roomId: string,
  beforeSequence = NEWEST_SEQUENCE,
): Promise<GroupChatRoomDetail> {
  const { api, actorId } = scope;
  // The three reads run together, and if one fails the whole detail fails.
  const [detail, participantList, directory] = await Promise.all([
    api.getGroupChatV1(roomId, beforeSequence, ROOM_MESSAGE_PAGE_SIZE, 0, ""),
    api.listGroupChatParticipantsV1(roomId),
    loadDirectory(scope),
  ]);
  const room = parseRoom(detail.group);
  // A response about another room is refused instead of being shown under the id that was asked
  // for.
  if (!isSameId(room.id, roomId)) throw new Error(RESPONSE_INVALID);
  const messages = parse(responseList(messageSchema), detail.messages, RESPONSE_INVALID).toSorted(
    (one, other) => one.sequence - other.sequence,
  );
  const labels = new Map(directory.map(({ type, id, label }) => [labelKey(type, id), label]));
  const participants = parseParticipants(participantList, actorId, labels);
  const taken = new Set(participants.map(({ type, targetId }) => labelKey(type, targetId)));
  const next = detail.next?.beforeSequence;
  // Sorting has put the newest message last, so sequences 3, 1, 2 give a `latestSequence` of 3;
  // with no messages it is 0. It belongs to the page that was read, so with an earlier cursor it
  // isn't the room's newest. Candidates are those in the directory without the user and without
  // whoever already takes part.
  return present({
    room,
    messages,
    participants,
    candidates: directory
      .filter(({ type, id }) => id !== actorId && !taken.has(labelKey(type, id)))
      .toSorted(compareCandidates),
    latestSequence: messages.at(-1)?.sequence ?? 0,
    currentRole: participants.find(({ type, targetId }) => type === "MEMBER" && targetId === actorId)?.role,
    nextBeforeSequence: isCount(next) && next > 0 ? next : undefined,
  });
}

/** The checks stand in the order in which their codes are reported. */
function updateBody(input: GroupChatRoomInput) {
  if (!isOneOf(input.visibility, ROOM_VISIBILITIES)) throw new Error(groupChatCode("VISIBILITY_INVALID"));
  // An unknown policy becomes EXPLICIT_MENTION, whereas an unknown visibility is an error.
  const invocationPolicy =
    INVOCATION_POLICIES.find((policy) => policy === input.invocationPolicy) ?? "EXPLICIT_MENTION";
  const needsCoordinator = invocationPolicy !== "EXPLICIT_MENTION";
  if (needsCoordinator && !input.coordinator) throw new Error(groupChatCode("COORDINATOR_REQUIRED"));
  // The coordinator goes along only when the policy needs one; spreading `false` adds no field.
  return {
    title: requireText(input.title, MAX_ROOM_TITLE_LENGTH, "TITLE_INVALID"),
    description: requireText(input.description, MAX_ROOM_DESCRIPTION_LENGTH, "DESCRIPTION_INVALID", 0),
    visibility: input.visibility,
    invocationPolicy,
    ...(needsCoordinator && { coordinator: input.coordinator }),
  };
}

function creationBody(input: GroupChatRoomInput) {
  const fields = updateBody(input);
  const kind = input.kind === "DIRECT" ? "DIRECT" : "GROUP";
  // Only id and type are copied. Without a list this stays undefined, and the body then has no
  // `participants` field at all.
  const participants = input.participants?.map(({ id, type }) => {
    if (!isUuid(id) || !isOneOf(type, PARTICIPANT_TYPES))
      throw new Error(groupChatCode("PARTICIPANT_INVALID"));
    return { id, type };
  });
  // A missing list fails here too, since `undefined` isn't 1.
  if (kind === "DIRECT" && participants?.length !== 1)
    throw new Error(groupChatCode("DIRECT_PARTICIPANT_REQUIRED"));
  return { ...fields, kind, ...(participants && { participants }) } as const;
}

export async function createRoom(
  core: GroupChatContext,
  workspaceId: string,
  input: GroupChatRoomInput,
): Promise<GroupChatRoom> {
  const { api } = await core.context(workspaceId);
  const body = creationBody(input);
  try {
    return parseRoom(await api.createGroupChatV1(body));
  } catch (cause) {
    // Only the taken title gets a plain error of its own; other failures go on unchanged.
    throw failureField(cause, "code") === TITLE_EXISTS ? new Error(TITLE_EXISTS, { cause }) : cause;
  }
}

/** What a room's form holds. */
const roomFields = ({
  title,
  description,
  visibility,
  invocationPolicy = "EXPLICIT_MENTION",
  coordinator,
}: GroupChatRoomInput): GroupChatRoomInput => ({
  title: title.trim(),
  description: trimText(description),
  visibility,
  invocationPolicy,
  coordinator:
    invocationPolicy !== "EXPLICIT_MENTION" && coordinator
      ? { id: coordinator.id, type: coordinator.type }
      : undefined,
});

/** Writes what differs from what the user has `seen`, and nothing over what somebody else has changed since. */
export async function updateRoom(
  core: GroupChatContext,
  workspaceId: string,
  roomId: string,
  input: GroupChatRoomInput,
  seen: GroupChatRoomInput,
): Promise<void> {
  requireId(roomId, "ID_INVALID");
  const scope = await core.context(workspaceId);
  // Read anew, since this copy serves both as the current side of the merge and as the source of
  // the tag.
  const { room } = await loadDetail(scope, roomId);
  // All three sides pass through `roomFields`, so that " Release " and "Release" don't count as a
  // change. If the user saw an empty description and edits only the title, a description that
  // somebody has written meanwhile stays; if both changed the description differently, the merge
  // throws.
  const merged = requireMerged(roomFields(seen), roomFields(input), roomFields(room));
  await scope.api.updateGroupChatV1(roomId, strongTag(room), updateBody(merged));
}
