import { escapeHtml } from "../../text/html.ts";

/** Who shows the page knows its reader's language. */
const markOf = (name: string) => `<p class="${name}-notice" hidden></p>`;
export const DRAWINGS_MARK = markOf("drawings");
/** Below a sheet that has more than a page can hold. */
export const CUT_MARK = markOf("cut");

/** The page of a workbook, which says what is missing there: its charts and pictures, and the ends of long sheets. */
export const withWorkbookNotices = (
  html: string,
  notices: { readonly drawings: string; readonly cut: string },
): string =>
  html.replace(/<p class="(drawings|cut)-notice" hidden><\/p>/g, (_, name: keyof typeof notices) =>
    markOf(name).replace(" hidden>", () => `>${escapeHtml(notices[name])}`),
  );
