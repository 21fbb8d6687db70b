/*
 * Offers the member and organization screens both as pages and as settings tabs, under the bridge
 * that holds the member names.
 */
import { pageDomain } from "../routes/pageDomain.ts";
import { DesktopWorkspaceMemberBridge } from "./DesktopWorkspaceMemberBridge.tsx";

/**
 * The dynamic imports put off loading a screen's module until its function is called.
 */
const pages = {
  members: async () => (await import("./MembersPage.tsx")).DesktopMembersPage,
  organizations: async () => (await import("./OrganizationsPage.tsx")).DesktopOrganizationsPage,
};

export const membershipsDomain = pageDomain({
  provider: DesktopWorkspaceMemberBridge,
  pages,
  settingsTabs: pages,
});
