/*
 * Keeps at most one system notification about a recording's problem, and creates it when no window
 * of the host has the focus. A click on it brings up the desktop window.
 */
import { createTranslator, type Locale } from "@corvane/localization";
import { isMessageKey } from "@corvane/localization/translator.ts";
import type { ShellNotification } from "../../../platform/desktop-shell/index.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { showDesktopWindow } from "../window/desktopWindow.ts";

/** Whoever is in a video call sees none of the windows that say why their recording has stopped. */
export function createRecordingNotices(
  host: DesktopHost,
): (problem: string | undefined, locale: Locale) => void {
  const { shell } = host;
  let shown: ShellNotification | undefined;
  return (problem, locale) => {
    // The last notice goes first on each call, even when nothing new is shown after it.
    shown?.close();
    shown = undefined;
    const key = `meetingClient.problem.${problem}`;
    // A destroyed window is ruled out before its focus is asked for.
    const isSeen = shell.windows().some((window) => !window.destroyed && window.focused);
    if (isSeen || !isMessageKey(key, "en-US") || !shell.notifications.supported) return;
    const t = createTranslator(locale);
    shown = shell.notifications.create({
      id: "meeting-recording",
      title: t("meetingClient.title"),
      body: t(key),
    });
    shown.on("click", () => showDesktopWindow(host));
    shown.show();
  };
}
