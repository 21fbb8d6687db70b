/*
 * Declares the workspace and member calls of the control plane as a table of data; nothing is sent
 * from here. Each entry joins an HTTP method and route with its arguments in calling order, a
 * result type and, where one is set, a role or a token rule. The schemas describe the bodies that
 * go out, while the record interfaces describe what comes back and exist at compile time only,
 * since returns is given no schema. The declared order of the arguments is a contract with
 * buildRequest, which pairs them with the caller's values by position.
 */
import * as z from "zod/mini";
import type { MemberCounts, MemberPosition } from "../../memberships/records.ts";
import { boundedString, count, line, list, multiline } from "../../validation/schemas.ts";
import { body, entityTag, operation } from "../operation.ts";
import { profileGenders } from "../../identity/profile.ts";
import { toWorkspaceSlug } from "../../identity/workspaceRules.ts";
import { avatarReference, type AvatarRecord } from "./account.ts";

export interface MembershipRecord {
  readonly workspaceId: string;
  /**
   * A plain string, so the compiler won't report a role that a comparison forgets.
   */
  readonly role: string;
  readonly version: number;
  /** Of the workspace's own record: as long as it stays, so does what is known of the workspace. */
  readonly workspaceVersion?: number;
}

/** The same workspace may stand in several of the lists. */
export interface MembershipsRecord {
  /**
   * May be missing as well as null, so a reader has to handle both.
   */
  readonly defaultMembership?: MembershipRecord | null;
  readonly recent: readonly MembershipRecord[];
  readonly memberships: readonly MembershipRecord[];
  /** The account's own choice, where a new login lands. */
  readonly current?: { readonly workspaceId: string; readonly version: number };
  readonly canCreateFirstWorkspace?: boolean;
}

export interface WorkspaceRecord {
  readonly id: string;
  readonly tenantId: string;
  readonly name: string;
  readonly slug: string;
  readonly workItemPrefix: string;
  readonly description: string;
  readonly agentContext: string;
  readonly avatar?: AvatarRecord | null;
  readonly version: number;
}

/**
 * A function, so that creation and change each build their own schemas from the same rules. The
 * slug has to be in its final form already: one that toWorkspaceSlug would alter is refused, not
 * corrected. The prefix is 2 to 10 characters long and starts with a capital letter: "AB" and "A1"
 * pass, "A", "1A" and "ab" don't.
 */
const nameFields = () => ({
  name: line(100),
  slug: line(63).check(z.refine((slug) => toWorkspaceSlug(slug) === slug)),
  workItemPrefix: z.string().check(z.regex(/^[A-Z][A-Z0-9]{1,9}$/)),
});
/**
 * The avatar has to be stated here, with null for none; in a change it may also be left out. Being
 * lazy, the schema is built on first use and not while the module loads.
 */
const workspaceCreation = z.lazy(() => z.object({ ...nameFields(), avatar: z.nullable(avatarReference) }));
/**
 * Apart from the avatar each field is required, so whoever changes just the name sends the current
 * slug, prefix, description and agent context along with it.
 */
const workspaceChange = z.lazy(() =>
  z.object({
    ...nameFields(),
    description: multiline(2000),
    agentContext: multiline(8000),
    avatar: z.nullish(avatarReference),
  }),
);
const displayNameChange = z.lazy(() => z.object({ displayName: line(100) }));
/** An identifier that is left out is cleared; the gender then stays. */
const externalIdentifiers = z.lazy(() =>
  z.object({
    employeeNumber: z.optional(line(64)),
    phoneNumber: z.optional(line(32)),
    gender: z.optional(z.enum(profileGenders)),
  }),
);

/**
 * Carries the chosen actor ids in the body, whereas listWorkspaceMemberDirectoryV1 puts "actorIds"
 * into the URL. Only the organization and its descendants flag are optional; the other fields must
 * be present. Note that recentIds is one string, while actorIds is a list.
 */
const selectedDirectoryQuery = z.lazy(() =>
  z.object({
    actorIds: list(boundedString(128)),
    limit: count,
    query: z.string(),
    page: count,
    locale: z.string(),
    recentIds: z.string(),
    organizationId: z.optional(z.string()),
    includeDescendants: z.optional(z.boolean()),
  }),
);

/**
 * Serves both as an item of the lists and as the answer to a change of one member. Many fields are
 * optional, so a missing one has to be told apart from an empty one.
 */
export interface MemberRecord {
  readonly actorId: string;
  readonly displayName: string;
  readonly email?: string;
  readonly role: string;
  readonly version: number;
  readonly phoneNumber?: string;
  readonly employeeNumber?: string;
  /**
   * Wider than what may be sent: a change accepts only the values in profileGenders, so this one
   * needs narrowing before it goes back.
   */
  readonly gender?: string;
  readonly organizationId?: string;
  readonly directSupervisorActorId?: string;
  readonly position?: MemberPosition;
  readonly personalAssistantEnabled?: boolean;
  /** A file that everybody in the workspace may read. */
  readonly avatarObjectId?: string | null;
  readonly avatarPreset?: string | null;
}

export interface MemberDirectoryPage {
  readonly items: readonly MemberRecord[];
  readonly total: number;
  readonly counts: MemberCounts;
  /**
   * Can be absent or null, so a strict comparison with null alone misses one of the two.
   */
  readonly nextCursor?: string | null;
}

/**
 * A string argument that stands in braces in the route fills the path; others, such as "cursor",
 * go into the query, where empty values are dropped. The order differs between entries:
 * selectWorkspaceV1 takes the workspace id before the entity tag, updateWorkspaceV1 the tag first.
 * Both values are strings, so changing an order here without changing the callers puts an id into
 * the header and a tag into the path, and the compiler stays silent.
 */
export const workspaceOperations = {
  listWorkspacesV1: operation("GET /v1/me/workspaces")
    .allowPersonalTokens("ANY")
    .returns<MembershipsRecord>(),
  selectWorkspaceV1: operation("POST /v1/me/workspaces/{workspaceId}:select", "workspaceId", entityTag)
    .role("VIEWER")
    .returns<WorkspaceRecord>(),

  createWorkspaceV1: operation("POST /v1/workspaces", body(workspaceCreation))
    .creates()
    .returns<WorkspaceRecord>(),
  getWorkspaceV1: operation("GET /v1/workspaces/{workspaceId}", "workspaceId")
    .allowPersonalTokens("ANY")
    .returns<WorkspaceRecord>(),
  updateWorkspaceV1: operation(
    "PUT /v1/workspaces/{workspaceId}",
    entityTag,
    "workspaceId",
    body(workspaceChange),
  )
    .role("ADMIN")
    .returns<WorkspaceRecord>(),
  deleteWorkspaceV1: operation("DELETE /v1/workspaces/{workspaceId}", entityTag, "workspaceId").role("OWNER"),
  /** The entity tag is the membership's. */
  leaveWorkspaceV1: operation("POST /v1/workspaces/{workspaceId}:leave", "workspaceId", entityTag).role(
    "VIEWER",
  ),

  listWorkspaceMembersV1: operation("GET /v1/workspaces/{workspaceId}/members", "workspaceId").returns<
    readonly MemberRecord[]
  >(),
  listWorkspaceMemberDirectoryV1: operation(
    "GET /v1/workspaces/{workspaceId}/member-directory",
    "workspaceId",
    "cursor",
    "limit",
    "query",
    "role",
    "organizationId",
    "includeDescendants",
    "unassignedOnly",
    "page",
    "locale",
    "actorIds",
    "excludeSelf",
    "recentIds",
    "supervisor",
  ).returns<MemberDirectoryPage>(),
  querySelectedWorkspaceMemberDirectoryV1: operation(
    "POST /v1/workspaces/{workspaceId}/member-directory:query",
    "workspaceId",
    body(selectedDirectoryQuery),
  )
    .role("VIEWER")
    .returns<MemberDirectoryPage>(),
  /** Members may change their own, except the employee number; administrators anybody's. */
  changeWorkspaceMemberExternalIdentifiersV1: operation(
    "PUT /v1/workspaces/{workspaceId}/members/{actorId}/external-identifiers",
    "workspaceId",
    "actorId",
    entityTag,
    body(externalIdentifiers),
  )
    .role("VIEWER")
    .returns<MemberRecord>(),
  changeOwnWorkspaceMemberDisplayNameV1: operation(
    "PUT /v1/workspaces/{workspaceId}/members/me/display-name",
    "workspaceId",
    entityTag,
    body(displayNameChange),
  )
    .role("VIEWER")
    .returns<MemberRecord>(),
};
