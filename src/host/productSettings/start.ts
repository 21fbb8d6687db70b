import { lazy } from "../../shared/async/lazy.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";

export const productSettings: StartStep = {
  name: "product settings",
  run(host) {
    const { client, service } = host.use(desktopAuth);
    host.services.productSettings = lazy(async () => {
      const { createDesktopProductSettingsService } = await import("../../main/productSettings/service.ts");
      return createDesktopProductSettingsService(client, service);
    });
  },
};
