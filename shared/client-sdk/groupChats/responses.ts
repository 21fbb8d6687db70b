/*
 * Turns untyped reply values into rooms, messages and participants. Small transforms first even
 * out a raw value, such as null into absent or a non-string into a fallback, and the schema piped
 * behind them then checks the outcome, so an evened-out value can still be refused. Most schemas
 * sit in `z.lazy`, which builds them on first use instead of on import.
 */
import * as z from "zod/mini";
import type { Schema } from "../validation/parse.ts";
import { count, integer, mapped, piped, timestamp, uuid } from "../validation/schemas.ts";
import { isPlainText, isRecord, isString } from "../validation/values.ts";
import {
  COORDINATOR_TYPES,
  INVOCATION_POLICIES,
  MAX_ROOM_DESCRIPTION_LENGTH,
  MAX_ROOM_MESSAGE_LENGTH,
  MAX_ROOM_NICKNAME_LENGTH,
  MAX_ROOM_TITLE_LENGTH,
  MESSAGE_SENDER_TYPES,
  PARTICIPANT_TYPES,
  type CoordinatorType,
  type GroupChatMessage,
  type GroupChatRoom,
  type ParticipantTarget,
} from "./records.ts";

/**
 * The replies of the control plane about rooms. Newer control planes may know more kinds of visibility or
 * policy, which read as the narrowest one; anything else that is wrong refuses the reply.
 */

/** Ids also come as records that hold the text under `value`. */
export const responseId: Schema<string> = z.lazy(() =>
  z.pipe(
    z.transform((value: unknown): unknown => (isRecord(value) ? value["value"] : value)),
    uuid,
  ),
);

/**
 * `??` replaces null alone, so 0, false and "" go on to the next check. It is needed because
 * `z.optional` accepts undefined but not null.
 */
const absentWhenNull = (value: unknown): unknown => value ?? undefined;
const absentWhenEmpty = (value: unknown): unknown => (value === "" ? undefined : absentWhenNull(value));

const optionalDate = () => z.pipe(z.transform(absentWhenEmpty), z.optional(timestamp));

/** Unchanged; anything but a string becomes the fallback. */
export const responseText = (max: number, fallback = ""): Schema<string> =>
  z.pipe(
    z.transform((value: unknown) => (isString(value) ? value : fallback)),
    z.string().check(z.refine((value) => value.length <= max && isPlainText(value))),
  );

/**
 * Compares exactly and never fails: "WORKSPACE" stays, while "workspace", null or an unknown kind
 * becomes the fallback.
 */
const oneOfOr = <const Value extends string>(allowed: readonly Value[], fallback: Value): Schema<Value> =>
  z.transform((value: unknown) => allowed.find((each) => each === value) ?? fallback);

/**
 * The id is checked before the type is looked at, so a malformed id refuses the room even if the
 * type is unknown.
 */
const coordinator: Schema<ParticipantTarget<CoordinatorType> | undefined> = z.lazy(() =>
  z.pipe(
    z.transform(absentWhenNull),
    z.optional(
      mapped(z.object({ id: responseId, type: z.unknown() }), ({ id, type }) => {
        const known = COORDINATOR_TYPES.find((each) => each === type);
        // An unknown type gives undefined, and the room then reads as one without a coordinator.
        return known && { id, type: known };
      }),
    ),
  ),
);

/**
 * Anything but a record reads as {}, which gives muted false, pinned false and an empty nickname.
 * Only the boolean true sets a flag; "true" or 1 does not.
 */
const preference = z.lazy(() =>
  z.pipe(
    z.transform((value: unknown) => (isRecord(value) ? value : {})),
    z.object({
      muted: z.transform((value: unknown) => value === true),
      pinned: z.transform((value: unknown) => value === true),
      nickname: responseText(MAX_ROOM_NICKNAME_LENGTH),
    }),
  ),
);

/**
 * Used only when the title is not a string; an empty title stays empty.
 */
export const UNTITLED_ROOM = "未命名群聊";

export const roomSchema: Schema<GroupChatRoom> = z.lazy(() =>
  z.object({
    id: responseId,
    title: responseText(MAX_ROOM_TITLE_LENGTH, UNTITLED_ROOM),
    description: responseText(MAX_ROOM_DESCRIPTION_LENGTH),
    visibility: oneOfOr(["PRIVATE", "WORKSPACE"], "PRIVATE"),
    unreadCount: count,
    version: count,
    kind: oneOfOr(["GROUP", "DIRECT"], "GROUP"),
    invocationPolicy: oneOfOr(INVOCATION_POLICIES, "EXPLICIT_MENTION"),
    coordinator,
    updatedAt: optionalDate(),
    preference,
  }),
);

export const messageSchema: Schema<GroupChatMessage> = z.lazy(() =>
  z.object({
    id: responseId,
    senderId: responseId,
    senderType: z.enum(MESSAGE_SENDER_TYPES),
    content: responseText(MAX_ROOM_MESSAGE_LENGTH),
    sequence: integer(1),
    replyTo: z.pipe(z.transform(absentWhenNull), z.optional(responseId)),
    createdAt: timestamp,
    recalledAt: optionalDate(),
  }),
);

/**
 * Trimming comes after the length check, so spaces around a nickname count towards its limit.
 */
export const participantSchema = z.lazy(() =>
  z.object({
    id: responseId,
    target: z.object({ id: responseId, type: z.enum(PARTICIPANT_TYPES) }),
    role: responseText(32, "MEMBER"),
    nickname: mapped(responseText(MAX_ROOM_NICKNAME_LENGTH), (value) => value.trim()),
    joinedAt: timestamp,
  }),
);

/** A list that a reply may leave out. */
export const responseList = <Item>(item: Schema<Item>): Schema<Item[]> =>
  piped(
    z.transform((value: unknown) => value ?? []),
    z.array(item),
  );
