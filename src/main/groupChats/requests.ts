/*
 * Builds the tables that answer the group chat requests: the rooms' table names its service by
 * key, the work table looks it up with a function that falls back to `unavailable()` when the
 * shell has none.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import { groupChatsRequests } from "../../shared/groupChats/requests.ts";
import { groupChatWorkRequests } from "../../shared/groupChats/workRequests.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { requestRows, unavailable } from "../requestRows.ts";
import type { DesktopGroupChatService } from "./service.ts";

export type GroupChatWorkService = GroupService<typeof groupChatWorkRequests>;

/**
 * Both fields are optional, so a shell can be put together without these services.
 */
declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly groupChats?: Lazy<DesktopGroupChatService>;
    readonly groupChatWork?: Lazy<GroupChatWorkService>;
  }
}

export const groupChatsRows = requestRows(groupChatsRequests, "groupChats");

const requireWork = ({ groupChatWork }: DesktopShellDependencies) => groupChatWork ?? unavailable();

export const groupChatWorkRows = requestRows(groupChatWorkRequests, requireWork);
