import type { DesktopAuthState } from "../shared/identity/authState.ts";
import type { DesktopManagedHostSnapshot } from "../shared/hostProgram/managedHost.ts";
import type { appRequests } from "../shared/shell/appRequests.ts";
import type { GroupService } from "../shared/ipc/contract.ts";
import type { shellRequests, windowRequests } from "../shared/shell/requests.ts";
import type {
  ChangeSink,
  HostManagerPort,
  HostSupervisorPort,
  IdentityService,
  ProjectDirectoriesPort,
  RuntimeIdentityPort,
} from "./identity/ports.ts";
import type { DesktopMembershipService } from "./memberships/service.ts";
import type { DesktopProductSettingsService } from "./productSettings/service.ts";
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
  readonly directories?: ProjectDirectoriesPort;
  readonly windowControl?: GroupService<typeof windowRequests>;
  readonly nativeShell?: GroupService<typeof shellRequests>;
  readonly identity?: IdentityService;
  readonly identityEvents?: ChangeSink<DesktopAuthState>;
  readonly desktopHost?: HostManagerPort;
  readonly hostSupervisor?: HostSupervisorPort;
  readonly desktopHostEvents?: ChangeSink<DesktopManagedHostSnapshot>;
  readonly memberships?: DesktopMembershipService;
  readonly productSettings?: DesktopProductSettingsService;
  readonly runtimeIdentity?: RuntimeIdentityPort;
}
