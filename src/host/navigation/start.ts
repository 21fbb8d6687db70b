import { lazy } from "../../shared/async/lazy.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";

export const navigation: StartStep = {
  name: "navigation",
  run(host) {
    const { service, workspaceClient } = host.use(desktopAuth);
    host.services.navigation = lazy(async () => {
      const { DesktopNavigationService } = await import("../../main/navigation/service.ts");
      return new DesktopNavigationService(service, workspaceClient);
    });
  },
};
