import { defineMessages } from "./define.ts";

export const membersMessages = defineMessages({
  "members.import.error.MEMBER_IMPORT_ACCOUNT_TAKEN": [
    "这个登录账号已被他人使用。请联系邀请您的人。",
    "Somebody else has this account name. Ask whoever invited you.",
    "このアカウント名はすでに使われています。招待した人にお問い合わせください。",
    "이미 사용 중인 계정 이름입니다. 초대한 사람에게 문의하세요.",
  ],
});
