import { defineMessages } from "./define.ts";

/** Words that screens of every area share. */
export const commonMessages = defineMessages({
  "common.cancel": ["取消", "Cancel", "キャンセル", "취소"],
  "common.retry": ["重试", "Try again", "再試行", "다시 시도"],
  "common.notifications": ["通知", "Notifications", "通知", "알림"],
  "common.currentAccount": ["当前账号", "Current account", "現在のアカウント", "현재 계정"],
  "common.errorCode": ["错误代码 {code}", "Error code {code}", "エラーコード {code}", "오류 코드 {code}"],
});
