/*
 * Serves stored documents as HTML pages of images with selectable text over them, behind signed
 * addresses that expire. `viewerUri` signs a document's address and wraps it in base64 for the
 * entry route. That route unwraps it, checks it through `open`, and renders a page whose image
 * addresses are signed in turn for the documents route. Both routes go through `open`, so the same
 * checks guard the page and each of its images.
 */
import { hash } from "node:crypto";
import type { ServerResponse } from "node:http";
import { OFFICE_ANNOTATION_SCRIPT } from "@corvane/client-sdk/documents/annotationScripts.ts";
import { decodeBase64Text } from "@corvane/client-sdk/documents/officeUrls.ts";
import { withWorkbookNotices } from "@corvane/client-sdk/documents/spreadsheet/notice.ts";
import { PAGE_IMAGE_CLASS } from "@corvane/client-sdk/documents/viewerPages.ts";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import type { Translate } from "@corvane/localization";
import { createTranslator } from "@corvane/localization/translator.ts";
import type { PageLayout } from "@corvane/office/pdf.ts";
import { requireSignature, signUrl } from "../files/signedUrls.ts";
import { ApiError, type ControlPlane, type RawRoutes } from "../module.ts";
import { requestLocale } from "../server/requestLocale.ts";
import type { Rendition, Renditions } from "./renditions.ts";
import { documentSources } from "./services.ts";

const ENTRY_PATH = "/kkfileview/onlinePreview";
const DOCUMENTS_PATH = "/kkfileview/documents/";
/** Pages load as the reader scrolls to them. */
const VIEWER_LIFETIME_MS = 8 * 60 * 60_000;

const HEADERS = {
  "Cache-Control": "private, no-store",
  "Referrer-Policy": "no-referrer",
  "X-Content-Type-Options": "nosniff",
};
/**
 * Only the script with exactly this hash may run, so the page must contain it unchanged, without
 * even a blank around it. Inline styles are needed for the style sheet and for each section's
 * aspect ratio.
 */
const POLICY = `default-src 'none'; img-src 'self'; style-src 'unsafe-inline'; script-src 'sha256-${hash("sha256", OFFICE_ANNOTATION_SCRIPT, "base64")}'; base-uri 'none'`;
// The body scrolls, as browsers forget how far a hidden frame's own view was scrolled.
const STYLE = `:root{height:100%;overflow:hidden;color-scheme:light dark}
body{display:grid;grid-template-columns:minmax(0,1000px);place-content:start center;gap:12px;box-sizing:border-box;height:100%;margin:0;padding:12px;overflow:auto;background:light-dark(#f1f2f4,#1b1c1f)}
section{position:relative;background:#fff;box-shadow:0 1px 3px #0003;content-visibility:auto}
img,svg{position:absolute;inset:0;width:100%;height:100%}
img{user-select:none}
text{fill:transparent;font-family:sans-serif;white-space:pre;cursor:text}
details{padding:8px 12px;border-radius:6px;background:light-dark(#fff4d6,#3a3013);color:light-dark(#3d2f00,#f5e6b8);font:13px/1.6 system-ui,sans-serif;overflow-wrap:anywhere}
summary{cursor:pointer}
li{white-space:pre-wrap}
::selection{background:#3b82f655;fill:transparent}`;

export function viewerUri({ now }: ControlPlane, documentId: string): string {
  const source = signUrl(DOCUMENTS_PATH + documentId, now(), VIEWER_LIFETIME_MS);
  // Base64 may contain "+", which would be read as a blank in a query if it were not encoded.
  return `${ENTRY_PATH}?url=${encodeURIComponent(btoa(source))}`;
}

/** The page's image, under invisible text that can be selected and searched. */
function renderPage({ width, height, texts }: PageLayout, number: number, imageUri: string): string {
  // `textLength` stretches or squeezes each line to its width in the document, as the browser's
  // sans-serif font has other widths than the one in the image.
  const lines = texts.map(
    ({ text, x, y, size, width: length }) =>
      `<text x="${x.toFixed(1)}" y="${y.toFixed(1)}" font-size="${size.toFixed(1)}" textLength="${length.toFixed(1)}" lengthAdjust="spacingAndGlyphs">${escapeHtml(text)}</text>`,
  );
  // The `viewBox` uses the layout's own units, so text scales with the image. On a page of 612 by
  // 792 shown 1000 pixels wide, x = 306 lands at 500 pixels, and the aspect ratio gives a height
  // of about 1294. It also holds the place of images that have yet to load.
  return `<section data-page="${number}" style="aspect-ratio:${width}/${height}"><img class="${PAGE_IMAGE_CLASS}" loading="lazy" alt="" src="${escapeHtml(imageUri)}"><svg viewBox="0 0 ${width} ${height}">${lines.join("")}</svg></section>`;
}

/** They stand on none of the pages, and may say what nobody should overlook. */
function renderComments(comments: readonly string[], translate: Translate): string {
  if (comments.length === 0) return "";
  const title = translate("documentPreview.comments", { count: comments.length });
  const items = comments.map((comment) => `<li>${escapeHtml(comment)}</li>`);
  return `<details><summary>${escapeHtml(title)}</summary><ul>${items.join("")}</ul></details>`;
}

/** Writes a document as a page, whose pictures are at the addresses that `imageUri` gives for page numbers from 1. */
export function renderViewer(
  response: ServerResponse,
  { grid, pages, comments: noted }: Rendition,
  title: string,
  imageUri: (page: number) => string,
): void {
  response.writeHead(200, {
    ...HEADERS,
    "Content-Type": "text/html; charset=utf-8",
    "Content-Security-Policy": POLICY,
  });
  const translate = createTranslator(requestLocale(response.req.headers));
  // A grid makes up the whole response, so title, comments and page images are left out. The
  // headers and the policy above apply to it as well.
  if (grid) return void response.end(withWorkbookNotices(grid, translate));
  const content = pages.map((page, index) => renderPage(page, index + 1, imageUri(index + 1))).join("");
  response.end(
    `<!doctype html><html><head><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>${STYLE}</style></head><body>${renderComments(noted, translate)}${content}<script>${OFFICE_ANNOTATION_SCRIPT}</script></body></html>`,
  );
}

/** A small document viewer at the addresses that clients know from kkFileView. */
export function viewerRoutes(plane: ControlPlane, renditionOf: Renditions): RawRoutes {
  async function open(signed: URL | null) {
    // A signature for an address elsewhere does not open a document here: the path has to match as
    // well.
    if (!signed?.pathname.startsWith(DOCUMENTS_PATH)) throw new ApiError(404, "FILE_NOT_FOUND");
    requireSignature(signed, plane.now());
    // "/kkfileview/documents/d1/3" gives "d1" and "3". Without a page the second part is
    // undefined, and `Number` below turns it into NaN.
    const [documentId = "", page] = signed.pathname.slice(DOCUMENTS_PATH.length).split("/");
    // Each source is asked for the id, and the first file found in their order is taken.
    const file = plane
      .services(documentSources)
      .map((find) => find(documentId))
      .find(Boolean);
    const rendition = file && (await renditionOf(file));
    if (!file || !rendition) throw new ApiError(404, "FILE_NOT_FOUND");
    return { file, rendition, page: Number(page), expires: Number(signed.searchParams.get("end")) };
  }

  return {
    async [`GET ${ENTRY_PATH}`](url, _request, response) {
      // A missing `url` becomes an empty string, which resolves to the entry address itself. That
      // lies outside the documents path, so `open` answers 404, as it does for null from an
      // address that cannot be parsed.
      const { file, rendition, expires } = await open(
        URL.parse(decodeBase64Text(url.searchParams.get("url") ?? "") ?? "", url),
      );
      // The end of the document's own link stands in for the current time, with no lifetime added,
      // so opening the page does not extend access to its images.
      renderViewer(response, rendition, file.fileName, (number) =>
        signUrl(`${DOCUMENTS_PATH}${file.id}/${number}`, expires, 0),
      );
    },

    async [`GET ${DOCUMENTS_PATH}`](url, _request, response) {
      const { rendition, page } = await open(url);
      // NaN fails this comparison, so a document's address without a page number gives 404 here.
      const image = page >= 1 ? await rendition.image(page) : undefined;
      if (!image) throw new ApiError(404, "FILE_NOT_FOUND");
      response.writeHead(200, { ...HEADERS, "Content-Type": "image/png" }).end(image);
    },
  };
}
