import { appRequests } from "../../shared/shell/appRequests.ts";
import { deepLinksRequests } from "../../shared/shell/deepLinkRequests.ts";
import { recoveryRequests } from "../../shared/shell/recoveryRequests.ts";
import { shellRequests, windowRequests } from "../../shared/shell/requests.ts";
import { desktopRecoveryRoute } from "../../shared/shell/routes.ts";
import { requestRows } from "../requestRows.ts";

export const shellRows = [
  ...requestRows(appRequests, "application"),
  ...requestRows(deepLinksRequests, "deepLinks"),
  ...requestRows(recoveryRequests, "recovery"),
  ...requestRows(windowRequests, "windowControl"),
  ...requestRows(shellRequests, "nativeShell", {
    setRouteContext: (nativeShell) => (route) => nativeShell.setRouteContext(desktopRecoveryRoute(route)),
  }),
];
