import { defineMessages } from "./define.ts";

/** The main window around whatever is being worked on. */
export const shellMessages = defineMessages({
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

  "desktop.welcome.morning": [
    "早上好，{name}",
    "Good morning, {name}",
    "おはようございます、{name}さん",
    "좋은 아침이에요, {name}님",
  ],
  "desktop.welcome.afternoon": [
    "下午好，{name}",
    "Good afternoon, {name}",
    "こんにちは、{name}さん",
    "안녕하세요, {name}님",
  ],
  "desktop.welcome.evening": [
    "晚上好，{name}",
    "Good evening, {name}",
    "こんばんは、{name}さん",
    "좋은 저녁이에요, {name}님",
  ],
  "desktop.welcome.partner": [
    "我是{partner}，会在「{workspace}」里陪您一起工作。",
    "I'm {partner}, and I'll be working with you in {workspace}.",
    "{partner}です。「{workspace}」で一緒にお仕事をします。",
    "저는 {partner}예요. ‘{workspace}’에서 함께 일할게요.",
  ],
  "desktop.welcome.unnamedPartner": [
    "我是您的数字伙伴，会在「{workspace}」里陪您一起工作。",
    "I'm your digital partner, and I'll be working with you in {workspace}.",
    "あなたのデジタルパートナーです。「{workspace}」で一緒にお仕事をします。",
    "저는 디지털 파트너예요. ‘{workspace}’에서 함께 일할게요.",
  ],
  "desktop.welcome.workspace": ["工作空间", "Workspaces", "ワークスペース", "워크스페이스"],
  "desktop.welcome.workspaceHint": [
    "切换、新建，或修改当前空间的设置",
    "Switch, create one, or change the settings of this one",
    "切り替え、新規作成、現在のワークスペースの設定",
    "전환하거나 새로 만들고, 현재 워크스페이스의 설정 변경",
  ],
  "desktop.welcome.personalize": ["数字伙伴", "Digital partner", "デジタルパートナー", "디지털 파트너"],
  "desktop.welcome.personalizeHint": [
    "换个形象、名字或性格，也可以更新您的介绍",
    "Change its looks, name or character, and what it knows about you",
    "見た目、名前、性格、そしてあなたの紹介を変更",
    "모습, 이름, 성격과 내 소개 변경",
  ],
  "desktop.welcome.later": [
    "任务、对话和文件会在后续版本中出现在这里。",
    "Tasks, conversations and files will appear here in later versions.",
    "タスク、会話、ファイルは今後のバージョンでここに表示されます。",
    "작업, 대화, 파일은 이후 버전에서 여기에 표시됩니다.",
  ],
});
