/*
 * Builds the signed-in state out of several requests to the control plane.
 * `readAuthenticatedState` leads: it reads profile and memberships, has `workspaceSummaries` find
 * out which workspaces are there, picks the current one among them, and takes the name from
 * `authenticatedIdentity` and the settings from the profile that applies there. The identity is
 * requested before the current workspace is certain, and again if the guess was wrong. No state is
 * kept between reads; the caller hands in the workspaces it knows. An unavailable directory costs
 * details of the identity, not the whole read.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { ProfileRecord } from "@corvane/client-sdk/controlPlane/operations/account.ts";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import type {
  MembershipRecord,
  MembershipsRecord,
} from "@corvane/client-sdk/controlPlane/operations/workspaces.ts";
import { todayPartnerBackgroundVariant } from "@corvane/client-sdk/agents/digitalPartner.ts";
import { createTranslator, isSupportedLocale } from "@corvane/localization";
import { parse, tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { count, line, multiline } from "@corvane/client-sdk/validation/schemas.ts";
import type { SignedInState, SignedInWorkspace } from "../../../shared/identity/authState.ts";
import { authFailureCode } from "./failures.ts";
import { ownDirectoryEntry } from "./memberDirectory.ts";
import {
  allMemberships,
  profileSummary,
  requireMembership,
  requireWorkspace,
  workspaceSummary,
} from "./records.ts";

/** Reads who is signed in, and where they work, from the control plane. */

const WORKSPACE_INVALID = "DESKTOP_WORKSPACE_RESPONSE_INVALID";
const PROFILE_INVALID = "DESKTOP_AUTH_PROFILE_INVALID";
const MAXIMUM_NAME_LENGTH = 100;

export const isWorkspaceDisabled = (failure: unknown): boolean =>
  authFailureCode(failure) === "WORKSPACE_DISABLED";

/**
 * The role is compared as well, so a change of role counts even if both versions stay. A known
 * workspace at version 3 is read again when the membership reports `workspaceVersion` 4.
 */
const isUnchanged = (known: SignedInWorkspace, membership: MembershipRecord) =>
  known.version === membership.workspaceVersion &&
  known.membershipVersion === membership.version &&
  known.role === membership.role;

/**
 * The account's workspaces, each once, without those that are disabled. What `known` says of one that has
 * not changed since is taken from there.
 */
export async function workspaceSummaries(
  client: ControlPlaneClient,
  response: MembershipsRecord,
  accessToken: string,
  known: readonly SignedInWorkspace[] = [],
): Promise<SignedInWorkspace[]> {
  // A Map keeps the order of insertion, which becomes the order of the result. With B as default,
  // A and B recent, and A, B and C as memberships, it is B, A, C.
  const memberships = new Map<string, MembershipRecord>();
  for (const membership of allMemberships(response)) {
    requireMembership(membership);
    const { workspaceId } = membership;
    // The first entry stays, as `allMemberships` lists by precedence; a later one must not replace
    // it.
    if (!memberships.has(workspaceId)) memberships.set(workspaceId, membership);
  }
  const knownById = new Map(known.map((workspace) => [workspace.id, workspace]));

  async function summary(membership: MembershipRecord): Promise<SignedInWorkspace | undefined> {
    const { workspaceId } = membership;
    const earlier = knownById.get(workspaceId);
    if (earlier && isUnchanged(earlier, membership)) return earlier;
    try {
      const workspace = await client.getWorkspaceV1(workspaceId, accessToken);
      requireWorkspace(workspace);
      // Keeps a well-formed record of another workspace from being listed under this membership.
      if (workspace.id !== workspaceId) throw new Error(WORKSPACE_INVALID);
      return workspaceSummary(membership, workspace);
    } catch (failure) {
      // Any other failure ends the whole read. Leaving the workspace out would look as if the
      // account had lost it.
      if (isWorkspaceDisabled(failure)) return undefined;
      throw failure;
    }
  }

  // `Promise.all` keeps the order of the memberships, whichever request ends first.
  const summaries = await Promise.all([...memberships.values()].map(summary));
  return summaries.filter((each) => each !== undefined);
}

interface MemberEntry {
  readonly displayName?: string | undefined;
  readonly email?: string | undefined;
}

/** The account's entry in the workspace directory; nothing when it is unavailable. */
async function memberEntry(
  client: ControlPlaneClient,
  { id, locale = "zh-CN" }: ProfileRecord,
  workspaceId: string,
  accessToken: string,
): Promise<MemberEntry> {
  // The directory is asked in a locale, so with an unsupported one no request is made.
  if (!isSupportedLocale(locale)) return {};
  try {
    const { items } = await ownDirectoryEntry(client, workspaceId, id, locale, accessToken);
    const member = items.find(({ actorId }) => actorId === id);
    // Each field is judged alone, and a bad one does not throw: an unusable name still leaves the
    // address. This also covers a `member` that was not found.
    return {
      displayName: tryParse(line(MAXIMUM_NAME_LENGTH), member?.displayName),
      email: tryParse(line(254), member?.email),
    };
  } catch {
    return {};
  }
}

/** How screens name the account. Somebody who never gave a name still has one there. */
export async function authenticatedIdentity(
  client: ControlPlaneClient,
  profile: ProfileRecord,
  workspaceId: string | undefined,
  accessToken: string,
): Promise<Pick<SignedInState, "displayName" | "email">> {
  // Checked even when the member's name will be shown, so a malformed profile fails before the
  // directory is asked.
  const profileName = parse(multiline(MAXIMUM_NAME_LENGTH), profile.displayName, PROFILE_INVALID);
  const member =
    workspaceId === undefined ? {} : await memberEntry(client, profile, workspaceId, accessToken);
  const { email } = member;
  const displayName =
    member.displayName ||
    profileName ||
    email?.split("@", 1)[0]?.trim().slice(0, MAXIMUM_NAME_LENGTH) ||
    createTranslator(isSupportedLocale(profile.locale) ? profile.locale : "zh-CN")("common.currentAccount");
  return { displayName, ...(email !== undefined && { email }) };
}

export interface StateReadOptions {
  /** Where this desktop works, if it has chosen. */
  readonly desktopWorkspaceId: string | undefined;
  /** The account's already known workspaces. */
  readonly known: readonly SignedInWorkspace[];
  /** Makes this desktop's workspace the account's choice, too. Never fails. */
  readonly selectForAccount: (workspaceId: string, selectionVersion: number) => Promise<void>;
}

/**
 * One read of the whole state. This desktop keeps its own workspace as long as the account has it; the
 * account's choice only decides where to land without one.
 */
export async function readAuthenticatedState(
  client: ControlPlaneClient,
  { actorId, sessionId, accessToken }: LoginSession,
  { desktopWorkspaceId, known, selectForAccount }: StateReadOptions,
): Promise<SignedInState> {
  const [profile, memberships] = await Promise.all([
    client.getProfileV1(accessToken),
    client.listWorkspacesV1(accessToken),
  ]);
  if (profile.id !== actorId) throw new Error(PROFILE_INVALID);
  const accountWorkspaceId = memberships.current?.workspaceId;
  // False for a desktop that has not chosen yet, as no membership has an undefined id.
  const isMember = allMemberships(memberships).some(({ workspaceId }) => workspaceId === desktopWorkspaceId);

  const identityIn = (workspaceId: string | undefined) =>
    authenticatedIdentity(client, profile, workspaceId, accessToken);
  // A guess from the memberships alone. A workspace in them may still prove to be disabled, and
  // then another one becomes current.
  const likelyWorkspaceId = isMember ? desktopWorkspaceId : accountWorkspaceId;
  // Started here to run beside the workspace reads. The `catch` below makes a promise of its own
  // and merely prevents an unhandled rejection: awaiting `likelyIdentity` later still throws.
  const likelyIdentity = identityIn(likelyWorkspaceId);
  // Whether the result is needed is only known later.
  likelyIdentity.catch(() => undefined);

  const workspaces = await workspaceSummaries(client, memberships, accessToken, known);
  const hasWorkspace = (id: string | undefined) => workspaces.some((workspace) => workspace.id === id);
  // The desktop's workspace goes first, then the account's, then the first in the list. If the
  // desktop has w9, which is gone, and the account w2, the result is w2; with no workspaces at all
  // it is undefined.
  const currentWorkspaceId = [desktopWorkspaceId, accountWorkspaceId].find(hasWorkspace) ?? workspaces[0]?.id;
  // An account that has not chosen a workspace counts as version 0.
  const selectionVersion = parse(count, memberships.current?.version ?? 0, WORKSPACE_INVALID);

  // The third entry is awaited but its result is dropped. It makes the account follow when the
  // workspace differs from its choice, and is `false` otherwise. A rejection there would fail the
  // whole read, which is why `selectForAccount` must not fail.
  const [identity, ownProfile] = await Promise.all([
    currentWorkspaceId === likelyWorkspaceId ? likelyIdentity : identityIn(currentWorkspaceId),
    currentWorkspaceId === undefined
      ? profile
      : client.getWorkspaceProfileV1(currentWorkspaceId, accessToken),
    currentWorkspaceId !== undefined &&
      currentWorkspaceId !== accountWorkspaceId &&
      selectForAccount(currentWorkspaceId, selectionVersion),
  ]);
  // The name is not taken from here, since it may be empty; `identity` has one to show.
  const { appearance, avatarPreset, avatar, gender, locale } = profileSummary(ownProfile, actorId);
  // `selectionVersion` is the one read at the start, even if `selectForAccount` has run since.
  return {
    authenticated: true,
    actorId,
    partnerBackgroundVariant: todayPartnerBackgroundVariant(actorId, sessionId),
    appearance,
    ...(avatarPreset !== undefined && { avatarPreset }),
    ...(avatar && { avatar }),
    ...identity,
    gender,
    locale,
    ...(currentWorkspaceId !== undefined && { currentWorkspaceId }),
    selectionVersion,
    ...(memberships.canCreateFirstWorkspace && { canCreateFirstWorkspace: true }),
    workspaces,
  };
}
