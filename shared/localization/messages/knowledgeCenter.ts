import { defineMessages } from "./define.ts";

export const knowledgeCenterMessages = defineMessages({
  "knowledgeCenter.personalSharedWithMe": ["与我共享", "Shared with me", "共有アイテム", "나와 공유됨"],
});
