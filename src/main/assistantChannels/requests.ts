/*
 * Ties the assistant channel requests to the service that the desktop shell's dependencies may
 * hold. That service is optional and lazy, so a shell started without it answers these requests
 * with `unavailable()`.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { assistantChannelsRequests } from "../../shared/assistantChannels/requests.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { requestRows, unavailable } from "../requestRows.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly assistantChannels?: Lazy<GroupService<typeof assistantChannelsRequests>>;
  }
}

export const assistantChannelsRows = requestRows(
  assistantChannelsRequests,
  ({ assistantChannels }: DesktopShellDependencies) => assistantChannels ?? unavailable(),
);
