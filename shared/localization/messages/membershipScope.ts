/*
 * Tells people, in four languages, that the workspace doesn't let them do something.
 */
import { defineMessages } from "./define.ts";

export const membershipScopeMessages = defineMessages({
  "desktop.membership.error.scopeDenied": [
    "你无权在此工作空间执行该操作。",
    "You can't do this in this workspace.",
    "このワークスペースではこの操作を実行できません。",
    "이 워크스페이스에서는 이 작업을 할 수 없습니다.",
  ],
});
