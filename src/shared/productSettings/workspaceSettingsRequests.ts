/*
 * Declares two groups of requests: one for a workspace's features, repositories, connections and
 * administration, the other for the settings page. The first group's requests all start with the
 * workspace; the second's don't name one.
 */
import type { OpenPlatformCall } from "@corvane/client-sdk/productSettings/openPlatform.ts";
import type { OrganizationSyncCall } from "@corvane/client-sdk/productSettings/organizationSync.ts";
import type { WorkspacePersonnelCall } from "@corvane/client-sdk/productSettings/personnel.ts";
import type { WorkspaceRepository } from "@corvane/client-sdk/productSettings/repositories.ts";
import type { SettingsPageState } from "@corvane/client-sdk/productSettings/settingsPageController.ts";
import type { WorkspaceFeatures } from "@corvane/client-sdk/productSettings/workspaceSettings.ts";
import { first, flag, oneOf, request, requestGroup, spread, text, uncheckedRecord } from "../ipc/contract.ts";

const workspaceId = text("workspaceId");

/**
 * A function rather than a constant, so that each request can give its own type of call. That type
 * exists only for the compiler: nothing here tests a call's fields, and the answers are `unknown`,
 * which callers have to narrow.
 */
const call = <Call>() => uncheckedRecord<Call>("call");

/**
 * `firstRunGuideRequests` and `personalPreferencesRequests` use the same group name, and the three
 * share no request name. An update of the features sends all four flags, as none is optional.
 */
export const workspaceSettingsRequests = requestGroup("productSettings", {
  getWorkspaceFeatures: request(workspaceId).returns<WorkspaceFeatures>(),
  updateWorkspaceFeatures: request(
    workspaceId,
    spread(
      flag("githubEnabled"),
      flag("pullRequestSidebar"),
      flag("coauthoredByTrailer"),
      flag("automaticPullRequestLink"),
    ),
  ).returns<WorkspaceFeatures>(),
  listRepositories: request(workspaceId).returns<readonly WorkspaceRepository[]>(),
  addRepository: request(workspaceId, text("url")).returns<WorkspaceRepository>(),
  removeRepository: request(workspaceId, text("repositoryId")),
  beginGitConnection: request(workspaceId),
  beginMessagingInstallation: request(workspaceId),
  openPlatform: request(workspaceId, call<OpenPlatformCall>()).returns<unknown>(),
  workspacePersonnel: request(workspaceId, call<WorkspacePersonnelCall>()).returns<unknown>(),
  organizationSync: request(workspaceId, call<OrganizationSyncCall>()).returns<unknown>(),
});

/**
 * Both requests answer with the page's state, so a save needs no load after it.
 */
export const generatedSettingsRequests = requestGroup("settings", {
  load: request().returns<SettingsPageState>(),
  save: request(
    first(oneOf("settingId", ["appearance", "locale"])),
    first(text("value")),
  ).returns<SettingsPageState>(),
});
