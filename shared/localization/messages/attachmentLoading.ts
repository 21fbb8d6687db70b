/*
 * The notice for an attachment that couldn't be loaded, in four languages.
 */
import { defineMessages } from "./define.ts";

export const attachmentLoadingMessages = defineMessages({
  "attachment.loadFailed": [
    "附件加载失败。",
    "The attachment couldn't be loaded.",
    "添付ファイルを読み込めませんでした。",
    "첨부 파일을 불러오지 못했습니다.",
  ],
});
