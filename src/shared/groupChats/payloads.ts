/*
 * Reads and writes the payload parts of group chat requests: a room's settings, a user's
 * preferences for it, announcements, lists of ids and client message ids. `roomInput` and
 * `announcementInput` pair a `put`, which lays the fields straight into the payload, with a
 * `take`, which checks them and builds a new object. The other readers take a value or a key and
 * refuse the whole payload when it doesn't fit.
 */
import {
  COORDINATOR_TYPES,
  INVOCATION_POLICIES,
  MAX_ANNOUNCEMENT_FILES,
  PARTICIPANT_TYPES,
  PUBLISH_MODES,
  ROOM_KINDS,
  ROOM_VISIBILITIES,
  type GroupChatRoomInput,
  type PublishMode,
} from "@corvane/client-sdk/groupChats/records.ts";
import { MAX_FORWARD_TARGETS } from "@corvane/client-sdk/groupChats/selections.ts";
import type { Argument } from "../ipc/contract.ts";
import {
  assertExactKeys,
  assertRequiredAndOptionalKeys,
  readBoolean,
  readField,
  readOneOf,
  readRecord,
  readString,
  readStringArrayAllowEmpty,
  refusePayload,
} from "../ipc/payload.ts";
import { messageAttachments, readMessageAttachments, type MessageAttachment } from "./attachments.ts";

const REQUIRED_ROOM_KEYS = ["title", "description", "visibility"] as const;
const OPTIONAL_ROOM_KEYS = ["kind", "invocationPolicy", "participants", "coordinator"] as const;
const MAX_INITIAL_PARTICIPANTS = 100;

/**
 * The exact keys keep a page from slipping further fields into a participant or coordinator. The
 * caller chooses which types are allowed.
 */
function readTarget<const Type extends string>(value: unknown, types: readonly Type[]) {
  assertExactKeys(readRecord(value), ["id", "type"]);
  const type = readOneOf(value, "type", types);
  return { id: readString(value, "id"), type };
}

/**
 * Other keys aren't refused here, since the payload that `roomInput` reads also carries arguments
 * such as `workspaceId`. They just don't get into the result.
 */
export function readGroupRoomInput(payload: unknown): GroupChatRoomInput {
  const has = (key: string) => Object.hasOwn(readRecord(payload), key);
  const visibility = readOneOf(payload, "visibility", ROOM_VISIBILITIES);
  // Only a missing key gets the usual value. One that is there but holds undefined goes to the
  // reader.
  const kind = has("kind") ? readOneOf(payload, "kind", ROOM_KINDS) : "GROUP";
  const invocationPolicy = has("invocationPolicy")
    ? readOneOf(payload, "invocationPolicy", INVOCATION_POLICIES)
    : "EXPLICIT_MENTION";
  // Without the key this is false, and spreading false below adds nothing, so the result has no
  // `coordinator` at all.
  const coordinator = has("coordinator") && readTarget(readField(payload, "coordinator"), COORDINATOR_TYPES);
  const listed = has("participants") ? readField(payload, "participants") : undefined;
  // Here undefined counts as absent. 100 participants pass, while 101 are refused before any of
  // them is read.
  if (listed !== undefined && !(Array.isArray(listed) && listed.length <= MAX_INITIAL_PARTICIPANTS))
    refusePayload();
  const participants = listed?.map((each: unknown) => readTarget(each, PARTICIPANT_TYPES));
  return {
    title: readString(payload, "title"),
    description: readString(payload, "description"),
    visibility,
    kind,
    invocationPolicy,
    ...(coordinator && { coordinator }),
    ...(participants && { participants }),
  };
}

/** Spread into the payload. */
export const roomInput: Argument<GroupChatRoomInput> = {
  required: REQUIRED_ROOM_KEYS,
  optional: OPTIONAL_ROOM_KEYS,
  put(payload, input) {
    // Undefined values are left out because `take` goes by whether a key exists: a `kind` of
    // undefined would miss its default.
    for (const key of [...REQUIRED_ROOM_KEYS, ...OPTIONAL_ROOM_KEYS])
      if (input[key] !== undefined) payload[key] = input[key];
    return payload;
  },
  take: readGroupRoomInput,
};

export interface PreferencePatch {
  readonly muted?: boolean;
  readonly pinned?: boolean;
  readonly nickname?: string;
}

export function readPreferencePatch(value: unknown): PreferencePatch {
  const patch = readRecord(value);
  assertRequiredAndOptionalKeys(patch, [], ["muted", "pinned", "nickname"]);
  // Each field is copied only if its key is there, so that "not changed" stays apart from false or
  // an empty nickname. `muted: false` is kept, and an empty patch gives {}.
  return {
    ...(Object.hasOwn(patch, "muted") && { muted: readBoolean(patch, "muted") }),
    ...(Object.hasOwn(patch, "pinned") && { pinned: readBoolean(patch, "pinned") }),
    ...(Object.hasOwn(patch, "nickname") && { nickname: readString(patch, "nickname") }),
  };
}

export interface AnnouncementInput {
  readonly content: string;
  readonly publishMode: PublishMode;
  /** Files of the current announcement that the new one keeps. */
  readonly existingFileIds: readonly string[];
  readonly attachments: readonly MessageAttachment[];
}

/** Spread into the payload. Kept and new files share one limit. */
export const announcementInput: Argument<AnnouncementInput> = {
  required: ["content", "publishMode", "existingFileIds", "attachments"],
  // Object.assign returns the payload itself, so the attachments, with their bytes copied, land in
  // the same object.
  put: (payload, { content, publishMode, existingFileIds, attachments }) =>
    messageAttachments.put(Object.assign(payload, { content, publishMode, existingFileIds }), attachments),
  take(payload) {
    // The kept ids must be read first, as their number lowers the limit for new files. With a
    // limit of 10, 4 kept ids leave room for 6 files. The difference can't fall below zero,
    // because more ids than the limit are refused here.
    const existingFileIds = readStringArrayAllowEmpty(payload, "existingFileIds", MAX_ANNOUNCEMENT_FILES);
    return {
      existingFileIds,
      attachments: readMessageAttachments(payload, MAX_ANNOUNCEMENT_FILES - existingFileIds.length),
      content: readString(payload, "content"),
      publishMode: readOneOf(payload, "publishMode", PUBLISH_MODES),
    };
  },
};

export const readFileIds = (payload: unknown, key: string): readonly string[] =>
  readStringArrayAllowEmpty(payload, key, MAX_ANNOUNCEMENT_FILES);

export const readTargetIds = (payload: unknown, key: string): readonly string[] =>
  readStringArrayAllowEmpty(payload, key, MAX_FORWARD_TARGETS);

/**
 * A UUID of version 1 to 8 in either case, alone or followed by ":note". The anchors allow nothing
 * before or after it.
 */
const CLIENT_MESSAGE_ID =
  /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}(?::note)?$/i;

export function readClientMessageId(payload: unknown, key: string): string {
  const id = readString(payload, key);
  // The id is returned as it was written, without lower-casing.
  return CLIENT_MESSAGE_ID.test(id) ? id : refusePayload();
}
