import { defineMessages } from "./define.ts";

/** Words that screens of every area share. */
export const commonMessages = defineMessages({
  "common.loading": ["正在加载…", "Loading…", "読み込んでいます…", "불러오는 중…"],
  "common.cancel": ["取消", "Cancel", "キャンセル", "취소"],
  "common.retry": ["重试", "Try again", "再試行", "다시 시도"],
  "common.notifications": ["通知", "Notifications", "通知", "알림"],
  "common.signedInAccount": ["已登录账号", "Signed-in account", "サインイン中のアカウント", "로그인한 계정"],
  "common.currentAccount": ["当前账号", "Current account", "現在のアカウント", "현재 계정"],
  "common.error.networkConnection": [
    "无法连接网络，请检查连接后重试。",
    "There is no connection. Check your network and try again.",
    "ネットワークに接続できません。接続を確認してもう一度お試しください。",
    "네트워크에 연결할 수 없습니다. 연결을 확인한 후 다시 시도해 주세요.",
  ],
  "common.errorCode": ["错误代码 {code}", "Error code {code}", "エラーコード {code}", "오류 코드 {code}"],
});
