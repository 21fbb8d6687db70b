/*
 * Connects the authorisation controller to the desktop shell: its opener, the isolated browsers,
 * the error log and the main window. Addresses pass through withStandInPage just before a browser
 * gets them, so the controller goes on comparing the original URLs.
 */
import path from "node:path";
import { withStandInPage } from "@corvane/client-sdk/connectors/standInPages.ts";
import { recordDesktopError } from "../../diagnostics/log.ts";
import type { DesktopHost } from "../../lifecycle/host.ts";

import { assistantWindows, isolatedBrowsers } from "../tokens.ts";
import { AUTHORIZATION_LOAD_FAILED, ManagedAuthorizationWindowController } from "./controller.ts";
import { writeWecomAuthorizationSuccessPage } from "./successPage.ts";

export function createManagedAuthorization(host: DesktopHost): ManagedAuthorizationWindowController {
  const { opener, application } = host.shell;
  const { userData, application: folder } = application.paths;
  const renderer = path.join(folder, "dist", "renderer");
  return new ManagedAuthorizationWindowController({
    assistantWindows: host.find(assistantWindows),
    // The factory is looked up when a login needs it, not while the controller is being built.
    createIsolatedBrowser() {
      const browser = host.use(isolatedBrowsers)();
      return {
        openAuthorization: (url, key) => browser.openAuthorization(withStandInPage(url), key),
        dispose: () => browser.dispose(),
      };
    },
    openExternal: (url) => opener.openUrl(withStandInPage(url)),
    showConnectorSuccess: async (locale) =>
      opener.openPath(await writeWecomAuthorizationSuccessPage(userData, renderer, locale)),
    reportLoadFailure: (code) => void recordDesktopError(AUTHORIZATION_LOAD_FAILED, new Error(code)),
    // Does nothing without a main window. A minimised one is restored before it is shown and
    // focused.
    focusClient() {
      const window = host.mainWindow;
      if (window?.minimized) window.restore();
      window?.show();
      window?.focus();
    },
  });
}
