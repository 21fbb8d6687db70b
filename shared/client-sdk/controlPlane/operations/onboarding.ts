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

export interface OnboardingFlowRecord {
  readonly tenantId: string;
  readonly userId: string;
  readonly state: string;
  readonly version: number;
}

export const onboardingOperations = {
  /** Whoever holds the invitation's secret may see what it is for, also without an account. */
  checkInvitationV1: operation("POST /v1/invitations:check", body<string>())
    .returns<InvitationRecord>()
    .open(),
  acceptInvitationV1: operation(
    "POST /v1/invitations:accept",
    body<{ secret: string; password?: string }>(),
  ).returns<AcceptedMembershipRecord>(),
  rejectInvitationV1: operation("POST /v1/invitations:reject", body<{ secret: string }>()),

  resumeOnboardingV1: operation("GET /v1/me/onboarding").returns<OnboardingFlowRecord>(),
  updateUserOnboardingV1: operation(
    "PUT /v1/users/{userId}/onboarding",
    "userId",
    entityTag,
    body<{ step: string; value: string; source: string }>(),
  ).returns<OnboardingFlowRecord>(),
  skipOnboardingV1: operation(
    "POST /v1/me/onboarding:skip",
    entityTag,
    body<{ step: string }>(),
  ).returns<OnboardingFlowRecord>(),
  joinCloudWaitlistV1: operation(
    "POST /v1/me/cloud-waitlist",
    entityTag,
    body<{ documentVersion: string; purposes: readonly string[] }>(),
  ),
  completeOnboardingV1: operation("POST /v1/me/onboarding:complete").returns<OnboardingFlowRecord>(),
};
