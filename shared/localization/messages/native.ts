import { defineMessages } from "./define.ts";

/** What the desktop itself shows: tray, menus and native dialogs. */
export const nativeMessages = defineMessages({
  "desktop.native.tray.show": ["打开 Corvane", "Open Corvane", "Corvane を開く", "Corvane 열기"],
  "desktop.native.menu.quit": ["退出", "Quit", "終了", "종료"],
});
