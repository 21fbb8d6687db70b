/*
 * Checks the permission status for combinations of platform, support and the page's answer,
 * without a real shell or window. The first table runs the whole reading on macOS and Linux;
 * Windows, where the reading starts PowerShell, is covered by its word mapping in the second.
 */
import { expect, test } from "vitest";
import type { DesktopShell, ShellWindow } from "../../../platform/desktop-shell/index.ts";
import { readDesktopNotificationPermission, windowsToastPermissionState } from "./permission.ts";

const shell = (platform: string, supported = true) =>
  ({ application: { platform }, notifications: { supported } }) as DesktopShell;

/**
 * Returns the result for whichever script is evaluated, so the rows test the mapping and not the
 * script.
 */
const windowReturning = (result: unknown, destroyed = false) =>
  ({ destroyed, page: { evaluate: async () => result } }) as unknown as ShellWindow;

// A destroyed window gives `unknown` even though its page would say `granted`. The last row needs
// no window, as missing support is decided first.
test.each([
  [shell("darwin"), windowReturning("default"), { platform: "macos", state: "prompt", canRequest: true }],
  [shell("darwin"), windowReturning("granted"), { platform: "macos", state: "granted", canRequest: false }],
  [shell("linux"), windowReturning("default"), { platform: "linux", state: "prompt", canRequest: false }],
  [shell("linux"), windowReturning("odd"), { platform: "linux", state: "unknown", canRequest: false }],
  [
    shell("linux"),
    windowReturning("granted", true),
    { platform: "linux", state: "unknown", canRequest: false },
  ],
  [shell("linux", false), undefined, { platform: "linux", state: "unsupported", canRequest: false }],
])("the permission is what system and page say (%#)", async (given, window, status) => {
  expect(await readDesktopNotificationPermission(given, "com.example", window, false)).toEqual(status);
});

test.each([
  ["Enabled\r\n", "granted"],
  ["DisabledForApplication", "denied"],
  ["DisabledByGroupPolicy", "denied"],
  ["disabledbygrouppolicy", "denied"],
  ["", "unknown"],
])("the toast setting %j means %s", (setting, state) => {
  expect(windowsToastPermissionState(setting)).toBe(state);
});
