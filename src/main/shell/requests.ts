/*
 * Joins the request groups of the desktop shell into one list of rows that don't depend on a
 * session. Each group is paired with the name of the dependency that serves it, and those names
 * are declared here as well.
 */
import { appRequests } from "../../shared/shell/appRequests.ts";
import { deepLinksRequests } from "../../shared/shell/deepLinkRequests.ts";
import { recoveryRequests } from "../../shared/shell/recoveryRequests.ts";
import { shellRequests, windowRequests } from "../../shared/shell/requests.ts";
import { desktopRecoveryRoute } from "../../shared/shell/routes.ts";
import { requestRows, sessionIndependent } from "../requestRows.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import type { DeepLinkInbox } from "./deepLinks.ts";
import type { RecoveryManager } from "./recovery.ts";

/**
 * Merges into the interface of the other module. The names must match the strings given to
 * `requestRows` below.
 */
declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly application?: GroupService<typeof appRequests>;
    readonly deepLinks?: DeepLinkInbox;
    readonly nativeShell?: GroupService<typeof shellRequests>;
    readonly recovery?: RecoveryManager;
    readonly windowControl?: GroupService<typeof windowRequests>;
  }
}

export const shellRows = sessionIndependent([
  ...requestRows(appRequests, "application"),
  ...requestRows(deepLinksRequests, "deepLinks"),
  ...requestRows(recoveryRequests, "recovery"),
  ...requestRows(windowRequests, "windowControl"),
  ...requestRows(shellRequests, "nativeShell", {
    // The route passes through `desktopRecoveryRoute` first, so the native shell receives its
    // result instead of the page's own value.
    setRouteContext: (nativeShell) => (route) => nativeShell.setRouteContext(desktopRecoveryRoute(route)),
  }),
]);
