import { decodePage } from "@corvane/client-sdk/text/decodePage.ts";
import { runOfficeJob } from "@corvane/office/officeJobs.ts";
import type { WebResponse } from "@corvane/web/http.ts";
import type { AddressRules } from "@corvane/web/publicAddress.ts";
import { requestPublic } from "@corvane/web/publicRequest.ts";
import { decodeHTML } from "entities";
import { ToolFailure } from "../tool.ts";

const HEADERS = {
  Accept: "text/html, text/*;q=0.9, application/json;q=0.8",
  "User-Agent": "Mozilla/5.0 (compatible; Corvane)",
};
const SIDE_CONTENT = ["nav", "footer", "aside", "button"];

export interface WebPage {
  /** After redirects. */
  readonly url: string;
  readonly title: string;
  readonly text: string;
}

async function toPage(url: URL, response: WebResponse, signal: AbortSignal): Promise<WebPage> {
  const type = response.headers["content-type"] ?? "text/html";
  if (!/^text\/|json|xml/i.test(type))
    throw new ToolFailure("TOOL_FILE_NOT_TEXT", `It is no web page or text, but ${type}.`);
  const content = decodePage(response.body, type) ?? response.body.toString();
  if (!/html/i.test(type)) return { url: url.href, title: "", text: content };
  const text = await runOfficeJob(
    "pageText",
    [content, { baseUrl: url.href, skipped: SIDE_CONTENT }],
    signal,
  ).catch(() => {
    signal.throwIfAborted();
    throw new ToolFailure("TOOL_DOCUMENT_UNREADABLE", "The page can't be read: it is damaged or too large.");
  });
  const title = decodeHTML(/<title[^<>]*>([^<]*)/i.exec(content)?.[1] ?? "");
  return { url: url.href, title: title.replace(/\s+/g, " ").trim(), text };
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
  return toPage(url, response, signal);
}
