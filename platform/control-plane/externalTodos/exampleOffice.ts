import path from "node:path";
import { respondAsRegistry } from "../../office-platform/packages.ts";
import type { OfficePlatform } from "../../office-platform/site.ts";
import { startOnLastPort } from "../besidePort.ts";
import { controlPlaneModule } from "../module.ts";
import { provide } from "../services.ts";
import { exampleOffice } from "./services.ts";

/** Below the control plane's address, which the application knows before the site runs. */
const REGISTRY_PATH = "/v1/office-platform/packages";

/** The build packs the command-line tool beside this program. */
const PACKAGES = path.join(import.meta.dirname, "../office-platform");

/** Not registered: only a control plane that is started as a program has the site beside it. */
export function exampleOfficeModule() {
  const site = Promise.withResolvers<OfficePlatform>();
  // Whoever asks for its address learns that it can't run.
  site.promise.catch((failure: unknown) =>
    console.error("[control-plane] The example site can't run.", failure),
  );
  return controlPlaneModule({
    name: "exampleOffice",
    provides: [provide(exampleOffice, () => ({ origin: site.promise.then(({ origin }) => origin) }))],
    rawRoutes: (plane) => ({
      [`GET ${REGISTRY_PATH}/`]: async (url, _request, response) => {
        const registry = (await plane.origin) + REGISTRY_PATH;
        await respondAsRegistry(PACKAGES, registry, { url: url.pathname }, response);
      },
    }),
    start(plane) {
      const folder = path.join(plane.dataRoot, "office-platform");
      const starting = import("../../office-platform/site.ts").then(({ startOfficePlatform }) =>
        startOnLastPort(folder, (port) => startOfficePlatform({ folder, port })),
      );
      site.resolve(starting);
      return () => site.promise.then(({ close }) => close()).catch(() => undefined);
    },
  });
}
