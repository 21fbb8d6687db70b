/*
 * Declares the requests about members, organizations, invitations and imports that cross the
 * bridge, each as a list of arguments and the type of its answer. The small builders at the top
 * make the arguments that several requests share, so a rule changed there changes for each request
 * that uses it. Simple values are checked here. Import modes and rows, removal plans and account
 * commands pass through unchecked, for the service to judge.
 */
import type { MemberAccountCommand } from "@corvane/client-sdk/memberships/accountCommands.ts";
import type {
  ImportPreviewQuery,
  MemberImportMode,
  MemberImportPreview,
  MemberImportRow,
  OrganizationImportMode,
  OrganizationImportPreview,
  OrganizationImportRow,
} from "@corvane/client-sdk/memberships/imports.ts";
import type {
  InvitationPage,
  IssuedInvitation,
  MemberDirectoryPage,
  MembershipSnapshot,
  Organization,
  WorkspaceMember,
  WorkspaceMemberNames,
} from "@corvane/client-sdk/memberships/records.ts";
import { EDITABLE_ROLES, INVITATION_ROLES } from "@corvane/client-sdk/memberships/records.ts";
import type { MemberRemovalImpact, MemberRemovalPlan } from "@corvane/client-sdk/memberships/removal.ts";
import {
  argument,
  byDefault,
  flag,
  integer,
  oneOf,
  optional,
  orNone,
  parsed,
  record,
  request,
  requestGroup,
  spread,
  text,
  uncheckedRecord,
  type Field,
} from "../ipc/contract.ts";
import { readNumber, readStringArrayAllowEmpty, refusePayload } from "../ipc/payload.ts";

const workspace = text("workspaceId");
const actor = text("actorId");
/**
 * Required where it is used, in `changePersonalAssistantEnabled` and `changePosition`.
 * `removeMember` declares an optional, unchecked field of the same name instead.
 */
const expectedVersion = integer("expectedVersion");

/**
 * Both ends belong to the range: for a `limit` from 1 to 100, 1 and 100 are kept while 0 and 101
 * are refused. With `Infinity` as the maximum, as for the invitations' `page`, only the lower end
 * matters.
 */
const between = <const Key extends string>(key: Key, min: number, max: number) =>
  argument(key, (payload, name) => {
    const value = readNumber(payload, name);
    return value >= min && value <= max ? value : refusePayload();
  });

/**
 * An empty list is accepted. `eligibleActorIds` passes `Infinity` as its maximum, where `actorIds`
 * passes 10 and `recentIds` 100.
 */
const ids = <const Key extends string>(key: Key, max: number) =>
  argument(key, (payload, name): readonly string[] => readStringArrayAllowEmpty(payload, name, max));

/**
 * A filter that the page leaves out becomes an empty text, so pages name only those they use.
 */
const filter = <const Key extends string>(key: Key) => byDefault("", text(key));

/** The service parses it, which keeps its schema out of the bridge. */
const unchecked =
  <Input>() =>
  <const Key extends string>(key: Key) =>
    parsed(key, (value) => value) as Field<Key, Input, unknown>;

/**
 * The fields that the preview and the commit of an import share. `unchecked` is called twice
 * because TypeScript can't infer one type argument while another is given: the first call fixes
 * the type of the value, the second infers the key. `as const` keeps the tuple, so that each field
 * retains its own key and type when it is spread.
 */
const importFields = <Mode, Row>() =>
  [unchecked<Mode>()("mode"), unchecked<readonly Row[]>()("rows"), text("sourceDigest")] as const;

const memberImport = importFields<MemberImportMode, MemberImportRow>();
const organizationImport = importFields<OrganizationImportMode, OrganizationImportRow>();
/**
 * Goes with the two previews only; the commits take the shared import fields without it.
 */
const previewQuery = optional(unchecked<ImportPreviewQuery>()("previewQuery"));
/**
 * Two cases beside a text: the key may be left out, or the value may say that there is none, as
 * for a member without a supervisor.
 */
const optionalText = <const Key extends string>(key: Key) => optional(orNone(text(key)));
/**
 * One list for both the new values and the `seen` values of `updateOrganization`, so that the two
 * stay comparable field by field. A field added here joins both, and `createOrganization` too.
 */
const organizationFields = [text("name"), text("description"), optionalText("parentId")] as const;
/**
 * Puts the fields directly into the payload, beside `organizationId`; `seen` has the same names
 * and therefore needs a key of its own.
 */
const organizationInput = spread(...organizationFields);

/**
 * In `loadMemberDirectoryPage` a missing `actorIds` becomes an empty list, but `eligibleActorIds`
 * has no default, so a missing list stays distinct from an empty one. `expiryDays` is compared
 * strictly: the number 7 passes, the text "7" and the number 14 are refused.
 */
export const membershipsRequests = requestGroup("memberships", {
  load: request(workspace).returns<MembershipSnapshot>(),
  loadOrganizationSnapshot: request(workspace).returns<MembershipSnapshot>(),
  loadMemberNames: request(workspace, optional(text("reason"))).returns<WorkspaceMemberNames>(),
  loadMemberDirectoryPage: request(
    workspace,
    spread(
      filter("cursor"),
      byDefault(20, between("limit", 1, 100)),
      filter("query"),
      filter("role"),
      filter("organizationId"),
      byDefault(true, flag("includeDescendants")),
      byDefault(false, flag("unassignedOnly")),
      byDefault(false, orNone(flag("excludeSelf"))),
      byDefault(0, orNone(between("page", 0, 1_000_000))),
      byDefault("zh-CN", orNone(oneOf("locale", ["zh-CN", "en-US", "ja-JP", "ko-KR"]))),
      byDefault([], orNone(ids("actorIds", 10))),
      byDefault([], orNone(ids("recentIds", 100))),
      byDefault("", orNone(text("supervisorFor"))),
      optional(ids("eligibleActorIds", Infinity)),
    ),
  ).returns<MemberDirectoryPage>(),

  changeRole: request(workspace, actor, oneOf("role", EDITABLE_ROLES)).returns<WorkspaceMember>(),
  changePersonalAssistantEnabled: request(workspace, actor, flag("enabled"), expectedVersion)
    .as("change-personal-assistant")
    .returns<WorkspaceMember>(),
  changePosition: request(
    workspace,
    actor,
    expectedVersion,
    optional(text("positionId")),
  ).returns<WorkspaceMember>(),
  changeDisplayName: request(workspace, actor, text("displayName")).returns<WorkspaceMember>(),
  changeExternalIdentifiers: request(
    workspace,
    actor,
    optional(text("employeeNumber")),
    optional(text("phoneNumber")),
    optional(oneOf("gender", ["UNSPECIFIED", "MALE", "FEMALE"])),
  ).returns<WorkspaceMember>(),
  changePhoneNumber: request(workspace, actor, optional(text("phoneNumber"))).returns<WorkspaceMember>(),

  assignOrganization: request(workspace, actor, optionalText("organizationId")).returns<WorkspaceMember>(),
  assignDirectSupervisor: request(
    workspace,
    actor,
    optionalText("directSupervisorActorId"),
  ).returns<WorkspaceMember>(),
  loadMemberRemovalImpact: request(workspace, actor).as("removal-impact").returns<MemberRemovalImpact>(),
  removeMember: request(
    workspace,
    actor,
    optional(unchecked<MemberRemovalPlan>()("plan")),
    optional(unchecked<number>()("expectedVersion")),
  ),
  createOrganization: request(workspace, organizationInput).returns<Organization>(),
  /** `seen` is what the user was shown, so that only what they have changed is written. */
  updateOrganization: request(
    workspace,
    text("organizationId"),
    organizationInput,
    record("seen", ...organizationFields),
  ).returns<Organization>(),
  deleteOrganization: request(workspace, text("organizationId")),

  loadInvitationPage: request(
    workspace,
    spread(
      filter("cursor"),
      byDefault(10, between("limit", 1, 100)),
      filter("email"),
      filter("role"),
      filter("state"),
      filter("invitedFrom"),
      filter("invitedBefore"),
      byDefault(0, orNone(between("page", 0, Infinity))),
    ),
  ).returns<InvitationPage>(),
  invite: request(
    workspace,
    spread(
      text("email"),
      oneOf("role", INVITATION_ROLES),
      parsed("expiryDays", (days): 1 | 7 | 30 =>
        days === 1 || days === 7 || days === 30 ? days : refusePayload(),
      ),
    ),
  ).returns<IssuedInvitation>(),
  revokeInvitation: request(workspace, text("invitationId")),
  accountCommand: request(workspace, uncheckedRecord<MemberAccountCommand>("command")).returns<unknown>(),

  previewMemberImport: request(
    workspace,
    spread(...memberImport, previewQuery),
  ).returns<MemberImportPreview>(),
  commitMemberImport: request(workspace, spread(...memberImport)).returns<MemberImportPreview>(),
  previewOrganizationImport: request(
    workspace,
    spread(...organizationImport, previewQuery),
  ).returns<OrganizationImportPreview>(),
  commitOrganizationImport: request(
    workspace,
    spread(...organizationImport),
  ).returns<OrganizationImportPreview>(),
});
