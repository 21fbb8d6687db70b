/*
 * Texts about where agents run: failures to load or change that setting, and the option of using
 * the requester's own computer.
 */
import { defineMessages } from "./define.ts";

/**
 * Loading and changing fail with separate texts, so that a rejected change doesn't read as a
 * setting that couldn't be loaded. `requesterRuntimeOnlyDescription` states a rule: a task runs on
 * the computer of whoever starts it and nowhere else.
 */
export const executionLocationRuntimeMessages = defineMessages({
  "executionLocation.error.load": [
    "无法加载执行位置设置。",
    "The setting for where agents run couldn't be loaded.",
    "実行場所の設定を読み込めませんでした。",
    "실행 위치 설정을 불러오지 못했습니다.",
  ],
  "executionLocation.error.update": [
    "无法更改执行位置设置。",
    "The setting for where agents run couldn't be changed.",
    "実行場所の設定を変更できませんでした。",
    "실행 위치 설정을 변경하지 못했습니다.",
  ],
  "executionLocation.cvAgentRuntime": [
    "发起人电脑上的 Corvane Agent",
    "Corvane Agent on the requester's computer",
    "依頼者のコンピューター上の Corvane Agent",
    "요청자 컴퓨터의 Corvane Agent",
  ],
  "executionLocation.requesterRuntimeOnlyDescription": [
    "任务只在发起人自己的电脑上运行。",
    "A task runs only on the computer of the member who starts it.",
    "タスクは依頼した人のコンピューターでのみ実行されます。",
    "작업은 요청한 사람의 컴퓨터에서만 실행됩니다.",
  ],
});
