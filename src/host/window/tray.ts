/*
 * Puts an icon in the Windows tray that reopens the main window or quits. The icon's dispose
 * function is provided under the token, which tells other code that the application can be reached
 * without a window, and is also run as cleanup when quitting.
 */
import path from "node:path";
import { createTranslator, matchLocale } from "@corvane/localization";
import type { Dispose } from "../../../platform/desktop-shell/index.ts";
import { reopenDesktopWindow } from "./desktopWindow.ts";
import { serviceToken, type DesktopHost } from "../lifecycle/host.ts";
import { askBeforePageEnds } from "./unsavedPage.ts";

/** There while the application can be reached without a window. */
export const desktopTray = serviceToken<Dispose>("DESKTOP_TRAY_UNAVAILABLE");

/** Called for each main window; the first one brings the tray icon. */
export function installWindowsTray(host: DesktopHost): void {
  const { application, tray } = host.shell;
  if (application.platform !== "win32" || !tray || host.find(desktopTray)) return;
  const t = createTranslator(matchLocale(application.preferredLanguages()));
  const open = () => reopenDesktopWindow(host);
  function quit(): void {
    // Passes itself on as what to do after a yes. For unsaved text, the second run finds the
    // question answered, gets false and quits.
    if (!askBeforePageEnds(host, quit)) application.quit();
  }
  const dispose = tray.create({
    icon: path.join(application.paths.resources, "icon.ico"),
    tooltip: host.identity.productName,
    menu: [
      { label: t("desktop.native.tray.show"), click: open },
      "separator",
      { label: t("desktop.native.menu.quit"), click: quit },
    ],
    click: open,
  });
  host.provide(desktopTray, dispose);
  host.quit.cleanup.push(dispose);
}
