import { escapeHtml } from "../../text/html.ts";

/** Who shows the page knows its reader's language. */
const markOf = (name: string) => `<p class="${name}-notice" hidden></p>`;
export const DRAWINGS_MARK = markOf("drawings");
export const COMMENTS_MARK = markOf("comments");
/** Below a sheet that has more than a page can hold. */
export const CUT_MARK = markOf("cut");
/** Behind the last sheet that is shown. */
export const SHEETS_MARK = markOf("sheets");

/** The page of a workbook, which says what is missing there: its charts, pictures and comments, the ends of long sheets, and further ones. */
export const withWorkbookNotices = (
  html: string,
  notices: Readonly<Record<"drawings" | "comments" | "cut" | "sheets", string>>,
): string =>
  html.replace(
    /<p class="(drawings|comments|cut|sheets)-notice" hidden><\/p>/g,
    (_, name: keyof typeof notices) =>
      markOf(name).replace(" hidden>", () => `>${escapeHtml(notices[name])}`),
  );
