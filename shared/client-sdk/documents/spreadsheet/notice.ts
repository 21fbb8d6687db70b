import { escapeHtml } from "../../text/html.ts";

/** Who shows the page knows its reader's language. */
export const DRAWINGS_MARK = `<p class="drawings-notice" hidden></p>`;

/** The page of a workbook, which says that its charts and pictures are missing if it has any. */
export const withDrawingsNotice = (html: string, notice: string): string =>
  html.replace(DRAWINGS_MARK, () => `<p class="drawings-notice">${escapeHtml(notice)}</p>`);
