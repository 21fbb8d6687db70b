import type { Translate } from "@corvane/localization";
import { escapeHtml } from "../../text/html.ts";

const TEXTS = {
  drawings: "documentPreview.withoutDrawings",
  comments: "documentPreview.withoutComments",
  cut: "documentPreview.cutSheet",
  sheets: "documentPreview.cutWorkbook",
  "hidden-sheet": "documentPreview.hiddenSheet",
  "hidden-rows": "documentPreview.hiddenRows",
} as const;

type Notice = keyof typeof TEXTS;

/** Who shows the page knows its reader's language. */
const markOf = (name: Notice) => `<p class="${name}-notice" hidden></p>`;
export const DRAWINGS_MARK = markOf("drawings");
export const COMMENTS_MARK = markOf("comments");
/** Below a sheet that has more than a page can hold. */
export const CUT_MARK = markOf("cut");
/** Behind the last sheet that is shown. */
export const SHEETS_MARK = markOf("sheets");
/** Above a sheet that its program doesn't show, or not all rows of. */
export const HIDDEN_SHEET_MARK = markOf("hidden-sheet");
export const HIDDEN_ROWS_MARK = markOf("hidden-rows");

/** The page of a workbook, which says what is missing there, such as charts and the ends of long sheets, and what is hidden elsewhere. */
export const withWorkbookNotices = (html: string, t: Translate): string =>
  html.replace(/<p class="([a-z-]+)-notice" hidden><\/p>/g, (mark: string, name: string) =>
    Object.hasOwn(TEXTS, name)
      ? mark.replace(" hidden>", () => `>${escapeHtml(t(TEXTS[name as Notice]))}`)
      : mark,
  );
