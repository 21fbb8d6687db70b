/*
 * Tells how a workbench turn ended, keeping a full success apart from an end with some failed
 * steps, and labels the notifications.
 */
import { defineMessages } from "./define.ts";

export const workbenchNoticesMessages = defineMessages({
  "desktop.workbench.state.completed": ["已完成", "Finished", "完了しました", "완료되었습니다"],
  "desktop.workbench.state.completedDegraded": [
    "已结束，部分步骤未成功",
    "Finished, but some steps didn't succeed",
    "終了しましたが、一部の手順は成功しませんでした",
    "끝났지만 일부 단계는 성공하지 못했습니다",
  ],
  "desktop.workbench.home.notifications": ["通知", "Notifications", "通知", "알림"],
});
