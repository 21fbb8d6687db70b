/*
 * Tells the user that start-up failed, and why where that is known. The failure is sorted into a
 * storage problem, an unresponsive instance or anything else, and this picks the text. The console
 * gets its line first, so a headless run leaves a trace too; then a dialog opens on the window, or
 * a fatal error box where there is none.
 */
import { failureChain, failureCode, failureField } from "@corvane/client-sdk/errors/failures.ts";
import { createTranslator, matchLocale } from "@corvane/localization";
import type { DesktopShell, ShellWindow } from "../../../platform/desktop-shell/index.ts";

const STORAGE_CODES = new Set<unknown>([
  "EACCES",
  "EDQUOT",
  "EEXIST",
  "EFBIG",
  "ENOSPC",
  "ENOTDIR",
  "EPERM",
  "EROFS",
  "ERR_SQLITE_ERROR",
]);

/** A port that may not be used has the code of such a file. */
const isStorageFailure = (failure: unknown): boolean =>
  failureChain(failure).some(
    (each) => STORAGE_CODES.has(failureField(each, "code")) && failureField(each, "syscall") !== "listen",
  );

/** Says that the application cannot start, which a window that only vanishes, or never comes, would not. */
export async function showStartFailure(
  { application, dialogs }: DesktopShell,
  failure: unknown,
  { window, headless }: { readonly window: Promise<ShellWindow> | undefined; readonly headless: boolean },
): Promise<void> {
  await application.whenReady();
  const t = createTranslator(matchLocale(application.preferredLanguages()));
  const code = failureCode(failure) ?? "DESKTOP_MAIN_START_FAILED";
  // The result is false when neither case applies, and then the detail below falls back to the
  // text with the bare code.
  const explanation = isStorageFailure(failure)
    ? t("desktop.native.startFailed.storage", { folder: application.paths.userData })
    : code === "DESKTOP_INSTANCE_UNRESPONSIVE" && t("desktop.native.startFailed.unresponsive");
  const box = {
    title: application.name,
    message: t("desktop.native.startFailed.message"),
    detail: explanation || t("desktop.native.startFailed.detail", { code }),
  };
  if (explanation) console.error(`[desktop] ${box.message}: ${explanation}`);
  else console.error("[desktop] 主进程启动失败", failure);
  if (headless) return;

  // A window that failed to open becomes undefined, like one that was never asked for, so both end
  // in the fatal error box.
  const parent = await window?.catch(() => undefined);
  if (!parent) return dialogs.fatalError(box);
  const buttons = [t("desktop.native.menu.quit")];
  await dialogs.message({ ...box, parent, kind: "error", buttons, defaultButton: 0, cancelButton: 0 });
}
