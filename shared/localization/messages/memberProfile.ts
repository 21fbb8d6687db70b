/*
 * Labels a member's details and the control that revokes.
 */
import { defineMessages } from "./define.ts";

/**
 * displayNameHint tells the reader that the name counts in this workspace alone.
 */
export const memberProfileMessages = defineMessages({
  "members.detail.displayNameHint": [
    "只在这个工作空间中使用。",
    "Used in this workspace only.",
    "このワークスペースでのみ使われます。",
    "이 워크스페이스에서만 사용됩니다.",
  ],
  "members.detail.employeeNumber": ["工号", "Employee number", "社員番号", "사번"],
  "members.detail.phoneNumber": ["手机号", "Phone number", "電話番号", "전화번호"],
  "members.revoke": ["撤销", "Revoke", "取り消す", "철회"],
});
