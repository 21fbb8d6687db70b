/*
 * Notes that tell a reader where a document's preview differs from the file. They cover layout,
 * drawings, comments, rows and sheets, and some send the reader to the file itself. Two more label
 * adding a document to a comparison.
 */
import { defineMessages } from "./define.ts";

/**
 * `comments` counts what the pages leave out, while `withoutComments` is about cells and gives no
 * count. The English plural wraps the verb with the noun because both change: 1 gives "1 comment,
 * which isn't on the pages", 2 gives "2 comments, which aren't on the pages". `cutSheet` is for a
 * sheet that goes on, `cutWorkbook` for whole sheets left out, so one file can need both.
 * `hiddenRows` works the other way: the preview shows, in a pale colour, rows that the file hides.
 */
export const documentPreviewMessages = defineMessages({
  "documentPreview.contentOnly": [
    "仅显示内容，不含原始版式。安装 LibreOffice 后可查看完整页面。",
    "Content only, without the original layout. Install LibreOffice to see the pages.",
    "元のレイアウトを省いた内容のみの表示です。LibreOffice をインストールするとページを表示できます。",
    "원본 레이아웃 없이 내용만 표시합니다. LibreOffice를 설치하면 페이지를 볼 수 있습니다.",
  ],
  "documentPreview.withoutDrawings": [
    "此处不显示工作簿中的图表和图片。",
    "This workbook's charts and pictures aren't shown here.",
    "このブックのグラフと画像は、ここには表示されません。",
    "이 통합 문서의 차트와 그림은 여기에 표시되지 않습니다.",
  ],
  "documentPreview.comments": [
    "{count} 条批注，页面上不显示",
    "{count, plural, one {# comment, which isn't} other {# comments, which aren't}} on the pages",
    "コメント {count} 件（ページには表示されません）",
    "메모 {count}개(페이지에는 표시되지 않음)",
  ],
  "documentPreview.withoutComments": [
    "此处不显示单元格的批注。打开文件可查看。",
    "The cells' comments aren't shown here. Open the file to read them.",
    "セルのコメントは、ここには表示されません。読むにはファイルを開いてください。",
    "셀의 메모는 여기에 표시되지 않습니다. 읽으려면 파일을 여세요.",
  ],
  "documentPreview.cutSheet": [
    "此工作表还有更多内容，此处未显示。打开文件可查看全部。",
    "The sheet goes on, but no more of it is shown here. Open the file to see all of it.",
    "このシートには続きがありますが、ここには表示されません。すべてを見るにはファイルを開いてください。",
    "시트에 내용이 더 있지만 여기에는 표시되지 않습니다. 전체를 보려면 파일을 여세요.",
  ],
  "documentPreview.hiddenSheet": [
    "此工作表在文件中是隐藏的。",
    "This sheet is hidden in the file.",
    "このシートはファイルでは非表示です。",
    "이 시트는 파일에서 숨겨져 있습니다.",
  ],
  "documentPreview.hiddenRows": [
    "浅色的行在文件中已隐藏或被筛选掉。",
    "Pale rows are hidden or filtered out in the file.",
    "薄い色の行は、ファイルでは非表示か、フィルターで除外されています。",
    "흐리게 표시된 행은 파일에서 숨겨졌거나 필터로 제외되었습니다.",
  ],
  "documentPreview.cutWorkbook": [
    "还有更多工作表，此处未显示。打开文件可查看全部。",
    "There are more sheets, which aren't shown here. Open the file to see all of them.",
    "ほかにもシートがありますが、ここには表示されません。すべてを見るにはファイルを開いてください。",
    "시트가 더 있지만 여기에는 표시되지 않습니다. 전체를 보려면 파일을 여세요.",
  ],
  "documentPreview.compareAdd": ["加入对比", "Add to comparison", "比較に追加", "비교에 추가"],
  "documentPreview.compareAlreadyAdded": [
    "已加入对比",
    "Already in the comparison",
    "比較に追加済み",
    "이미 비교에 추가됨",
  ],
});
