import { isSafeMcpAuthorizationUrl } from "@corvane/client-sdk/connectors/authorizationUrls.ts";
import type { ShellWindow } from "../../../platform/desktop-shell/index.ts";
import { DESKTOP_WINDOW_STATE_CHANGED_CHANNEL } from "../../shared/ipc/channels.ts";
import { applicationEndpoints } from "../configuration/configuration.ts";
import { managedAuthorization } from "../connectors/tokens.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { attachmentFrames, draftHtmlPreview } from "../documents/tokens.ts";
import { syncDesktopUpdateProgress } from "../updates/progress.ts";
import { serviceToken, type DesktopHost } from "../lifecycle/host.ts";
import { bindMeetingPage, meetingsService } from "../meetings/tokens.ts";
import { diagnosticsPage } from "../network/diagnostics/start.ts";
import { installWindowsTray } from "./tray.ts";
import { workbenchFiles } from "../workbench/files/start.ts";
import { bindRecorderPage } from "../workflowRecorder/control/tokens.ts";
import { installWindowsCloseToTray } from "./closeToTray.ts";
import { confirmComposedLink } from "./composedLink.ts";
import { createExternalUrlPolicy } from "./externalOpener.ts";
import { COMPOSED_LINK, type NavigationRules } from "./navigation.ts";
import { installNativeShell, type NativeShellController } from "./nativeShell.ts";
import { sendToLiveWindow } from "./sendToLiveWindow.ts";
import { closeHiddenSurfaces } from "./surfaceWindow.ts";
import { askBeforePageEnds, followUnsaved, unsavedPage } from "./unsavedPage.ts";

export const nativeShellController = serviceToken<NativeShellController>("IPC_CAPABILITY_UNAVAILABLE");

/**
 * The previews that the host has issued, one entry for each service that issues any: frames in the
 * main page may show them, and no other page of the web.
 */
const trustedPreviews: readonly ((host: DesktopHost, url: string) => boolean)[] = [
  (host, url) => host.find(workbenchFiles)?.current?.webPreview.isAllowedUrl(url) ?? false,
  (host, url) => host.find(draftHtmlPreview)?.allows(url) ?? false,
  (host, url) => host.find(attachmentFrames)?.current?.allows(url) ?? false,
  (host, url) => host.services.feedback?.current?.isOfficeFrameUrl(url) ?? false,
  (host, url) => host.services.skills?.current?.isOfficeFrameUrl(url) ?? false,
  (host, url) => host.find(meetingsService)?.current?.isOfficeFrameUrl(url) ?? false,
  (host, url) => host.services.knowledgeCenter?.current?.isOfficeFrameUrl(url) ?? false,
];

/** The cloud sandbox's predicate for its desktops, which forbid frames by default. It is asked for every load. */
export const trustedDesktopUrls = serviceToken<(url: string) => boolean>("IPC_CAPABILITY_UNAVAILABLE");

function keepBadgeClear({ shell }: DesktopHost, window: ShellWindow): void {
  shell.application.clearBadge();
  window.on("show", () => shell.application.clearBadge());
}

/** Without a tray icon a hidden window would leave no way to end the application. */
function closeToTray(host: DesktopHost, window: ShellWindow): void {
  if (!host.shell.tray) return;
  installWindowsCloseToTray(window, {
    platform: host.shell.application.platform,
    markQuitRequested: () => void (host.quitRequested = true),
    quitRequested: () => host.quitRequested,
  });
}

function askBeforeClosing(host: DesktopHost, window: ShellWindow): void {
  host.provide(unsavedPage, followUnsaved(window));
  window.on("close", (event) => {
    const onlyHides = host.shell.application.platform === "win32" && host.shell.tray !== undefined;
    if (host.quitRequested || onlyHides || !window.closeCancellable) return;
    if (askBeforePageEnds(host, () => window.close())) event.preventDefault();
  });
}

/** Closing may only hide the window, so the sessions keep running. */
function flushSessionsOnClose(host: DesktopHost, window: ShellWindow): void {
  window.on("close", () => {
    host.services.workbench?.current
      ?.flushSessionPersistence()
      .catch((failure: unknown) => recordDesktopError("WORKBENCH_SESSION_FLUSH_FAILED", failure));
  });
}

function dropDraftWithPage(host: DesktopHost, window: ShellWindow): void {
  const clear = () => host.find(draftHtmlPreview)?.clear();
  window.on("closed", clear);
  window.page.on("loaded", clear);
  window.page.on("process-gone", clear);
}

function sendWindowState(_host: DesktopHost, window: ShellWindow): void {
  const notify = (maximized: boolean) => () =>
    void sendToLiveWindow(window, DESKTOP_WINDOW_STATE_CHANGED_CHANNEL, { maximized });
  window.on("maximize", notify(true));
  window.on("unmaximize", notify(false));
}

/** Shows an address first that its link doesn't: it may carry what an agent or a preview's script has read. */
export const mayFollow =
  (host: DesktopHost): NavigationRules["mayFollow"] =>
  async (window, opener, url) => {
    if (opener === COMPOSED_LINK) return confirmComposedLink(host.shell, window, url, "agent");
    const previews = host.find(workbenchFiles)?.current?.webPreview;
    if (!previews || (await previews.mayLeadTo(opener, url))) return true;
    return confirmComposedLink(host.shell, window, url, "preview");
  };

/** For windows with conversations and previews: frames show only what the host has issued. */
export const navigationRules = (host: DesktopHost): NavigationRules => ({
  externalUrls: createExternalUrlPolicy(host.shell),
  controlPlaneUrl: host.use(applicationEndpoints).apiUrl,
  isTrustedPreview: (url) => trustedPreviews.some((isTrusted) => isTrusted(host, url)),
  isTrustedDesktopUrl: (url) => host.find(trustedDesktopUrls)?.(url) ?? false,
  authorization: {
    accepts: isSafeMcpAuthorizationUrl,
    open: async (url) => (await host.use(managedAuthorization).load()).open(url),
  },
  mayFollow: mayFollow(host),
  openContact: (url) => host.shell.opener.openUrl(url),
});

function nativeShell(host: DesktopHost, window: ShellWindow): void {
  function reload(): void {
    if (!askBeforePageEnds(host, reload)) window.page.reload({ ignoreCache: true });
  }
  const controller = installNativeShell(host.shell, window, navigationRules(host), reload);
  host.provide(nativeShellController, controller);
}

function showUpdateProgress(host: DesktopHost, window: ShellWindow): void {
  const updater = host.services.updater?.current;
  if (updater) syncDesktopUpdateProgress(window, updater.state);
}

/** What binds each new main window to the host, in this order. */
const bindings: readonly ((host: DesktopHost, window: ShellWindow) => void)[] = [
  keepBadgeClear,
  closeToTray,
  askBeforeClosing,
  flushSessionsOnClose,
  installWindowsTray,
  dropDraftWithPage,
  sendWindowState,
  showUpdateProgress,
  nativeShell,
  closeHiddenSurfaces,
  (host, window) => host.find(bindMeetingPage)?.(window.page),
  (host, window) => host.find(bindRecorderPage)?.(window.page),
  (host, window) => host.find(diagnosticsPage)?.attach(window.page),
];

export function configureWindow(host: DesktopHost, window: ShellWindow): void {
  host.mainWindow = window;
  for (const bind of bindings) bind(host, window);
}
