/*
 * Answers two raw HTTP routes: one serves a documentation page in the language read from the
 * request's headers, the other returns the data folder's path with a proof made from the desktop
 * key. For the page, the texts of the chosen locale become escaped headings and paragraphs, which
 * sendPage wraps into a whole document.
 */
import type { ServerResponse } from "node:http";
import type { Locale } from "@corvane/localization";
import { PROOF_HEADER, proofOfKey } from "../desktopKey.mjs";
import { controlPlaneModule, ApiError } from "../module.ts";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { requestLocale } from "../server/requestLocale.ts";
import { sendPage } from "./page.ts";
import { guideIn } from "./texts.ts";

function sendGuide(response: ServerResponse, locale: Locale, dataRoot: string): void {
  const { title, introduction, sections } = guideIn(locale);
  // Only a text that is exactly `{data}` becomes the folder's path; within a longer sentence the
  // mark would be shown as it stands.
  const paragraph = (text: string) =>
    text === "{data}" ? `<p><code>${escapeHtml(dataRoot)}</code></p>` : `<p>${escapeHtml(text)}</p>`;
  const body = sections.map(
    ([heading, ...paragraphs]) => `<h2>${escapeHtml(heading)}</h2>${paragraphs.map(paragraph).join("")}`,
  );
  sendPage(response, locale, title, paragraph(introduction) + body.join(""));
}

/**
 * Matches `/`, `/docs`, `/docs/` and `/docs/a/b`, but not `/docsx`; the handler answers any other
 * path it is given with 404.
 */
const GUIDE_PATH = /^\/(?:docs(?:\/.*)?)?$/;

/** What the application's link to its documentation opens where there is no other. */
export const guide = controlPlaneModule({
  name: "guide",
  rawRoutes: ({ dataRoot, desktopKey }) => ({
    /** By which another start with the same data finds that it is served already. */
    "GET /v1/data-folder": async ({ searchParams }, _request, response) => {
      // The headers leave with the body, so the proof has to be set before `end`.
      response.setHeader(PROOF_HEADER, proofOfKey(desktopKey, searchParams.get("question") ?? ""));
      response.end(JSON.stringify(dataRoot));
    },
    "GET /": async ({ pathname }, { headers }, response) => {
      if (!GUIDE_PATH.test(pathname)) throw new ApiError(404, "ROUTE_NOT_FOUND");
      sendGuide(response, requestLocale(headers), dataRoot);
    },
  }),
});
