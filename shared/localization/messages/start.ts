import { defineMessages } from "./define.ts";

/** The window before there is a workspace in it. */
export const startMessages = defineMessages({
  "desktop.start.failed": [
    "启动未完成",
    "Corvane could not start",
    "起動できませんでした",
    "시작하지 못했습니다",
  ],
  "desktop.start.failed.unknown": [
    "发生了意外问题。如果重试无效，请将下方的错误代码告诉管理员。",
    "Something unexpected happened. If trying again does not help, give your administrator the error code below.",
    "予期しない問題が発生しました。再試行しても変わらない場合は、下のエラーコードを管理者にお伝えください。",
    "예기치 않은 문제가 발생했습니다. 다시 시도해도 해결되지 않으면 아래 오류 코드를 관리자에게 알려 주세요.",
  ],
});
