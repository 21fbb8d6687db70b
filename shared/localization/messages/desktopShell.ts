/*
 * Texts for the frame of the desktop app, whatever its screens show. They follow the sign-in from
 * its check through expiry to signing out, label the window buttons, the account and the
 * workspace, and report on updates from the check to the installation.
 */
import { defineMessages } from "./define.ts";

/**
 * When work is under way, signing out takes a confirmation: `confirm` ends that work and `later`
 * keeps the session, so the two must not be swapped. `updateAvailable` only announces a version,
 * while `updateReady` means that it can be installed. `updateInstallFailed` adds that the current
 * version still works. The prefix check takes two parts after `desktop.` is matched, so
 * `desktop.shell.signOutInterrupts.title` counts as `desktop.shell`, and a `desktop.models` key
 * added here would not compile.
 */
export const desktopShellMessages = defineMessages({
  "desktop.shell.checkingSession": [
    "正在确认登录状态…",
    "Checking your sign-in…",
    "サインイン状態を確認しています…",
    "로그인 상태를 확인하는 중…",
  ],
  "desktop.shell.sessionExpired": [
    "登录已过期，请重新登录。",
    "Your sign-in has expired. Sign in again.",
    "サインインの有効期限が切れました。もう一度サインインしてください。",
    "로그인이 만료되었습니다. 다시 로그인하세요.",
  ],
  "desktop.shell.signingOut": [
    "正在退出登录…",
    "Signing out…",
    "サインアウトしています…",
    "로그아웃하는 중…",
  ],
  "desktop.shell.signOutInterrupts.title": [
    "现在退出登录会中断进行中的工作",
    "Signing out now ends work that is under way",
    "今サインアウトすると、進行中の作業が中断されます",
    "지금 로그아웃하면 진행 중인 작업이 중단됩니다",
  ],
  "desktop.shell.signOutInterrupts.confirm": [
    "仍要退出",
    "Sign out anyway",
    "それでもサインアウト",
    "그래도 로그아웃",
  ],
  "desktop.shell.signOutInterrupts.later": [
    "保持登录",
    "Stay signed in",
    "サインインしたままにする",
    "로그인 유지",
  ],
  "desktop.shell.signOutFailed": [
    "未能退出登录，请重试。",
    "You could not be signed out. Try again.",
    "サインアウトできませんでした。もう一度お試しください。",
    "로그아웃하지 못했습니다. 다시 시도하세요.",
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

  "desktop.shell.checkingUpdates": [
    "正在检查更新…",
    "Checking for updates…",
    "アップデートを確認しています…",
    "업데이트를 확인하는 중…",
  ],
  "desktop.shell.updateAvailable": [
    "有新版本 {version} 可用。",
    "Version {version} is available.",
    "バージョン {version} を利用できます。",
    "새 버전 {version}을(를) 사용할 수 있습니다.",
  ],
  "desktop.shell.updateReady": [
    "新版本 {version} 已下载，可以安装。",
    "Version {version} is ready to install.",
    "バージョン {version} をインストールできます。",
    "버전 {version}을(를) 설치할 준비가 되었습니다.",
  ],
  "desktop.shell.upToDate": [
    "当前已是最新版本。",
    "Corvane is up to date.",
    "最新の状態です。",
    "최신 버전입니다.",
  ],
  "desktop.shell.updateRefreshed": [
    "已刷新更新状态。",
    "The update status was refreshed.",
    "アップデートの状態を更新しました。",
    "업데이트 상태를 새로 고쳤습니다.",
  ],
  "desktop.shell.updateFailed": [
    "更新失败，请稍后重试。",
    "The update failed. Try again later.",
    "アップデートに失敗しました。しばらくしてからもう一度お試しください。",
    "업데이트하지 못했습니다. 나중에 다시 시도하세요.",
  ],
  "desktop.shell.updateInstallFailed": [
    "更新未能安装，当前版本可继续使用。",
    "The update could not be installed. You can keep using this version.",
    "アップデートをインストールできませんでした。現在のバージョンは引き続き使えます。",
    "업데이트를 설치하지 못했습니다. 현재 버전을 계속 사용할 수 있습니다.",
  ],
});
