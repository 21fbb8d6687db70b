import { defineMessages } from "./define.ts";

export const workbenchNoticesMessages = defineMessages({
  "desktop.workbench.state.completed": ["任务已完成", "Task completed", "タスクが完了しました", "작업 완료"],
  "desktop.workbench.state.completedDegraded": [
    "任务已结束，部分步骤未成功",
    "Task ended, but some steps didn't succeed",
    "タスクは終了しましたが、一部の手順は成功しませんでした",
    "작업이 끝났지만 일부 단계는 성공하지 못했습니다",
  ],
  "desktop.workbench.home.notifications": ["通知", "Notifications", "通知", "알림"],
});
