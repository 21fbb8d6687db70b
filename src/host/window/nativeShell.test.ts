/*
 * Installs the native shell on fake windows and checks what reaches the page: menu commands,
 * language changes, swipes and the shortcut for closing a tab. The fake shell keeps the menu
 * installed last and a language list that a test can change. Tests then act as the user or the
 * system would, by choosing labels or emitting window events, and compare the messages that the
 * window has sent.
 */
import { expect, test, vi } from "vitest";
import type { DesktopShell, KeyInput, MenuItem } from "../../../platform/desktop-shell/index.ts";
import { ExternalUrlPolicy } from "../../main/shell/externalUrls.ts";
import { fakeShell, fakeWindow } from "../testing/fakeShell.ts";
import { installNativeShell } from "./nativeShell.ts";

const navigation = {
  externalUrls: new ExternalUrlPolicy({ open: async () => undefined }),
  controlPlaneUrl: "https://api.example.com",
  isTrustedPreview: () => false,
  mayFollow: async () => true,
};

/**
 * The windows opened from one result share its menu and language, so a second call to open
 * replaces the menu of the first.
 */
function openShell(platform: NodeJS.Platform) {
  const shell = fakeShell({ platform });
  let menu: readonly MenuItem[] = [];
  let languages = ["zh-Hans-CN"];
  Object.assign(shell.application, { preferredLanguages: () => languages });
  Object.assign(shell, { menus: { setApplicationMenu: (items: readonly MenuItem[]) => (menu = items) } });

  /** Chooses the item under these labels. */
  function choose(...labels: string[]): void {
    // Goes down one level per label and clicks whatever has a click handler on the way. For "文件"
    // and then "新建标签页", the first step yields the submenu and the second runs the command.
    const found = labels.reduce<readonly MenuItem[]>((items, label) => {
      const item = items.find((entry) => entry !== "separator" && entry.label === label);
      if (!item || item === "separator") throw new Error(`no ${label}`);
      item.click?.();
      return item.submenu ?? [];
    }, menu);
    // An empty list means that the last label was an entry without a submenu; stopping at a menu
    // fails here.
    expect(found).toEqual([]);
  }

  function open() {
    const window = fakeWindow();
    const page = { consumeKeys: () => undefined, setNavigationPolicy: () => undefined };
    Object.assign(window.page, page);
    const setFullScreen = vi.fn();
    Object.assign(window, { setFullScreen });
    installNativeShell(shell satisfies DesktopShell, window, navigation, () => undefined);
    return { window, setFullScreen };
  }
  return {
    choose,
    labels: () => menu.map((item) => (item === "separator" ? item : item.label)),
    open,
    // Changes only what the next query returns; the window learns of it at its next focus event.
    speak: (tag: string) => (languages = [tag]),
  };
}

test("menu commands reach the window that was opened last", () => {
  const { choose, labels, open } = openShell("darwin");
  const first = open();
  const second = open();
  // The labels are Chinese because the language list starts as zh-Hans-CN, and the application's
  // own menu comes first because the platform is macOS.
  expect(labels()).toEqual(["Corvane", "文件", "编辑", "导航", "视图", "帮助"]);
  choose("文件", "新建标签页");
  choose("视图", "全屏");
  expect(second.window.sent).toEqual([["shell:command", "tab.new"]]);
  // Full screen is switched on the window itself, so this command is missing from the messages
  // sent to the page.
  expect(second.setFullScreen).toHaveBeenCalledExactlyOnceWith(true);
  expect(first.window.sent).toEqual([]);
});

test("the page is notified once of a new system language, and of swipes on macOS", () => {
  const { open, speak } = openShell("darwin");
  const { window } = open();
  // The language is still the one read at installation, so this focus sends nothing.
  window.emit("focus");
  speak("ja-JP");
  window.emit("focus");
  // By now ja-JP is the known language, so a repeated focus stays silent.
  window.emit("focus");
  // "left" becomes forward and "right" becomes back, while "up" has no gesture and is dropped.
  for (const direction of ["left", "up", "right"]) window.emit("swipe", direction);
  expect(window.sent).toEqual([
    ["app:system-locale-changed", "ja-JP"],
    ["shell:navigation-gesture", "forward"],
    ["shell:navigation-gesture", "back"],
  ]);
});

test("the shortcut for closing a tab reaches the page as a command", () => {
  const { window } = openShell("win32").open();
  const key: KeyInput = { type: "keyDown", key: "w", control: true, meta: false, alt: false, shift: false };
  window.page.emit("key", key);
  expect(window.sent).toEqual([["shell:command", "tab.close"]]);
});
