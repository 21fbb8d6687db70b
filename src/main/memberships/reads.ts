/*
 * Loads what the membership screens show: the full snapshot, a light one with counts, the names,
 * and pages of the directory. The snapshots and the names are handed out only if the caller is
 * among the members read, with the role the session claims. The light snapshot takes its caller
 * and its counts from a directory page, which itself joins the members with their accounts.
 * Nothing is written to the control plane here.
 */
import { inlineContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import type {
  MemberDirectoryPage,
  MemberDirectoryQuery,
  MembershipSnapshot,
  WorkspaceMember,
  WorkspaceMemberNames,
} from "@corvane/client-sdk/memberships/records.ts";
import { isRecord, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { MembershipContext } from "./context.ts";
import { MEMBERSHIP_INVALID, requireValid } from "./fields.ts";
import { listMembers, parseMemberDirectoryPageItems, parseMembers } from "./members.ts";
import { listOrganizations } from "./organizations.ts";

/** Another role than the session's means that the session is out of date: the next attempt has the new one. */
async function requireListedCaller(
  { actorId, role, identity }: MembershipContext,
  members: readonly WorkspaceMember[],
) {
  // Both id and role must match. If the session says OWNER and the list says MEMBER, this read
  // fails and the refreshed session lets the next one through.
  if (members.some((member) => member.actorId === actorId && member.role === role)) return;
  // Waited for, so that the refresh has ended before the caller sees the error. Its own failure is
  // dropped in favour of the one below.
  await identity.refreshStatus().catch(() => undefined);
  throw new Error(MEMBERSHIP_INVALID);
}

export async function loadSnapshot(context: MembershipContext): Promise<MembershipSnapshot> {
  const { client, workspaceId, actorId, role, bearer } = context;
  const [organizations, records] = await Promise.all([
    listOrganizations(context),
    client.listWorkspaceMembersV1(workspaceId, bearer),
  ]);
  // The organization ids go along because a member who points to an unlisted organization makes
  // the list invalid.
  const members = parseMembers(records, new Set(organizations.keys()));
  await requireListedCaller(context, members);
  return { actorId, currentRole: role, members, invitations: [], organizations: [...organizations.values()] };
}

/** Never reads the full member list. */
export async function loadOrganizationSnapshot(context: MembershipContext): Promise<MembershipSnapshot> {
  const { actorId, role } = context;
  // Asks for the caller alone, which is all that the role check needs. The counts come with the
  // same page.
  const [organizations, { items, counts }] = await Promise.all([
    listOrganizations(context),
    loadMemberDirectoryPage(context, { page: 1, limit: 1, actorIds: [actorId] }),
  ]);
  await requireListedCaller(context, items);
  return {
    actorId,
    currentRole: role,
    members: items,
    invitations: [],
    organizations: [...organizations.values()],
    memberCounts: counts.byOrganization,
  };
}

export async function loadMemberNames(context: MembershipContext): Promise<WorkspaceMemberNames> {
  const members = await listMembers(context);
  await requireListedCaller(context, members);
  // Hands on only what is needed to show a person. Optional fields are left out when empty, not
  // set to undefined.
  return {
    actorId: context.actorId,
    members: members.map(({ actorId, displayName, avatarObjectId, avatarPreset, gender }) => ({
      actorId,
      displayName,
      ...(avatarObjectId && { avatarUrl: inlineContentUrl(context.workspaceId, avatarObjectId) }),
      ...(avatarPreset && { avatarPreset }),
      ...(gender && { gender }),
    })),
  };
}

function requestDirectoryPage(
  { client, workspaceId, bearer }: MembershipContext,
  given: MemberDirectoryQuery,
) {
  const { limit = 20, query = "", locale = "zh-CN", organizationId = "", includeDescendants, page } = given;
  const recentIds = given.recentIds?.join(",") ?? "";
  // An empty selection still counts as one and takes this way, so it finds nobody. Testing the
  // length would send it on to the whole directory.
  if (given.eligibleActorIds) {
    const selection = { actorIds: given.eligibleActorIds, limit, query, page: page ?? 1, locale, recentIds };
    // Without an organization this is an empty string, and spreading that adds no keys.
    // Descendants are left out unless asked for, whereas the call below includes them by default.
    const within = organizationId && { organizationId, includeDescendants: includeDescendants ?? false };
    return client.querySelectedWorkspaceMemberDirectoryV1(workspaceId, { ...selection, ...within }, bearer);
  }
  // The arguments go by position and many are plain strings, so a swapped pair can still pass the
  // type check. Without a page, 0 is sent here but 1 above. Of twelve actor ids only the first ten
  // are sent.
  return client.listWorkspaceMemberDirectoryV1(
    workspaceId,
    given.cursor ?? "",
    limit,
    query,
    given.role ?? "",
    organizationId,
    String(includeDescendants ?? true),
    String(given.unassignedOnly ?? false),
    page ?? 0,
    locale,
    given.actorIds?.slice(0, 10).join(",") ?? "",
    String(given.excludeSelf ?? false),
    recentIds,
    given.supervisorFor ?? "",
    bearer,
  );
}

export async function loadMemberDirectoryPage(
  context: MembershipContext,
  query: MemberDirectoryQuery,
): Promise<MemberDirectoryPage> {
  const response = await requestDirectoryPage(context, query);
  // Has to come before the counts are taken apart, as the filter below relies on a record.
  requireValid(isRecord(valueAt(response, "counts", "byOrganization")));
  const { nextCursor, counts, ...page } = response;
  const members = parseMemberDirectoryPageItems(page.items);
  const actorIds = members.map(({ actorId }) => actorId);
  // An empty page spares the second request.
  const accounts =
    actorIds.length > 0
      ? await context.client.queryMemberAccountsV1(context.workspaceId, actorIds, context.bearer)
      : {};
  // Entries that are no number are left out and do not fail the page.
  const byOrganization = Object.entries(counts.byOrganization).filter(
    ([, amount]) => typeof amount === "number",
  );
  // The raw page is spread first, so that the parsed items and the filtered counts replace what it
  // holds under those names.
  return {
    ...page,
    ...(nextCursor && { nextCursor }),
    items: members.map((member) => ({ ...member, account: accounts[member.actorId] })),
    counts: { ...counts, byOrganization: Object.fromEntries(byOrganization) },
  };
}
