import { mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { respondAsRegistry } from "../../office-platform/packages.ts";
import type { OfficePlatform } from "../../office-platform/site.ts";
import { controlPlaneModule } from "../module.ts";
import { provide } from "../services.ts";
import { exampleOffice } from "./services.ts";

/** Below the control plane's address, which the application knows before the site runs. */
const REGISTRY_PATH = "/v1/office-platform/packages";

/** The build packs the command-line tool beside this program. */
const PACKAGES = path.join(import.meta.dirname, "../office-platform");

/** On the port of the last start where it is free: logins and to-dos name the site's address. */
async function startSite(folder: string): Promise<OfficePlatform> {
  const { startOfficePlatform } = await import("../../office-platform/site.ts");
  const file = path.join(folder, "port");
  const lastPort = Number(await readFile(file, "utf8").catch(() => "")) || 0;
  const site = await startOfficePlatform({ folder, port: lastPort }).catch(
    (failure: NodeJS.ErrnoException) => {
      if (failure.code !== "EADDRINUSE") throw failure;
      return startOfficePlatform({ folder });
    },
  );
  await mkdir(folder, { recursive: true });
  await writeFile(file, new URL(site.origin).port);
  return site;
}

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
      site.resolve(startSite(path.join(plane.dataRoot, "office-platform")));
      return () => site.promise.then(({ close }) => close()).catch(() => undefined);
    },
  });
}
