/*
 * Pins the exact results of the path rules, of the runtime configuration parser and of the bridge
 * to notifications, clipboard and credentials. Most cases are tables of input and expected value
 * or error code. The bridge runs against a stubbed port, whose recorded calls show what got
 * through.
 */
import { expect, test, vi } from "vitest";
import { DesktopOsBridge } from "./osBridge.ts";
import { canonicalPath, desktopInstallationRoot, projectPathKey, within } from "./paths.ts";
import { parseRuntimeConfig } from "./runtimeConfig.ts";

// The last two rows climb above the root: with no segment left to drop, ".." does nothing, so
// "c:/.." stays "c:/".
test.each([
  ["C:\\Users\\A\\..\\B\\", "c:/Users/B"],
  ["\\\\server/share/x/", "//server/share/x"],
  [" /tmp/./a/ ", "/tmp/a"],
  ["/../etc", "/etc"],
  ["c:/..", "c:/"],
])("the canonical form of %s is %s", (input, canonical) => {
  expect(canonicalPath(input)).toBe(canonical);
});

// "D:" lacks the slash that makes a drive path absolute.
test.each(["D:", "relative/x", ""])("%o is no absolute path", (input) => {
  expect(() => canonicalPath(input)).toThrow("DIRECTORY_PATH_INVALID");
});

// Case is ignored on a drive but counts under "/". The root is compared with a slash added, so
// "/a/work" does not match "/a/work-2".
test.each([
  ["c:/Work", "c:/WORK/Sub", true],
  ["c:/", "c:/Work", true],
  ["/a/Work", "/a/work", false],
  ["/a/work", "/a/work-2", false],
  ["/", "/etc", false],
])("%s contains %s: %s", (root, candidate, expected) => {
  expect(within(root, candidate)).toBe(expected);
});

test("paths follow the platform's rules", () => {
  expect(projectPathKey("//Server/Share", "win32")).toBe("//server/share");
  expect(projectPathKey("//Server/Share", "linux")).toBe("//Server/Share");
  expect(desktopInstallationRoot("darwin", "", "/Apps/C.app/Contents/Resources")).toBe("/Apps/C.app");
  expect(desktopInstallationRoot("win32", "C:\\Apps\\C\\c.exe", "")).toBe("C:\\Apps\\C");
});

const config = {
  schemaVersion: 1,
  apiUrl: " https://API.test",
  realtimeUrl: "wss://api.test/ws",
  profile: "p",
};

test("a runtime configuration comes back with normalised URLs", () => {
  expect(parseRuntimeConfig(JSON.stringify(config))).toEqual({ ...config, apiUrl: "https://api.test/" });
});

// The third row breaks two fields and gets the URL's code, because `apiUrl` is checked before
// `profile`.
test.each([
  [{ extra: 1 }, "RUNTIME_CONFIG_INVALID"],
  [{ profile: " " }, "RUNTIME_CONFIG_INVALID"],
  [{ apiUrl: "https://api.test/#x", profile: "" }, "RUNTIME_CONFIG_API_URL_DENIED"],
  [{ realtimeUrl: "https://api.test" }, "RUNTIME_CONFIG_REALTIME_URL_DENIED"],
])("a runtime configuration with %o is refused", (changes, code) => {
  expect(() => parseRuntimeConfig(JSON.stringify({ ...config, ...changes }))).toThrow(code);
});

test("credentials reach neither a notification nor the clipboard, and copied text is cleared", async () => {
  const port = {
    requestNotificationPermission: async () => "denied",
    showNotification: vi.fn(),
    writeClipboardText: vi.fn(),
    clearClipboardText: vi.fn(),
    // The line break makes this credential unusable, though the reference "key" has just the three
    // characters required.
    resolveCredential: async () => "a\nb",
  };
  // This scheduler runs its work at once, so the clipboard is already cleared when `copyText`
  // resolves.
  const bridge = new DesktopOsBridge(port, (work) => work());
  await expect(bridge.notify({ title: "t", body: "refresh-token=x" })).rejects.toThrow(
    "NOTIFICATION_SECRET_DENIED",
  );
  await expect(bridge.notify({ title: "t", body: "b" })).rejects.toThrow("NOTIFICATION_PERMISSION_DENIED");
  await expect(bridge.copyText("bearer k9Qx2mZ7")).rejects.toThrow("CLIPBOARD_SECRET_DENIED");
  await expect(bridge.withCredential("key", "test", String)).rejects.toThrow(
    "CREDENTIAL_REFERENCE_UNAVAILABLE",
  );
  // The word "token" alone is no credential. The single recorded write also proves that the
  // refused text never reached the port.
  await bridge.copyText("a token of thanks");
  expect(port.writeClipboardText.mock.calls).toEqual([["a token of thanks"]]);
  expect(port.clearClipboardText.mock.calls).toEqual([["a token of thanks"]]);
});
