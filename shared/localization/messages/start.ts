import { defineMessages } from "./define.ts";

/** The page that shows while the application starts, and when it cannot. */
export const startMessages = defineMessages({
  "desktop.start.version": ["版本 {version}", "Version {version}", "バージョン {version}", "버전 {version}"],
});
