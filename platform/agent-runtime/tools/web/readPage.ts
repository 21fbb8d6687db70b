import { decodePage } from "@corvane/client-sdk/text/decodePage.ts";
import type { WebResponse } from "@corvane/web/http.ts";
import type { AddressRules } from "@corvane/web/publicAddress.ts";
import { requestPublic } from "@corvane/web/publicRequest.ts";
import { ToolFailure } from "../tool.ts";

const HEADERS = {
  Accept: "text/html, text/*;q=0.9, application/json;q=0.8",
  "User-Agent": "Mozilla/5.0 (compatible; Corvane)",
};
const SKIPPED = [
  "head",
  "nav",
  "footer",
  "aside",
  "script",
  "style",
  "noscript",
  "svg",
  "img",
  "template",
  "button",
];

export interface WebPage {
  /** After redirects. */
  readonly url: string;
  readonly title: string;
  readonly text: string;
}

async function toPage(url: URL, response: WebResponse): Promise<WebPage> {
  const type = response.headers["content-type"] ?? "text/html";
  if (!/^text\/|json|xml/i.test(type))
    throw new ToolFailure("TOOL_FILE_NOT_TEXT", `It is no web page or text, but ${type}.`);
  const content = decodePage(response.body, type) ?? response.body.toString();
  if (!/html/i.test(type)) return { url: url.href, title: "", text: content };
  const { convert } = await import("html-to-text");
  const absolute = (path: string) => URL.parse(path, url)?.href ?? path;
  const text = convert(content, {
    wordwrap: false,
    limits: { maxDepth: 200 },
    selectors: [
      ...SKIPPED.map((selector) => ({ selector, format: "skip" })),
      ...["h1", "h2", "h3", "h4", "h5", "h6"].map((selector) => ({
        selector,
        options: { uppercase: false },
      })),
      { selector: "a", options: { hideLinkHrefIfSameAsText: true, pathRewrite: absolute } },
      { selector: "tr", format: "block", options: { leadingLineBreaks: 1, trailingLineBreaks: 1 } },
      ...["td", "th"].map((selector) => ({ selector, format: "inlineSurround", options: { suffix: " | " } })),
    ],
  });
  return {
    url: url.href,
    title: convert(/<title[^<>]*>([^<]*)/i.exec(content)?.[1] ?? "", { wordwrap: false }),
    text,
  };
}

export async function readPage(
  address: string,
  signal: AbortSignal,
  addressRules?: AddressRules,
): Promise<WebPage> {
  const start = URL.parse(address);
  if (!start) throw new ToolFailure("TOOL_INPUT_INVALID", "That is no complete URL.");
  const { url, ...response } = await requestPublic({ url: start, headers: HEADERS }, signal, addressRules);
  if (response.status >= 300)
    throw new ToolFailure("TOOL_WEB_UNREACHABLE", `The page responded with HTTP ${response.status}.`);
  return toPage(url, response);
}
