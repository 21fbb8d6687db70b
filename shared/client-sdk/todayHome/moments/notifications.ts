/*
 * Checks the messages by which a desktop claims the announcement of a moment and later reports on
 * it. A claim request carries its own id, the answer says whether the claim was granted, and the
 * acknowledgement names the claim and whether it was delivered. Requests refuse unknown keys.
 */
import * as z from "zod/mini";
import { parse } from "../../validation/parse.ts";
import { timestamp, uuid } from "../../validation/schemas.ts";
import { createUuidV7 } from "../../validation/uuid.ts";
import { INVALID_REQUEST, INVALID_RESPONSE, momentId } from "./fields.ts";

/** Of a member's desktops, the one that holds the claim announces a moment. */

export const claimMutationSchema = z.lazy(() => z.strictObject({ clientRequestId: momentId }));

export const parseTodayMomentNotificationClaimMutation = (value: unknown) =>
  parse(claimMutationSchema, value, INVALID_REQUEST);

export const acknowledgementSchema = z.lazy(() => z.strictObject({ claimId: uuid, delivered: z.boolean() }));

export const parseTodayMomentNotificationAcknowledgement = (value: unknown) =>
  parse(acknowledgementSchema, value, INVALID_REQUEST);

/**
 * Only a granted claim has an id, an end time and a post. Callers must test `state` before they
 * read those; `messageId` is there in both cases.
 */
const claimSchema = z.lazy(() =>
  z.discriminatedUnion("state", [
    z.object({
      state: z.literal("claimed"),
      messageId: uuid,
      claimId: uuid,
      claimUntil: timestamp,
      postId: momentId,
    }),
    z.object({ state: z.literal("unavailable"), messageId: uuid }),
  ]),
);

export type TodayMomentNotificationClaim = z.infer<typeof claimSchema>;

export const parseTodayMomentNotificationClaim = (value: unknown): TodayMomentNotificationClaim =>
  parse(claimSchema, value, INVALID_RESPONSE);

export interface TodayMomentNotificationReceipt {
  readonly acknowledged: boolean;
}

/** A fresh id for a request that may be repeated, or cancelled by it. */
export const createTodayMomentNotificationNonce = (): string => createUuidV7();
