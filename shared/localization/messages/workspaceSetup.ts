/*
 * Words the form that creates a workspace, from its title and name to the address derived for it
 * and the button that submits.
 */
import { defineMessages } from "./define.ts";

/**
 * slugRule states the allowed characters in words, so it has to change along with the rule itself.
 * slugHint shows the value: "marketing" gives "Address: marketing".
 */
export const workspaceSetupMessages = defineMessages({
  "workspaceSetup.title": ["新建工作空间", "New workspace", "新しいワークスペース", "새 워크스페이스"],
  "workspaceSetup.firstTitle": [
    "创建你的工作空间",
    "Create your workspace",
    "ワークスペースを作成",
    "워크스페이스 만들기",
  ],
  "workspaceSetup.intro": [
    "团队的任务、文件和智能体都在工作空间里。",
    "It holds your team's tasks, files and agents.",
    "チームのタスク、ファイル、エージェントが集まる場所です。",
    "팀의 작업, 파일, 에이전트가 모이는 곳입니다.",
  ],
  "workspaceSetup.name": ["名称", "Name", "名前", "이름"],
  "workspaceSetup.namePlaceholder": [
    "例如：市场部",
    "For example: Marketing",
    "例：マーケティング部",
    "예: 마케팅팀",
  ],
  "workspaceSetup.slugHint": ["网址标识：{slug}", "Address: {slug}", "アドレス：{slug}", "주소: {slug}"],
  "workspaceSetup.changeSlug": ["修改", "Change", "変更", "변경"],
  "workspaceSetup.slugRule": [
    "小写字母、数字和连字符",
    "Lowercase letters, digits and hyphens",
    "英小文字、数字、ハイフン",
    "영문 소문자, 숫자, 하이픈",
  ],
  "workspaceSetup.submit": ["创建", "Create", "作成", "만들기"],
});
