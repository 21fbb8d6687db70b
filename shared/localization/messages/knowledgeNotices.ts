import { defineMessages } from "./define.ts";

/** What the control plane says about documents of the knowledge centre. */
export const knowledgeNoticesMessages = defineMessages({
  "knowledgeNotice.shared": [
    "{name} 与你共享了《{title}》",
    "{name} shared “{title}” with you",
    "{name}さんが「{title}」を共有しました",
    "{name}님이 “{title}” 문서를 공유했습니다",
  ],
  "knowledgeNotice.submitted": [
    "{name} 提交了《{title}》，等你审核",
    "{name} submitted “{title}” for your review",
    "{name}さんが「{title}」のレビューを依頼しました",
    "{name}님이 “{title}” 문서의 검토를 요청했습니다",
  ],
  "knowledgeNotice.published": [
    "《{title}》已通过审核并发布",
    "“{title}” was approved and published",
    "「{title}」が承認され、公開されました",
    "“{title}” 문서가 승인되어 게시되었습니다",
  ],
  "knowledgeNotice.returned": [
    "《{title}》被退回，请查看原因",
    "“{title}” was returned to you with a reason",
    "「{title}」が理由とともに差し戻されました",
    "“{title}” 문서가 사유와 함께 반려되었습니다",
  ],
});
