/*
 * Registers two settings services on the host, both behind `lazy`, so that running the step
 * imports neither service module. Both are built from the client and identity service of
 * `desktopAuth`, which must be available when the step runs.
 */
import { lazy } from "../../shared/async/lazy.ts";
import { applicationEndpoints } from "../configuration/configuration.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { officePlatform } from "../externalTodos/start.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { createExternalUrlPolicy } from "../window/externalOpener.ts";

export const productSettings: StartStep = {
  name: "product settings",
  run(host) {
    const { client, service } = host.use(desktopAuth);
    host.services.productSettings = lazy(async () => {
      const { createDesktopProductSettingsService } = await import("../../main/productSettings/service.ts");
      return createDesktopProductSettingsService(client, service, {
        ...host.use(applicationEndpoints),
        // The policy is built from `host.shell` at each opening, not once with the service.
        open: (url) => createExternalUrlPolicy(host.shell).openExternal(url),
        ...host.use(officePlatform),
        reportFailure: (code, facts) =>
          recordDesktopError(code, new Error(facts ? `${code}; ${facts}` : code)),
      });
    });
    // This loads the module ahead of time but creates no service; the lazy loader above then finds
    // the module already in the cache.
    host.preloads.push(() => import("../../main/productSettings/service.ts"));
    host.services.generatedSettings = lazy(async () => {
      const { createDesktopGeneratedSettingsService } =
        await import("../../main/productSettings/generatedSettings.ts");
      return createDesktopGeneratedSettingsService(client, service);
    });
  },
};
