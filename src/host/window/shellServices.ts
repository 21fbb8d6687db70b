/*
 * Fills host.services with the handlers that answer a page's requests to the shell. The start step
 * builds them once per run, while they read endpoints, the main window and optional capabilities
 * from the host when they are called. A capability that host.find doesn't yield is skipped, so
 * such a request does nothing.
 */
import { matchLocale } from "@corvane/localization";
import type { DesktopShellDependencies } from "../../main/dependencies.ts";
import { desktopDocumentationUrl } from "../../main/shell/endpoints.ts";
import { RecoveryManager } from "../../main/shell/recovery.ts";
import { desktopOs } from "../../shared/shell/desktopOs.ts";
import { consumeNotificationOpen, showSystemNotification } from "../notifications/nativeNotifications.ts";
import { readDesktopNotificationPermission } from "../notifications/permission.ts";
import { applicationEndpoints } from "../configuration/configuration.ts";
import type { DesktopHost, StartStep } from "../lifecycle/host.ts";
import { nativeShellController } from "./configureWindow.ts";
import { unsavedPage } from "./unsavedPage.ts";
import { createWindowControl } from "./windowControl.ts";

/**
 * Removes undefined from an optional dependency, so that each factory below must return a complete
 * service.
 */
type Service<Key extends keyof DesktopShellDependencies> = NonNullable<DesktopShellDependencies[Key]>;

/** Where a page may find itself again after a failure. */
const RECOVERABLE_ROUTES = ["/work", "/chat", "/inbox", "/settings", "/billing"];

/** While the page shows neither a workspace nor the login. */
const NO_ROUTE = "/desktop";

const notificationSettings: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "x-apple.systempreferences:com.apple.Notifications-Settings.extension",
  win32: "ms-settings:notifications",
};

function createApplicationInformation(host: DesktopHost): Service<"application"> {
  const { application } = host.shell;
  return {
    // Put together at every call, so a change of the preferred languages shows in the next answer.
    // The endpoints are spread first; a field of the same name below would win.
    info: () => ({
      ...host.use(applicationEndpoints),
      version: application.version,
      urlScheme: host.identity.urlScheme,
      os: desktopOs(application.platform),
      systemVersion: application.systemVersion,
      systemLocale: matchLocale(application.preferredLanguages()),
    }),
  };
}

function createNativeShell(host: DesktopHost): Service<"nativeShell"> {
  const { application, opener } = host.shell;
  // Reads host.mainWindow at each call, because the window may have been replaced since the start.
  // The flag alone separates looking up the permission from asking for it.
  const permission = (shouldPrompt: boolean) =>
    readDesktopNotificationPermission(host.shell, host.identity.applicationId, host.mainWindow, shouldPrompt);
  return {
    openDocumentation: () => opener.openUrl(desktopDocumentationUrl(host.use(applicationEndpoints).appUrl)),
    setRouteContext(route) {
      // "/chat" is reported to the host and passed on as context; "/desktop" is only passed on.
      if (route !== NO_ROUTE) host.workspaceShown();
      host.find(nativeShellController)?.setRouteContext(route);
    },
    reportUnsaved: (hasUnsaved) => host.find(unsavedPage)?.report(hasUnsaved),
    // Has an effect only while a question from askBeforeLeaving is pending; a yes then runs what
    // was held back.
    answerLeave: (mayLeave) => host.find(unsavedPage)?.answer(mayLeave),
    // What is unread shows inside the application only.
    setUnreadBadge: () => application.clearBadge(),
    showNotification: (notification) => showSystemNotification(host, notification),
    consumeNotificationOpen: () => consumeNotificationOpen(host),
    notificationPermission: () => permission(false),
    requestNotificationPermission: () => permission(true),
    async openNotificationSettings() {
      // Platforms without an entry, such as Linux, resolve without opening anything.
      const address = notificationSettings[application.platform];
      if (address !== undefined) await opener.openUrl(address);
    },
  };
}

/** Handlers for page requests to the desktop shell. */
export const shellServices: StartStep = {
  name: "shell services",
  run(host) {
    host.services.application = createApplicationInformation(host);
    host.services.recovery = new RecoveryManager(RECOVERABLE_ROUTES);
    host.services.windowControl = createWindowControl(host);
    host.services.nativeShell = createNativeShell(host);
  },
};
