import { createTranslator, matchLocale } from "@corvane/localization";
import type { DesktopUpdateSnapshot } from "../../shared/updates/types.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { showDesktopWindow } from "../window/desktopWindow.ts";

const installFailures = new Set([
  "UPDATE_APPLICATION_PATH_INVALID",
  "UPDATE_PREPARATION_TIMEOUT",
  "UPDATE_HOST_DRAIN_FAILED",
  "UPDATE_RECOVERY_FAILED",
]);

/** Whether the user had asked for what failed, rather than a check or download in the background. */
const isInstallFailure = (reason: string): boolean =>
  reason.startsWith("UPDATE_INSTALL") || installFailures.has(reason);

/** Tells the user of what needs them, also while the window is closed or covered; each state once in a row. */
export function createUpdateNotices(host: DesktopHost): (snapshot: DesktopUpdateSnapshot) => void {
  const { application, notifications } = host.shell;
  let last = "";
  return ({ preferences, state }) => {
    const isWorthNotice =
      state.kind === "ready" ||
      (state.kind === "available" && !preferences.automaticDownloads) ||
      (state.kind === "failed" && isInstallFailure(state.reason));
    if (!isWorthNotice || !notifications.supported) return;
    const identity = `${state.kind}:${state.kind === "failed" ? state.reason : state.version}`;
    if (identity === last) return;
    last = identity;

    const t = createTranslator(matchLocale(application.preferredLanguages()));
    const body =
      state.kind === "failed"
        ? t("desktop.shell.updateInstallFailed")
        : t(state.kind === "ready" ? "desktop.shell.updateReady" : "desktop.shell.updateAvailable", {
            version: state.version,
          });
    const notice = notifications.create({ id: "desktop-update", title: host.identity.productName, body });
    notice.on("click", () => showDesktopWindow(host));
    notice.show();
  };
}
