import path from "node:path";
import { recordDesktopError } from "../../diagnostics/log.ts";
import type { DesktopHost } from "../../lifecycle/host.ts";
import { withStandInPage } from "../managed/standIns.ts";
import { assistantWindows, isolatedBrowsers } from "../tokens.ts";
import { AUTHORIZATION_LOAD_FAILED, ManagedAuthorizationWindowController } from "./controller.ts";
import { writeWecomAuthorizationSuccessPage } from "./successPage.ts";

export function createManagedAuthorization(host: DesktopHost): ManagedAuthorizationWindowController {
  const { opener, application } = host.shell;
  const { userData, application: folder } = application.paths;
  const renderer = path.join(folder, "dist", "renderer");
  return new ManagedAuthorizationWindowController({
    assistantWindows: host.find(assistantWindows),
    createIsolatedBrowser: () => host.use(isolatedBrowsers)(),
    openExternal: (url) => opener.openUrl(withStandInPage(url)),
    showConnectorSuccess: async (locale) =>
      opener.openPath(await writeWecomAuthorizationSuccessPage(userData, renderer, locale)),
    reportLoadFailure: (code) => void recordDesktopError(AUTHORIZATION_LOAD_FAILED, new Error(code)),
    focusClient() {
      const window = host.mainWindow;
      if (window?.minimized) window.restore();
      window?.show();
      window?.focus();
    },
  });
}
