/*
 * Holds the texts with which people see and change who may view, use or manage something. Each
 * entry gives one text in Chinese, English, Japanese and Korean, in that order. Position alone
 * marks the language, so two swapped strings would show readers the wrong one.
 */
import { defineMessages } from "./define.ts";

/**
 * The hints build on one another: USE and MANAGE say what they add to the level before, so their
 * wording depends on the order VIEW, USE, MANAGE. NONE has a label but no hint, so a hint key put
 * together from a level name finds no entry here for NONE.
 */
export const permissionsMessages = defineMessages({
  "permissions.title": ["权限", "Permissions", "権限", "권한"],
  "permissions.description": [
    "所有者和工作区管理员始终可以管理。",
    "The owner and workspace administrators can always manage it.",
    "所有者とワークスペース管理者は常に管理できます。",
    "소유자와 워크스페이스 관리자는 항상 관리할 수 있습니다.",
  ],
  "permissions.saved": ["权限已保存", "Permissions saved", "権限を保存しました", "권한을 저장했습니다"],
  "permissions.owner": ["所有者", "Owner", "所有者", "소유자"],
  "permissions.everyone": [
    "工作区所有成员",
    "Everyone in the workspace",
    "ワークスペースの全員",
    "워크스페이스의 모든 멤버",
  ],
  "permissions.members": ["成员", "Members", "メンバー", "멤버"],
  "permissions.organizations": ["组织", "Organizations", "組織", "조직"],
  "permissions.add": [
    "添加成员或组织",
    "Add a member or organization",
    "メンバーまたは組織を追加",
    "멤버 또는 조직 추가",
  ],
  "permissions.remove": ["移除{name}", "Remove {name}", "{name}を削除", "{name} 제거"],
  "permissions.includeDescendants": [
    "含下级组织",
    "With suborganizations",
    "下位組織を含む",
    "하위 조직 포함",
  ],
  "permissions.formerMember": ["已离开的成员", "Former member", "退出したメンバー", "이전 멤버"],
  "permissions.unknownOrganization": ["未知组织", "Unknown organization", "不明な組織", "알 수 없는 조직"],
  "permissions.level.NONE": ["无权访问", "No access", "アクセス不可", "접근 불가"],
  "permissions.level.VIEW": ["可查看", "Can view", "閲覧可", "보기 가능"],
  "permissions.level.USE": ["可使用", "Can use", "使用可", "사용 가능"],
  "permissions.level.MANAGE": ["可管理", "Can manage", "管理可", "관리 가능"],
  "permissions.levelHint.VIEW": [
    "能在列表中看到",
    "Sees it in lists",
    "一覧に表示されます",
    "목록에서 볼 수 있습니다",
  ],
  "permissions.levelHint.USE": [
    "还能交给它任务",
    "Also gives it tasks",
    "タスクも依頼できます",
    "작업도 맡길 수 있습니다",
  ],
  "permissions.levelHint.MANAGE": [
    "还能修改和归档",
    "Also edits and archives it",
    "編集とアーカイブもできます",
    "수정과 보관도 할 수 있습니다",
  ],
});
