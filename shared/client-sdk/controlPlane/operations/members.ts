/*
 * Describes how administrators change, remove, import and invite the members of a workspace. Two
 * small builders make the calls that differ only in the end of their path, so role, timeout-free
 * defaults and response type stay alike within each family. Every operation here asks for the
 * ADMIN role. Changes to one member, removals and the revoking of an invitation also carry an
 * entity tag, the HTTP means of tying a change to the version that was read.
 */
import * as z from "zod/mini";
import type { MemberImportPreview } from "../../memberships/imports.ts";
import { memberImportSchema } from "../../memberships/importSchemas.ts";
import {
  EDITABLE_ROLES,
  INVITATION_ROLES,
  type InvitationPage,
  type WorkspaceInvitation,
} from "../../memberships/records.ts";
import { memberRemovalPlanSchema, type MemberRemovalImpact } from "../../memberships/removal.ts";
import { line, timestamp, uuid } from "../../validation/schemas.ts";
import { isEmailAddress } from "../../validation/values.ts";
import { body, entityTag, operation } from "../operation.ts";
import type { MemberRecord } from "./workspaces.ts";

/**
 * The base for a single member. The changes add their aspect to it, and the removal calls add
 * "/removal-impact" or "/removal".
 */
const MEMBER = "/v1/workspaces/{workspaceId}/members/{actorId}";

/** An id that is left out of the body is cleared. */
const memberChange = <const Aspect extends string, Shape extends z.core.$ZodLooseShape>(
  aspect: Aspect,
  shape: () => Shape,
) =>
  operation(
    `PUT ${MEMBER}/${aspect}`,
    "workspaceId",
    "actorId",
    entityTag,
    body(z.lazy(() => z.object(shape()))),
  )
    .role("ADMIN")
    .returns<MemberRecord>();

/**
 * Preview and commit send the same body and declare the same result, so a commit carries the rows
 * again and doesn't refer to an earlier preview. The limit is 10 * 1024 * 1024 = 10,485,760 bytes.
 */
const memberImport = <const Step extends string>(step: Step) =>
  operation(
    `POST /v1/workspaces/{workspaceId}/member-imports:${step}`,
    "workspaceId",
    body(memberImportSchema),
  )
    .role("ADMIN")
    .maxBody(10 * 1024 * 1024)
    .returns<MemberImportPreview>();

/**
 * The aspect becomes the last path segment: memberChange("role", ...) gives "PUT
 * /v1/workspaces/{workspaceId}/members/{actorId}/role". The shape is passed as a function, so that
 * its schemas are built only when the lazy body is first used.
 */
export const memberAdministrationOperations = {
  changeWorkspaceMemberRoleV1: memberChange("role", () => ({ role: z.enum(EDITABLE_ROLES) })),
  changeWorkspaceMemberDisplayNameV1: memberChange("name", () => ({ displayName: line(100) })),
  changeWorkspaceMemberPersonalAssistantEnabledV1: memberChange("personal-assistant", () => ({
    enabled: z.boolean(),
  })),
  changeWorkspaceMemberPositionV1: memberChange("position", () => ({ positionId: z.optional(uuid) })),
  changeWorkspaceMemberOrganizationV1: memberChange("organization", () => ({
    organizationId: z.optional(uuid),
  })),
  changeWorkspaceMemberDirectSupervisorV1: memberChange("direct-supervisor", () => ({
    directSupervisorActorId: z.optional(uuid),
  })),

  getWorkspaceMemberRemovalImpactV1: operation(`GET ${MEMBER}/removal-impact`, "workspaceId", "actorId")
    .role("ADMIN")
    .returns<MemberRemovalImpact>(),
  /** For a member who owns no project and supervises nobody. */
  removeWorkspaceMemberV1: operation(`DELETE ${MEMBER}`, "workspaceId", "actorId", entityTag).role("ADMIN"),
  removeWorkspaceMemberWithProjectsV1: operation(
    `POST ${MEMBER}/removal`,
    "workspaceId",
    "actorId",
    entityTag,
    body(memberRemovalPlanSchema),
  ).role("ADMIN"),

  previewMemberImportV1: memberImport("preview"),
  /** Imports the rows that have no error. */
  commitMemberImportV1: memberImport("commit"),
};

/**
 * The workspace is named in the body because the path "/v1/invitations" has no place for it. The
 * address must pass isEmailAddress as well as the length limit.
 */
const invitationCreation = z.lazy(() =>
  z.object({
    workspaceId: uuid,
    email: line(320).check(z.refine(isEmailAddress)),
    role: z.enum(INVITATION_ROLES),
    expiresAt: timestamp,
  }),
);

/**
 * Creation takes its workspace from the body, which is why it alone calls workspaceFrom. It is
 * also the only one that declares a token beside the invitation.
 */
export const invitationAdministrationOperations = {
  createInvitationV1: operation("POST /v1/invitations", body(invitationCreation))
    .workspaceFrom("body")
    .role("ADMIN")
    .returns<{ readonly invitation: WorkspaceInvitation; readonly token: string }>(),
  /** At most 2,000, the pending ones first. */
  listInvitationsV1: operation("GET /v1/workspaces/{workspaceId}/invitations", "workspaceId")
    .role("ADMIN")
    .returns<readonly WorkspaceInvitation[]>(),
  listInvitationPageV1: operation(
    "GET /v1/workspaces/{workspaceId}/invitation-history",
    "workspaceId",
    "cursor",
    "limit",
    "email",
    "role",
    "state",
    "invitedFrom",
    "invitedBefore",
    "page",
  )
    .role("ADMIN")
    .returns<InvitationPage>(),
  revokeInvitationV1: operation(
    "POST /v1/workspaces/{workspaceId}/invitations/{invitationId}:revoke",
    entityTag,
    "invitationId",
    "workspaceId",
  )
    .role("ADMIN")
    .returns<WorkspaceInvitation>(),
};
