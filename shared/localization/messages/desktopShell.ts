import { defineMessages } from "./define.ts";

export const desktopShellMessages = defineMessages({
  "desktop.shell.checkingSession": [
    "正在确认登录状态…",
    "Checking your sign-in…",
    "サインイン状態を確認しています…",
    "로그인 상태를 확인하는 중…",
  ],
  "desktop.shell.sessionExpired": [
    "登录已过期，请重新登录。",
    "Your sign-in has expired. Please sign in again.",
    "サインインの有効期限が切れました。もう一度サインインしてください。",
    "로그인이 만료되었습니다. 다시 로그인해 주세요.",
  ],
  "desktop.shell.signingOut": [
    "正在退出登录…",
    "Signing out…",
    "サインアウトしています…",
    "로그아웃하는 중…",
  ],
  "desktop.shell.signOutFailed": [
    "未能退出登录，请重试。",
    "You could not be signed out. Please try again.",
    "サインアウトできませんでした。もう一度お試しください。",
    "로그아웃하지 못했습니다. 다시 시도해 주세요.",
  ],

  "desktop.shell.minimizeWindow": ["最小化", "Minimize", "最小化", "최소화"],
  "desktop.shell.maximizeWindow": ["最大化", "Maximize", "最大化", "최대화"],
  "desktop.shell.restoreWindow": ["还原", "Restore", "元に戻す", "이전 크기로"],
  "desktop.shell.closeWindow": ["关闭", "Close", "閉じる", "닫기"],

  "desktop.shell.account": ["账号：{name}", "Account: {name}", "アカウント：{name}", "계정: {name}"],
  "desktop.shell.workspace": [
    "工作空间：{name}",
    "Workspace: {name}",
    "ワークスペース：{name}",
    "워크스페이스: {name}",
  ],
});
