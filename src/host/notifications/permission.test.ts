import { expect, test } from "vitest";
import type { DesktopShell, ShellWindow } from "../../../platform/desktop-shell/index.ts";
import { readDesktopNotificationPermission, windowsToastPermissionState } from "./permission.ts";

const shell = (platform: string, supported = true) =>
  ({ application: { platform }, notifications: { supported } }) as DesktopShell;

const windowSaying = (answer: unknown, destroyed = false) =>
  ({ destroyed, page: { evaluate: async () => answer } }) as unknown as ShellWindow;

test.each([
  [shell("darwin"), windowSaying("default"), { platform: "macos", state: "prompt", canRequest: true }],
  [shell("darwin"), windowSaying("granted"), { platform: "macos", state: "granted", canRequest: false }],
  [shell("linux"), windowSaying("default"), { platform: "linux", state: "prompt", canRequest: false }],
  [shell("linux"), windowSaying("odd"), { platform: "linux", state: "unknown", canRequest: false }],
  [shell("linux"), windowSaying("granted", true), { platform: "linux", state: "unknown", canRequest: false }],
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
