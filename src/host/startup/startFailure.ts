import { failureCode } from "@corvane/client-sdk/failures.ts";
import { createTranslator, matchLocale } from "@corvane/localization";
import type { DesktopShell } from "../../../platform/desktop-shell/index.ts";

/** Says that the application cannot start, which a window that only vanishes would not. */
export async function showStartFailure(
  { application, dialogs }: Pick<DesktopShell, "application" | "dialogs">,
  failure: unknown,
): Promise<void> {
  const t = createTranslator(matchLocale(application.preferredLanguages()));
  const box = dialogs.message({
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
  // Without a browser there is nothing to say it with.
  await box.catch(() => undefined);
}
