import { appRequests } from "../../shared/requests/app.ts";
import { deepLinksRequests } from "../../shared/requests/deepLinks.ts";
import { recoveryRequests } from "../../shared/requests/recovery.ts";
import { shellRequests, windowRequests } from "../../shared/requests/shell.ts";
import { desktopRecoveryRoute } from "../../shared/routes.ts";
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
