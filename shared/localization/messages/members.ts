/*
 * Explains why joining with an account name, updating member names or changing a position didn't
 * work.
 */
import { defineMessages } from "./define.ts";

/**
 * failed warns that the names shown may be old, while unavailable blames the connection and
 * promises a later update. inUse asks for the members to be given another position first.
 */
export const membersMessages = defineMessages({
  "members.import.error.MEMBER_IMPORT_ACCOUNT_TAKEN": [
    "这个登录账号已被他人使用。请联系邀请您的人。",
    "Somebody else has this account name. Ask whoever invited you.",
    "このアカウント名はすでに使われています。招待した人にお問い合わせください。",
    "이미 사용 중인 계정 이름입니다. 초대한 사람에게 문의하세요.",
  ],
  "members.names.failed": [
    "无法更新成员名称，当前显示的可能不是最新的。",
    "Member names could not be updated and may be out of date.",
    "メンバー名を更新できませんでした。最新ではない可能性があります。",
    "멤버 이름을 업데이트하지 못했습니다. 최신 정보가 아닐 수 있습니다.",
  ],
  "members.names.unavailable": [
    "暂时无法连接服务，成员名称稍后会自动更新。",
    "The service can't be reached. Member names will update later.",
    "サービスに接続できません。メンバー名は後で更新されます。",
    "서비스에 연결할 수 없습니다. 멤버 이름은 나중에 업데이트됩니다.",
  ],
  "members.position.inUse": [
    "仍有成员担任该岗位，请先调整他们的岗位。",
    "Members still hold this position. Give them another one first.",
    "この役職のメンバーがいます。先に役職を変更してください。",
    "이 직책을 맡은 멤버가 있습니다. 먼저 직책을 변경하세요.",
  ],
});
