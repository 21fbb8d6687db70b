import { defineMessages } from "./define.ts";

/** What a result lacks, and why. People read it beside the result, and so does whoever goes on with that. */
export const omissionMessages = defineMessages({
  /** In place of "Completed". */
  "omission.completed": ["部分完成", "Partly done", "一部完了", "일부 완료"],
  "omission.NOT_TAKEN": [
    "有 {count} 个步骤已获允许，但没有执行：{kinds}",
    "{count, plural, one {# step was allowed, but not taken} other {# steps were allowed, but not taken}}: {kinds}",
    "{count} 件の操作は許可されましたが、実行されませんでした：{kinds}",
    "단계 {count}개가 허용되었지만 실행되지 않았습니다: {kinds}",
  ],
  "omission.REFUSED": [
    "有 {count} 个步骤被拒绝：{kinds}",
    "{count, plural, one {# step was refused} other {# steps were refused}}: {kinds}",
    "{count} 件の操作が拒否されました：{kinds}",
    "단계 {count}개가 거부되었습니다: {kinds}",
  ],
  "omission.UNANSWERED": [
    "有 {count} 个步骤无人答复：{kinds}",
    "{count, plural, one {# step got no answer} other {# steps got no answer}}: {kinds}",
    "{count} 件の操作に回答がありませんでした：{kinds}",
    "단계 {count}개에 답변이 없었습니다: {kinds}",
  ],
  "omission.UNATTENDED": [
    "有 {count} 个步骤未执行，因为当时无人可以允许：{kinds}",
    "{count, plural, one {# step wasn't taken} other {# steps weren't taken}}, as nobody was there to allow that: {kinds}",
    "許可できる人がいなかったため、{count} 件の操作は実行されませんでした：{kinds}",
    "허용할 사람이 없어 단계 {count}개가 실행되지 않았습니다: {kinds}",
  ],
  "omission.CONNECTOR_AWAY": [
    "智能体的某个连接器无法使用，结果中没有来自它的内容。",
    "One of the agent's connectors could not be used, so nothing from it is in the result.",
    "エージェントのコネクタの 1 つを使用できなかったため、結果にはそこからの内容が含まれていません。",
    "에이전트의 커넥터 중 하나를 사용할 수 없어 결과에 그 내용이 포함되지 않았습니다.",
  ],
  "omission.DOCUMENT_CUT": [
    "只读取了较长文档的开头，后面还有内容。",
    "Only the beginning of a long document was read; there is more.",
    "長い文書は冒頭だけを読み取りました。続きがあります。",
    "긴 문서는 앞부분만 읽었습니다. 내용이 더 있습니다.",
  ],
  "omission.DOCUMENT_OLD": [
    "流程读取的文档所在文件夹中已有同名的较新文档。如需使用，请在步骤中重新选择。",
    "The flow has read a document though its folder has a newer one with the same name. If that replaces it, choose it in the step.",
    "フローが読み取った文書のフォルダーに、同名の新しい文書があります。差し替える場合は、ステップで選び直してください。",
    "플로가 읽은 문서의 폴더에 같은 이름의 더 새로운 문서가 있습니다. 그 문서로 바꾸려면 단계에서 다시 선택하세요.",
  ],
  "omission.DRAFT_KEPT": [
    "知识库没有可用的审核人，文档只保存为草稿，其他人看不到。",
    "Nobody can review documents for the library, so they were kept as drafts, which others don't see.",
    "ライブラリにレビューできる担当者がいないため、文書は下書きとして保存され、ほかの人には表示されません。",
    "라이브러리에 검토할 수 있는 사람이 없어 문서가 초안으로 저장되었으며 다른 사람에게는 보이지 않습니다.",
  ],
  "omission.FIELD_EMPTY": [
    "流程的必填字段没有得到值。",
    "The flow got nothing for a required field.",
    "フローの必須項目に値が渡されませんでした。",
    "플로의 필수 항목에 값이 전달되지 않았습니다.",
  ],
  "omission.FILE_UNREAD": [
    "有文件无法读取为文字，模型没有看到其内容。",
    "The model didn't see what a file holds, as no text could be read from it.",
    "テキストを読み取れないファイルがあり、モデルはその内容を見ていません。",
    "텍스트를 읽을 수 없는 파일이 있어 모델이 그 내용을 보지 못했습니다.",
  ],
  "omission.FILES_NOT_TAKEN": [
    "流程没有收到附件，因为其表单不接受文件。",
    "The flow didn't get the attached files, as its form takes none.",
    "フローのフォームはファイルを受け付けないため、添付ファイルは渡されませんでした。",
    "플로의 양식이 파일을 받지 않아 첨부 파일이 전달되지 않았습니다.",
  ],
  "omission.FIRST_PAGE": [
    "服务器只返回了列表的第一页，后面还有更多。",
    "The server sent only the first page of its list; there are more.",
    "サーバーから届いたのは一覧の最初のページだけで、続きがあります。",
    "서버가 목록의 첫 페이지만 보냈으며, 뒤에 더 있습니다.",
  ],
  "omission.NO_REPLY": [
    "{count, plural, =0 {被询问的人没有答复。} other {被询问的人中有 # 位没有答复。}}",
    "{count, plural, =0 {Whoever was asked didn't answer.} other {# of those who were asked didn't answer.}}",
    "{count, plural, =0 {依頼された人から回答がありませんでした。} other {依頼された人のうち # 人から回答がありませんでした。}}",
    "{count, plural, =0 {요청받은 사람이 답변하지 않았습니다.} other {요청받은 사람 중 #명이 답변하지 않았습니다.}}",
  ],
  "omission.PAGE_CUT": [
    "只读取了较长网页的开头，后面还有内容。",
    "Only the beginning of a long web page was read; there is more.",
    "長いウェブページは冒頭だけを読み取りました。続きがあります。",
    "긴 웹페이지는 앞부분만 읽었습니다. 내용이 더 있습니다.",
  ],
  "omission.PAGES_FAILED": [
    "部分网页无法读取。",
    "Some web pages could not be read.",
    "一部のウェブページを読み取れませんでした。",
    "일부 웹페이지를 읽지 못했습니다.",
  ],
  "omission.PAGES_LATE": [
    "时间已到，并非所有网页都已读取。",
    "The time was up before all web pages were read.",
    "すべてのウェブページを読み取る前に時間切れになりました。",
    "모든 웹페이지를 읽기 전에 시간이 다 되었습니다.",
  ],
  "omission.PAGES_LEFT": [
    "只读取了 {count} 个网页，其中链接的其他网页没有读取。",
    "{count, plural, one {Only one web page was read} other {Only # web pages were read}}, and not all that they link to.",
    "{count} 件のウェブページだけを読み取りました。リンク先には読み取っていないページがあります。",
    "웹페이지 {count}개만 읽었습니다. 링크된 페이지 중 읽지 않은 것이 있습니다.",
  ],
  "omission.ASKED_SINCE": [
    "处理期间有新的评论，随后会在那里答复。此结果尚未考虑这些评论。",
    "Somebody has written a comment meanwhile, which is answered there next. This doesn't take it into account yet.",
    "作業中に新しいコメントがあり、続けてそこで回答します。この結果にはまだ反映されていません。",
    "작업 중에 새 댓글이 달렸으며, 이어서 그곳에서 답변합니다. 이 결과에는 아직 반영되지 않았습니다.",
  ],
  "omission.REQUEST_CHANGED": [
    "开始处理后，任务要求或附件有过更改，此结果可能未考虑这些更改。",
    "The request or its files have changed since the work began. This may not take that into account.",
    "作業の開始後に依頼内容または添付ファイルが変更されました。この結果には反映されていない可能性があります。",
    "작업이 시작된 후 요청 내용이나 첨부 파일이 변경되었습니다. 이 결과에는 반영되지 않았을 수 있습니다.",
  ],
  "omission.ROWS_CUT": [
    "只读取了前 {count} 行，后面还有更多。",
    "{count, plural, one {Only the first row was read} other {Only the first # rows were read}}; there are more.",
    "最初の {count} 行だけを読み取りました。続きがあります。",
    "처음 {count}개 행만 읽었습니다. 행이 더 있습니다.",
  ],
  "omission.STEP_FAILED": [
    "有步骤失败，其余步骤在没有其结果的情况下继续运行。",
    "A step failed, and the others went on without its result.",
    "失敗したステップがあり、残りのステップはその結果なしで続行しました。",
    "실패한 단계가 있어 나머지 단계는 그 결과 없이 계속했습니다.",
  ],
  "omission.UNKNOWN": [
    "部分步骤只给出了一部分结果。",
    "Some steps gave only part of their results.",
    "一部のステップは結果の一部だけを返しました。",
    "일부 단계가 결과의 일부만 제공했습니다.",
  ],
});
