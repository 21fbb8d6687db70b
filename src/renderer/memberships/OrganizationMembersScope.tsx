/*
 * Joins the bridge, the account and the shell into the one context value that the members and
 * organizations screens use. Reads go straight to the bridge with some filters fixed here, while
 * changes go through the action functions, which receive a shared scope with the reload and name
 * refresh they call afterwards. A realtime event on a followed aggregate invalidates the queries
 * keyed under the memberships prefix, the same thing the scope's reload does.
 */
import type { AccountCommandRunner } from "@corvane/client-sdk/memberships/accountCommands.ts";
import type { MemberRole } from "@corvane/client-sdk/memberships/records.ts";
import { isLoopback } from "@corvane/client-sdk/validation/values.ts";
import { useInvalidate } from "@corvane/product-ui/data/invalidation.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useFormat, useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import {
  MEMBERSHIPS,
  ProductOrganizationMembersProvider,
  type OrganizationMembers,
} from "@corvane/product-ui/memberships/context.ts";
import { useEffect, type ReactNode } from "react";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useShell } from "../shell/context.ts";
import type { ActionScope } from "./actionScope.ts";
import { memberImportAction, organizationImportAction } from "./importActions.ts";
import { memberAction, organizationAction } from "./memberActions.ts";
import { useDesktopWorkspaceMembers } from "./memberNames.ts";

/**
 * An event on one of these makes the membership queries stale, so an aggregate whose changes
 * should show on these screens has to be listed here.
 */
const FOLLOWED_AGGREGATES = [
  "workspace_member",
  "workspace_member_profile",
  "organization",
  "invitation",
  "position",
];
/**
 * One shared array, so the fallback keeps its identity across renders until the snapshot arrives.
 */
const NO_ORGANIZATIONS: OrganizationMembers["organizations"] = [];

/** The organizations with their member counts. No screen waits for the full member list. */
export function useOrganizationSnapshot() {
  const { memberships } = useWorkspaceBridge();
  const { role } = useWorkspace();
  // The role is in the key, so a changed role gets a snapshot of its own instead of the one read
  // under the old role.
  return useQuery({
    key: [MEMBERSHIPS, "snapshot", role],
    load: () => memberships.loadOrganizationSnapshot(),
    keepPrevious: true,
  });
}

/** Binds the members and organizations screens to the bridge, and keeps what they show current. */
export function OrganizationMembersScope({ children }: { readonly children: ReactNode }) {
  const { identity } = useBridge();
  const { memberships, productSettings, agents, squads } = useWorkspaceBridge();
  const { actorId } = useAccount();
  const { id: workspaceId, role } = useWorkspace();
  const locale = useLocale();
  const invalidate = useInvalidate();
  const { applicationInfo } = useShell();
  // URL.parse gives null for an empty or malformed address instead of throwing, so the local
  // platform stays undefined until the application info is there.
  const platform = URL.parse(applicationInfo?.apiUrl ?? "");
  const snapshot = useOrganizationSnapshot().data;
  useEffect(
    () => onWorkspaceEvents(workspaceId, FOLLOWED_AGGREGATES)(() => void invalidate([MEMBERSHIPS])),
    [workspaceId, invalidate],
  );

  // Hooks are called inside this literal, so it has to be built on every render and never behind a
  // condition.
  const scope: ActionScope = {
    memberships,
    viewerId: actorId,
    invitationLink: (credential) => `${applicationInfo?.urlScheme ?? "corvane"}://invite/${credential}`,
    t: useTranslate(),
    formatNumber: useFormat().number,
    reload: () => invalidate([MEMBERSHIPS]),
    refreshNames: useDesktopWorkspaceMembers().refresh,
  };
  // The role in the snapshot wins over the workspace's role, which only fills in until the
  // snapshot has loaded.
  const value: OrganizationMembers = {
    viewer: { actorId, role: snapshot?.currentRole ?? (role as MemberRole) },
    organizations: snapshot?.organizations ?? NO_ORGANIZATIONS,
    // The locale comes after the spread, so it replaces one that the query might carry.
    loadMemberDirectoryPage: (query) => memberships.loadMemberDirectoryPage({ ...query, locale }),
    loadAllMembers: async () => (await memberships.load()).members,
    loadInvitationPage: memberships.loadInvitationPage,
    // Offers enabled positions only, in pages of 50, whatever the caller's query says.
    loadPositionPage: (query) =>
      productSettings.workspacePersonnel({
        action: "list",
        kind: "positions",
        enabled: true,
        query,
        pageSize: 50,
      }) as ReturnType<OrganizationMembers["loadPositionPage"]>,
    // The filters after the spread are fixed: a caller can narrow the list with other fields, but
    // not by segment, availability or sort order.
    loadDigitalEmployeeDirectoryPage: (query) =>
      agents.loadDigitalEmployeePage({
        ...query,
        locale,
        segment: "ALL",
        availability: "ALL",
        sort: "NAME",
      }),
    loadSquadDirectoryPage: squads.loadDirectoryPage,
    localPlatform: platform && isLoopback(platform) ? platform.origin : undefined,
    loadInviteLoginPolicy: () => identity.loadLoginPolicy(),
    accountCommand: memberships.accountCommand as AccountCommandRunner,
    memberAction: (command) => memberAction(scope, command),
    // Asks the bridge anew rather than reusing the snapshot above, so the caller doesn't get a
    // list from an earlier read.
    loadOrganizations: async () => (await memberships.loadOrganizationSnapshot()).organizations,
    organizationAction: (command) => organizationAction(scope, command),
    memberImportAction: (step, input) => memberImportAction(scope, step, input),
    organizationImportAction: (step, input) => organizationImportAction(scope, step, input),
  };
  return <ProductOrganizationMembersProvider value={value}>{children}</ProductOrganizationMembersProvider>;
}
