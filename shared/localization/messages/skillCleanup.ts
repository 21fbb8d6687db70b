import { defineMessages } from "./define.ts";

/** The reminder to switch off idle skills. */
export const skillCleanupMessages = defineMessages({
  "desktop.skills.cleanup.title": [
    "整理个人技能",
    "Tidy up your skills",
    "個人スキルの整理",
    "개인 스킬 정리",
  ],
  "desktop.skills.cleanup.idleTitle": [
    "{count} 个技能已闲置超过 7 天",
    "Skills unused for more than 7 days: {count}",
    "7 日以上使われていないスキル：{count} 件",
    "7일 넘게 사용하지 않은 스킬 {count}개",
  ],
  "desktop.skills.cleanup.scope": [
    "只统计在这台电脑上的使用。停用后可随时重新启用。",
    "Only use on this computer counts. You can enable them again at any time.",
    "このコンピューターでの使用のみが対象です。いつでも再度有効にできます。",
    "이 컴퓨터에서의 사용만 집계합니다. 언제든 다시 켤 수 있습니다.",
  ],
  "desktop.skills.cleanup.details": ["查看详情", "Details", "詳細", "자세히"],
  "desktop.skills.cleanup.detailsTitle": [
    "闲置的技能",
    "Idle skills",
    "使われていないスキル",
    "사용하지 않는 스킬",
  ],
  "desktop.skills.cleanup.closeIdle": [
    "停用闲置技能",
    "Disable idle skills",
    "まとめて無効にする",
    "사용하지 않는 스킬 끄기",
  ],
  "desktop.skills.cleanup.closing": ["正在停用…", "Disabling…", "無効にしています…", "끄는 중…"],
  "desktop.skills.cleanup.limitTitle": [
    "已启用 {count} 个个人技能",
    "{count} personal skills are enabled",
    "{count} 件の個人スキルが有効です",
    "개인 스킬 {count}개가 켜져 있습니다",
  ],
  "desktop.skills.cleanup.limitHint": [
    "技能过多时，智能体更难选对技能。",
    "With this many, agents choose less reliably.",
    "スキルが多すぎると、適切なものを選びにくくなります。",
    "스킬이 너무 많으면 알맞은 스킬을 고르기 어렵습니다.",
  ],
  "desktop.skills.cleanup.manage": ["管理技能", "Manage skills", "スキルを管理", "스킬 관리"],
  "desktop.skills.cleanup.later": ["稍后", "Later", "後で", "나중에"],
  "desktop.skills.cleanup.failed": [
    "暂时无法整理技能，请重试。",
    "Idle skills can't be checked right now. Try again.",
    "現在スキルを整理できません。もう一度お試しください。",
    "지금은 스킬을 정리할 수 없습니다. 다시 시도하세요.",
  ],
  "desktop.skills.cleanup.lastUsed": [
    "上次使用：{time}",
    "Last used {time}",
    "最終使用：{time}",
    "마지막 사용: {time}",
  ],
  "desktop.skills.cleanup.observedSince": [
    "自 {time} 起未使用",
    "Not used since {time}",
    "{time} から未使用",
    "{time} 이후 사용 안 함",
  ],
  "desktop.skills.cleanup.protection.TASK": [
    "智能体正在工作，暂不停用",
    "Kept while an agent is working",
    "エージェントの作業中は無効にしません",
    "에이전트가 작업 중이라 끄지 않습니다",
  ],
  "desktop.skills.cleanup.checkOnClose": [
    "停用前会再次确认没有变化",
    "Checked again before it is disabled",
    "無効にする前に再確認します",
    "끄기 전에 다시 확인합니다",
  ],
  "desktop.skills.cleanup.empty": [
    "没有闲置的技能。",
    "No skills are idle.",
    "使われていないスキルはありません。",
    "사용하지 않는 스킬이 없습니다.",
  ],
  "desktop.skills.cleanup.closed": [
    "已停用 {count} 个技能",
    "Skills disabled: {count}",
    "{count} 件のスキルを無効にしました",
    "스킬 {count}개를 껐습니다",
  ],
  "desktop.skills.cleanup.retained": [
    "已停用 {count} 个技能；{retained} 个因有变化而保留",
    "Skills disabled: {count}. Kept because they changed: {retained}",
    "{count} 件を無効にしました。変更があった {retained} 件はそのままです",
    "{count}개를 껐고, 변경된 {retained}개는 유지했습니다",
  ],
  "desktop.skills.cleanup.activeTask": [
    "智能体正在工作，请在它结束后再试。",
    "An agent is working. Try again when it has finished.",
    "エージェントが作業中です。終了後にお試しください。",
    "에이전트가 작업 중입니다. 끝난 뒤 다시 시도하세요.",
  ],
  "desktop.skills.cleanup.changed": [
    "技能的使用情况有变化，请重新查看。",
    "Your skills have changed meanwhile. Look again.",
    "スキルの状況が変わりました。もう一度確認してください。",
    "스킬 상태가 바뀌었습니다. 다시 확인하세요.",
  ],
});
