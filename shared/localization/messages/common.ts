import { defineMessages } from "./define.ts";

/** Words that screens of every area share. */
export const commonMessages = defineMessages({
  "common.retry": ["重试", "Try again", "再試行", "다시 시도"],
  "common.notifications": ["通知", "Notifications", "通知", "알림"],
  "common.errorCode": ["错误代码 {code}", "Error code {code}", "エラーコード {code}", "오류 코드 {code}"],
});
