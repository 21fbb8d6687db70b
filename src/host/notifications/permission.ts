/*
 * Finds out whether the system shows the application's notifications and reduces the answer to one
 * set of states. `readState` picks the source: on Windows the toast setting, read through
 * PowerShell, elsewhere the `Notification` object of the web page. Both sources have their own
 * mapping from words to states, and `notificationPermissionStatus` adds the platform and whether a
 * prompt is possible. A failed read ends as `unknown` and not as an exception.
 */
import type { DesktopShell, ShellWindow } from "../../../platform/desktop-shell/index.ts";
import { desktopOs } from "../../shared/shell/desktopOs.ts";
import type {
  NotificationPermissionState,
  NotificationPermissionStatus,
} from "../../shared/notifications/types.ts";
import { powerShellLiteral, resolveWindowsPowerShellExecutable } from "../processes/powerShell.ts";
import { executeFile } from "../processes/programs.ts";

/** The web page's own words for the permission. */
export function rendererNotificationPermissionState(value: unknown): NotificationPermissionState {
  if (value === "granted" || value === "denied" || value === "unsupported") return value;
  // A page reports `default` while the user has not decided yet.
  return value === "default" ? "prompt" : "unknown";
}

export function windowsToastPermissionState(setting: string): NotificationPermissionState {
  // PowerShell ends its output with a line break, which would spoil the comparison.
  const word = setting.trim().toLowerCase();
  if (word === "enabled") return "granted";
  // One system name is misspelt in some versions.
  return /^disabled(?:forapplication|foruser|bygroupp?olicy|bymanifest)$/.test(word) ? "denied" : "unknown";
}

/** Only macOS can prompt the user on demand. */
export function notificationPermissionStatus(
  platform: NodeJS.Platform,
  state: NotificationPermissionState,
): NotificationPermissionStatus {
  // The state `prompt` gives `canRequest: true` on macOS and false on Linux.
  return { platform: desktopOs(platform), state, canRequest: platform === "darwin" && state === "prompt" };
}

export async function readWindowsToastPermission(
  applicationId: string,
): Promise<NotificationPermissionState> {
  // `Stop` makes an error end the script before the last line prints. The loaded type goes to
  // `Out-Null`, because stdout must hold nothing but the setting.
  const script = [
    "$ErrorActionPreference='Stop'",
    "[Windows.UI.Notifications.ToastNotificationManager,Windows.UI.Notifications,ContentType=WindowsRuntime]|Out-Null",
    `$notifier=[Windows.UI.Notifications.ToastNotificationManager]::CreateToastNotifier(${powerShellLiteral(applicationId)})`,
    "$notifier.Setting.ToString()",
  ].join(";");
  try {
    const { stdout } = await executeFile(
      resolveWindowsPowerShellExecutable(process.env),
      ["-NoLogo", "-NoProfile", "-NonInteractive", "-Command", script],
      { windowsHide: true, timeout: 5000 },
    );
    return windowsToastPermissionState(stdout);
  } catch {
    return "unknown";
  }
}

/**
 * The test for `Notification` keeps a page without it from throwing, and its answer passes through
 * the mapping unchanged.
 */
const readPermission = `"Notification" in globalThis ? Notification.permission : "unsupported"`;
const askPermission = `"Notification" in globalThis ? Notification.requestPermission() : "unsupported"`;

async function readState(
  { application, notifications }: DesktopShell,
  applicationId: string,
  window: ShellWindow | undefined,
  shouldPrompt: boolean,
): Promise<NotificationPermissionState> {
  if (!notifications.supported) return "unsupported";
  // The toast setting needs no window, so this comes before the window check; `shouldPrompt` has
  // no effect here.
  if (application.platform === "win32") return readWindowsToastPermission(applicationId);
  if (!window || window.destroyed) return "unknown";
  try {
    // Browsers can ignore a permission request made without a user gesture.
    const result = await window.page.evaluate(shouldPrompt ? askPermission : readPermission, {
      userGesture: true,
    });
    return rendererNotificationPermissionState(result);
  } catch {
    return "unknown";
  }
}

/** Whether the system shows the application's notifications; optionally prompts the user first. */
export async function readDesktopNotificationPermission(
  shell: DesktopShell,
  applicationId: string,
  window: ShellWindow | undefined,
  shouldPrompt: boolean,
): Promise<NotificationPermissionStatus> {
  const state = await readState(shell, applicationId, window, shouldPrompt);
  return notificationPermissionStatus(shell.application.platform, state);
}
