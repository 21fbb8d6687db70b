import type { Locale } from "@corvane/localization";
import { controlPlaneModule, ApiError } from "../module.ts";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { requestLocale } from "../server/requestLocale.ts";
import { guideIn } from "./texts.ts";

const style = `
  :root { color-scheme: light dark; font: 1rem/1.7 system-ui, sans-serif; }
  body { background: light-dark(#f5f7f7, #111619); color: light-dark(#19282e, #e5ebec); margin: 0; }
  main { box-sizing: border-box; margin: 0 auto; max-width: 42rem; padding: 8vh 1.5rem; }
  h1 { font-size: 1.75rem; line-height: 1.3; text-wrap: balance; }
  h2 { font-size: 1rem; margin: 2.5rem 0 0; }
  p { margin: 0.5rem 0 0; }
  code { overflow-wrap: anywhere; user-select: all; }`;

function page(locale: Locale, dataRoot: string): string {
  const { title, introduction, sections } = guideIn(locale);
  const paragraph = (text: string) =>
    text === "{data}" ? `<p><code>${escapeHtml(dataRoot)}</code></p>` : `<p>${escapeHtml(text)}</p>`;
  const body = sections.map(
    ([heading, ...paragraphs]) => `<h2>${escapeHtml(heading)}</h2>${paragraphs.map(paragraph).join("")}`,
  );
  return `<!doctype html>
<html lang="${locale}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escapeHtml(title)}</title>
<style>${style}</style>
<main><h1>${escapeHtml(title)}</h1>${paragraph(introduction)}${body.join("")}</main>
</html>`;
}

const GUIDE_PATH = /^\/(?:docs(?:\/.*)?)?$/;

/** What the application's link to its documentation opens where there is no other. */
export const guide = controlPlaneModule({
  name: "guide",
  rawRoutes: ({ dataRoot }) => ({
    /** By which another start with the same data finds that it is served already. */
    "GET /v1/data-folder": async (_url, _request, response) => void response.end(JSON.stringify(dataRoot)),
    "GET /": async ({ pathname }, { headers }, response) => {
      if (!GUIDE_PATH.test(pathname)) throw new ApiError(404, "ROUTE_NOT_FOUND");
      response.writeHead(200, {
        "Content-Type": "text/html; charset=utf-8",
        "Content-Security-Policy": "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'",
        Vary: "Accept-Language",
      });
      response.end(page(requestLocale(headers), dataRoot));
    },
  }),
});
