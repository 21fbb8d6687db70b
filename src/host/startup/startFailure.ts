import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { createTranslator, matchLocale } from "@corvane/localization";
import type { DesktopHost } from "../lifecycle/host.ts";
import { firstWindow } from "./window.ts";

/** Says that the application cannot start, which a window that only vanishes would not. */
export async function showStartFailure(host: DesktopHost, failure: unknown): Promise<void> {
  const { application, dialogs } = host.shell;
  const t = createTranslator(matchLocale(application.preferredLanguages()));
  try {
    const parent = await host.use(firstWindow);
    await dialogs.message({
      parent,
      kind: "error",
      title: application.name,
      message: t("desktop.native.startFailed.message"),
      detail: t("desktop.native.startFailed.detail", {
        code: failureCode(failure) ?? "DESKTOP_MAIN_START_FAILED",
      }),
      buttons: [t("desktop.native.menu.quit")],
      defaultButton: 0,
      cancelButton: 0,
    });
  } catch {
    // Without a window there is nothing to say it with.
  }
}
