import type { GroupService } from "../shared/requests/contract.ts";
import type { appRequests } from "../shared/requests/app.ts";
import type { shellRequests, windowRequests } from "../shared/requests/shell.ts";
import type { DeepLinkInbox } from "./shell/deepLinks.ts";
import type { RecoveryManager } from "./shell/recovery.ts";

/**
 * The services behind the request table, one key each. A key that start-up has not filled fails only
 * the channels that need it.
 */
export interface DesktopShellDependencies {
  readonly application?: GroupService<typeof appRequests>;
  readonly deepLinks?: DeepLinkInbox;
  readonly recovery?: RecoveryManager;
  readonly windowControl?: GroupService<typeof windowRequests>;
  readonly nativeShell?: GroupService<typeof shellRequests>;
}
