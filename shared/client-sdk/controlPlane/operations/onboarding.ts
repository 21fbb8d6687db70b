/*
 * Describes how a person answers an invitation and goes through onboarding. An invitation is
 * checked, accepted or rejected by its secret, which travels in the body and not in the path.
 * Onboarding is resumed, answered or skipped step by step, and completed, and each of these
 * returns the flow's record.
 */
import * as z from "zod/mini";
import { boundedString, line, list } from "../../validation/schemas.ts";
import { CLOUD_WAITLIST_DOCUMENT, CLOUD_WAITLIST_PURPOSES } from "../../identity/onboarding.ts";
import { body, entityTag, operation } from "../operation.ts";

export interface InvitationRecord {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly email: string;
  readonly role: string;
  readonly loginAccount?: string;
  readonly status: string;
  readonly expiresAt: string;
}

export interface AcceptedMembershipRecord {
  readonly workspaceId: string;
  readonly role: string;
  readonly version: number;
}

/**
 * The state of the flow after a call. Answering and skipping a step also send an entity tag, but
 * resuming and completing don't.
 */
export interface OnboardingFlowRecord {
  readonly tenantId: string;
  readonly userId: string;
  readonly state: string;
  readonly version: number;
}

/**
 * The password may be left out, but the secret may not.
 */
const invitationAcceptance = z.lazy(() =>
  z.object({ secret: line(100), password: z.optional(boundedString(1000)) }),
);
const invitationRejection = z.lazy(() => z.object({ secret: line(100) }));
/**
 * Every answer must say that it came from "USER"; another source is refused.
 */
const stepAnswer = z.lazy(() => z.object({ step: line(40), value: line(500), source: z.literal("USER") }));
const stepSkip = z.lazy(() => z.object({ step: line(40) }));
/**
 * The first entry of CLOUD_WAITLIST_PURPOSES is mandatory and the others are optional: a list with
 * only the second fails. Reordering that constant would change which purpose is required.
 */
const waitlistRequest = z.lazy(() =>
  z.object({
    documentVersion: z.literal(CLOUD_WAITLIST_DOCUMENT),
    purposes: list(z.enum(CLOUD_WAITLIST_PURPOSES)).check(
      z.refine((purposes) => purposes.includes(CLOUD_WAITLIST_PURPOSES[0])),
    ),
  }),
);

/**
 * Only the invitation check is public. It sends a bare string without a schema, unlike accepting
 * and rejecting, which send objects.
 */
export const onboardingOperations = {
  /** Whoever holds the invitation's secret may see what it is for, also without an account. */
  checkInvitationV1: operation("POST /v1/invitations:check", body<string>())
    .returns<InvitationRecord>()
    .public(),
  acceptInvitationV1: operation(
    "POST /v1/invitations:accept",
    body(invitationAcceptance),
  ).returns<AcceptedMembershipRecord>(),
  rejectInvitationV1: operation("POST /v1/invitations:reject", body(invitationRejection)),

  resumeOnboardingV1: operation("GET /v1/me/onboarding").returns<OnboardingFlowRecord>(),
  updateUserOnboardingV1: operation(
    "PUT /v1/users/{userId}/onboarding",
    "userId",
    entityTag,
    body(stepAnswer),
  ).returns<OnboardingFlowRecord>(),
  skipOnboardingV1: operation(
    "POST /v1/me/onboarding:skip",
    entityTag,
    body(stepSkip),
  ).returns<OnboardingFlowRecord>(),
  joinCloudWaitlistV1: operation("POST /v1/me/cloud-waitlist", entityTag, body(waitlistRequest)),
  completeOnboardingV1: operation("POST /v1/me/onboarding:complete").returns<OnboardingFlowRecord>(),
};
