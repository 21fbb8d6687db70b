/*
 * The text shown while somebody's workspace is being made ready.
 */
import { defineMessages } from "./define.ts";

export const desktopOnboardingMessages = defineMessages({
  "desktop.onboarding.restoring": [
    "正在准备你的工作空间…",
    "Getting your workspace ready…",
    "ワークスペースを準備しています…",
    "워크스페이스를 준비하는 중…",
  ],
});
