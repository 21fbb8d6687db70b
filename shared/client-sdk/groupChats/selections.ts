/*
 * Checks the input for deleting and for forwarding selected messages. Both parse functions run a
 * strict schema, which refuses unknown keys, and both schemas spread the same selection fields, so
 * a change to those affects both.
 */
import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { list, normalizedUuid, trimmed, uniqueBy } from "../validation/schemas.ts";
import { PARTICIPANT_TYPES } from "./records.ts";

/** What people do with selected messages of a room ("GROUP") or of a conversation with a worker ("DIRECT"). */

export const MAX_SELECTED_MESSAGES = 100;
/**
 * Applies to rooms and recipients separately, so one forward may name 20 of each, 40 in all.
 */
export const MAX_FORWARD_TARGETS = 20;
export const MAX_FORWARD_NOTE_LENGTH = 2000;

export const selectionFields = () => ({
  channel: z.enum(["GROUP", "DIRECT"]),
  conversationId: normalizedUuid,
  messageIds: list(normalizedUuid, MAX_SELECTED_MESSAGES, 1).check(uniqueBy()),
});

/**
 * Gives bare fields, not a schema, so the caller decides how strict the object around them is.
 */
export const targetFields = () => ({ id: normalizedUuid, type: z.enum(PARTICIPANT_TYPES) });

const deletionSchema = z.lazy(() => z.strictObject(selectionFields()));

/**
 * `roomIds` must be present but may be empty, and missing recipients count as none. No rooms and
 * one recipient pass as 0 + 1; no rooms and no recipients are refused.
 */
const forwardSchema = z.lazy(() =>
  z
    .strictObject({
      ...selectionFields(),
      /** Repeating it forwards nothing twice. */
      requestId: normalizedUuid,
      /** Message by message, or as one record of the talk. */
      mode: z.enum(["SEPARATE", "MERGED"]),
      roomIds: list(normalizedUuid, MAX_FORWARD_TARGETS).check(uniqueBy()),
      /** Written to directly. */
      recipients: z.optional(list(z.strictObject(targetFields()), MAX_FORWARD_TARGETS)),
      note: z.optional(trimmed(MAX_FORWARD_NOTE_LENGTH, false)),
    })
    .check(z.refine(({ roomIds, recipients = [] }) => roomIds.length + recipients.length > 0)),
);

export type WorkMessageDeletion = z.infer<typeof deletionSchema>;
export type GroupChatForwardInput = z.infer<typeof forwardSchema>;

export interface WorkMessageDeletionResult {
  readonly messageIds: readonly string[];
  readonly sequences: readonly number[];
  readonly messageVisibilityVersion: number;
}

export const parseWorkMessageDeleteInput = (value: unknown): WorkMessageDeletion =>
  parse(deletionSchema, value, "WORK_MESSAGE_DELETE_INVALID");

export const parseGroupChatForwardInput = (value: unknown): GroupChatForwardInput =>
  parse(forwardSchema, value, "GROUP_CHAT_FORWARD_INVALID");
