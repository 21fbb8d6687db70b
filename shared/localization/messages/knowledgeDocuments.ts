import { defineMessages } from "./define.ts";

/** Search, documents, sharing and reviews. */
export const knowledgeDocumentMessages = defineMessages({
  "knowledgeCenter.title": ["知识中心", "Knowledge", "ナレッジ", "지식 센터"],
  "knowledgeCenter.tab.search": ["搜索", "Search", "検索", "검색"],
  "knowledgeCenter.tab.libraries": ["知识库", "Libraries", "ライブラリ", "라이브러리"],
  "knowledgeCenter.tab.personal": ["我的文档", "My documents", "マイ文書", "내 문서"],
  "knowledgeCenter.tab.collaborations": ["与我共享", "Shared with me", "共有アイテム", "나와 공유됨"],
  "knowledgeCenter.tab.reviews": ["待我审核", "Reviews", "レビュー", "검토"],
  "knowledgeCenter.addDocuments": ["添加文档", "Add documents", "文書を追加", "문서 추가"],
  "knowledgeCenter.recycleBin": ["回收站", "Recycle bin", "ごみ箱", "휴지통"],
  "knowledgeCenter.draft": ["草稿", "Draft", "下書き", "초안"],
  "knowledgeCenter.pending": ["待审核", "In review", "レビュー待ち", "검토 중"],
  "knowledgeCenter.rejected": ["已退回", "Returned", "差し戻し", "반려됨"],
  "knowledgeCenter.withdrawn": ["已撤回", "Withdrawn", "取り下げ", "철회됨"],
  "knowledgeCenter.approved": ["已通过", "Approved", "承認済み", "승인됨"],
  "knowledgeCenter.published": ["已发布", "Published", "公開済み", "게시됨"],
  "knowledgeCenter.failed": ["无法读取", "Unreadable", "読み取り不可", "읽을 수 없음"],
  "knowledgeCenter.gProcessing": ["正在处理", "Processing", "処理中", "처리 중"],
  "knowledgeCenter.location": ["位置", "Location", "場所", "위치"],
  "knowledgeCenter.owner": ["所有者", "Owner", "所有者", "소유자"],
  "knowledgeCenter.updated": ["更新", "Updated", "更新", "업데이트"],
  "knowledgeCenter.size": ["大小", "Size", "サイズ", "크기"],
  "knowledgeCenter.personalEmpty": [
    "还没有自己的文档",
    "You have no documents of your own yet",
    "自分の文書はまだありません",
    "아직 내 문서가 없습니다",
  ],
  "knowledgeCenter.sharedEmpty": [
    "还没有人与你共享文档",
    "Nobody has shared a document with you yet",
    "共有された文書はまだありません",
    "아직 공유받은 문서가 없습니다",
  ],
  "knowledgeCenter.reviewsEmpty": [
    "没有待你审核的文档",
    "Nothing is waiting for your review",
    "レビュー待ちの文書はありません",
    "검토할 문서가 없습니다",
  ],
});
