/*
 * Connects a new main window to the desktop around it: menu bar, links, context menu, swipes,
 * language changes, recovery and shortcuts. Menu commands and the shortcut for closing a tab share
 * one dispatch function, which either acts on the window or sends a message to its page. The
 * translator is made once per installation, so a later change of language is reported to the page
 * but does not relabel the menus. The current route is kept here for recovery, and the returned
 * controller updates it.
 */
import { createTranslator, matchLocale } from "@corvane/localization";
import type { DesktopShell, ShellWindow } from "../../../platform/desktop-shell/index.ts";
import {
  DESKTOP_NAVIGATION_GESTURE_CHANNEL,
  DESKTOP_SHELL_COMMAND_CHANNEL,
  DESKTOP_SYSTEM_LOCALE_CHANGED_CHANNEL,
} from "../../shared/ipc/channels.ts";
import type { ShellCommand } from "../../shared/shell/types.ts";
import { installOfficePreviewAnnotations } from "../documents/officePreviewAnnotations.ts";
import { installContextMenu } from "./contextMenu.ts";
import { installApplicationMenu } from "./menu.ts";
import { installExternalNavigation, type NavigationRules } from "./navigation.ts";
import { installRendererRecovery } from "./rendererRecovery.ts";
import { sendToLiveWindow } from "./sendToLiveWindow.ts";
import { installKeyboardShortcuts } from "./shortcuts.ts";

export interface NativeShellController {
  /** Where the user is, for what diagnostics say about a failure. */
  setRouteContext(route: string): void;
}

/**
 * Full screen belongs to the window, so the host toggles it; any other command is passed to the
 * page, which has to carry it out.
 */
export function dispatchShellCommand(window: ShellWindow, command: ShellCommand): void {
  if (command === "view.immersive") window.setFullScreen(!window.fullScreen);
  else sendToLiveWindow(window, DESKTOP_SHELL_COMMAND_CHANNEL, command);
}

/** Fingers to the left push the page away: forward. */
export function navigationGestureFromSwipe(direction: string): "back" | "forward" | undefined {
  if (direction === "left") return "forward";
  // Other directions, such as "up", yield undefined and are ignored by the caller.
  return direction === "right" ? "back" : undefined;
}

function installNavigationGestures(window: ShellWindow): void {
  window.on("swipe", (direction) => {
    const gesture = navigationGestureFromSwipe(direction);
    if (gesture) sendToLiveWindow(window, DESKTOP_NAVIGATION_GESTURE_CHANNEL, gesture);
  });
}

/** The system emits no event when its language changes, so it is checked whenever the window regains focus. */
function installSystemLocaleChanges({ application }: DesktopShell, window: ShellWindow): void {
  // Starts as the language at installation, so the first focus sends nothing unless the language
  // has changed since.
  let known = matchLocale(application.preferredLanguages());
  window.on("focus", () => {
    const locale = matchLocale(application.preferredLanguages());
    if (locale === known) return;
    // The new language counts as known only once the message went out; after a failed send, the
    // next focus tries again.
    if (sendToLiveWindow(window, DESKTOP_SYSTEM_LOCALE_CHANGED_CHANNEL, locale)) known = locale;
  });
}

/** Binds the desktop to a main window, for as long as that window lives. */
export function installNativeShell(
  shell: DesktopShell,
  window: ShellWindow,
  navigation: NavigationRules,
  reload: () => void,
): NativeShellController {
  const { platform } = shell.application;
  const t = createTranslator(matchLocale(shell.application.preferredLanguages()));
  // Bound to this window. Installing the shell for another window replaces the application menu,
  // and its commands then go there.
  const dispatch = (command: ShellCommand) => dispatchShellCommand(window, command);
  // Stands until the first setRouteContext call, so an early failure still has a route to report.
  let route = "/desktop";

  window.once("ready-to-show", () => window.show());
  installApplicationMenu(shell.menus, platform, t, dispatch);
  // Has to come before the context menu, which opens its links through the returned function and
  // so under the same rules.
  const openLink = installExternalNavigation(window, navigation);
  installOfficePreviewAnnotations(window.page, navigation.isTrustedPreview);
  installContextMenu(shell, window, t, openLink);
  if (platform === "darwin") installNavigationGestures(window);
  installSystemLocaleChanges(shell, window);
  // The route is passed as a function, so recovery reads the value at the time of a failure and
  // not the one at installation.
  installRendererRecovery(shell, window, t, () => route);
  installKeyboardShortcuts(window.page, platform, { reload, closeTab: () => dispatch("tab.close") });

  return { setRouteContext: (next) => void (route = next) };
}
