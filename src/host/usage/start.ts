import { lazy } from "../../shared/async/lazy.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";

export const usage: StartStep = {
  name: "usage",
  run(host) {
    const { client, service, baseUrl } = host.use(desktopAuth);
    host.services.usage = lazy(async () => {
      const { DesktopUsageService } = await import("../../main/usage/service.ts");
      return new DesktopUsageService(client, service);
    });
    host.services.billing = lazy(async () => {
      const { DesktopBillingService } = await import("../../main/billing/service.ts");
      return new DesktopBillingService(service, baseUrl);
    });
  },
};
