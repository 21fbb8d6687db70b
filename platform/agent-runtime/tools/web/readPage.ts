import { isTransientReadFailure, wait } from "@corvane/client-sdk/async/retry.ts";
import { workbenchAttachmentMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import { mediaTypeEssence } from "@corvane/client-sdk/files/previewMediaTypes.ts";
import { decodePage } from "@corvane/client-sdk/text/decodePage.ts";
import { officeExtension } from "@corvane/office/convertToPdf.ts";
import { runOfficeJob } from "@corvane/office/officeJobs.ts";
import { WebFailure } from "@corvane/web/failure.ts";
import type { WebResponse } from "@corvane/web/http.ts";
import type { AddressRules } from "@corvane/web/publicAddress.ts";
import { nextPageOf } from "@corvane/web/nextPage.ts";
import { requestPublic } from "@corvane/web/publicRequest.ts";
import { decodeHTML } from "entities";
import { documentTextOf } from "../documents/documentJobs.ts";
import { ToolFailure } from "../tool.ts";
import { textWithoutScripts } from "./drawnPages.ts";
import { pictureNote } from "./pictureNote.ts";

const HEADERS = {
  Accept: "text/html, text/*;q=0.9, application/json;q=0.8, application/pdf;q=0.8, */*;q=0.1",
  "User-Agent": "Mozilla/5.0 (compatible; Corvane)",
};
/** Tells nothing of whether scripts draw the page. Yet questions stand on buttons, and addresses at the foot. */
const SIDE_CONTENT = ["nav", "footer", "aside", "button", "iframe", "embed", "object"];
const MAX_HTML_BYTES = 3 << 20;
const MAX_DOCUMENT_BYTES = 32 << 20;

export interface WebPage {
  /** After redirects. */
  readonly url: string;
  readonly title: string;
  readonly text: string;
  /** The page was too long, and its end is missing. */
  readonly isPartial?: boolean;
  /** Where its server says that the list goes on. */
  readonly nextPage?: string | undefined;
}

/** Some servers name no type for what they only store, or a wrong one. */
function mediaTypeOf(url: URL, { headers, body }: WebResponse): string {
  if (body.subarray(0, 5).toString("latin1") === "%PDF-") return "application/pdf";
  const type = headers["content-type"] ?? "text/html";
  const isUnknown = /^(?:application|binary)\/(?:octet-stream|force-download|(?:x-)?download)\b/i.test(type);
  return isUnknown ? workbenchAttachmentMediaType(url.pathname) : type;
}

async function readDocument(
  url: URL,
  { body, isCut }: WebResponse,
  extension: string,
  signal: AbortSignal,
): Promise<WebPage> {
  if (isCut)
    throw new ToolFailure("TOOL_FILE_TOO_LARGE", `The document has more than ${MAX_DOCUMENT_BYTES} bytes.`);
  const name = url.pathname.split("/").at(-1) ?? "";
  const place = { path: `document${extension}`, name: name || url.host, isOutside: true };
  const text = await documentTextOf(body, place, signal);
  return { url: url.href, title: name, text };
}

async function toPage(url: URL, response: WebResponse, signal: AbortSignal): Promise<WebPage> {
  const type = mediaTypeOf(url, response);
  const extension = mediaTypeEssence(type) === "application/pdf" ? ".pdf" : officeExtension(type);
  if (extension) return readDocument(url, response, extension, signal);
  if (!/^text\/|json|xml/i.test(type))
    throw new ToolFailure("TOOL_FILE_NOT_TEXT", `It is no web page or text, but ${type}.`);
  const isHtml = /html/i.test(type);
  const body = isHtml ? response.body.subarray(0, MAX_HTML_BYTES) : response.body;
  const isPartial = response.isCut || body.length < response.body.length;
  const content = decodePage(body, type) ?? body.toString();
  if (!isHtml) return { url: url.href, title: "", text: content, isPartial };
  const textOf = (options: object) =>
    runOfficeJob("pageText", [content, { baseUrl: url.href, ...options }], signal);
  const texts = [textOf({ withoutMenus: true }), textOf({ skipped: SIDE_CONTENT })];
  const [text, main] = await Promise.all(texts).catch(() => {
    signal.throwIfAborted();
    throw new ToolFailure("TOOL_DOCUMENT_UNREADABLE", "The page can't be read: it is damaged or too large.");
  });
  const title = decodeHTML(/<title[^<>]*>([^<]*)/i.exec(content)?.[1] ?? "");
  return {
    url: url.href,
    title: title.replace(/\s+/g, " ").trim(),
    text: [pictureNote(content, main ?? ""), textWithoutScripts(content, text, main)]
      .filter(Boolean)
      .join("\n\n"),
    isPartial,
  };
}

/** Its server may well send the page a moment later. */
class BusyServer extends ToolFailure {}

/** After the first failures of a page that may pass. */
const RETRY_DELAYS_MS = [1_000, 3_000, 8_000];
/** A server that takes its time to fail isn't asked again. */
const PATIENCE_MS = 20_000;

/** Reads a page as soon as its server is able to send it. How often that is asked depends on nothing but its answers. */
export async function readPagePatiently(address: string, signal: AbortSignal): Promise<WebPage> {
  const start = Date.now();
  for (let attempt = 0; ; attempt += 1)
    try {
      return await readPage(address, signal);
    } catch (failure) {
      const mayPass =
        failure instanceof BusyServer ||
        (failure instanceof WebFailure && failure.code === "WEB_UNREACHABLE");
      const delay = RETRY_DELAYS_MS[attempt];
      if (!mayPass || delay === undefined || Date.now() - start > PATIENCE_MS) throw failure;
      await wait(delay, signal);
    }
}

export async function readPage(
  address: string,
  signal: AbortSignal,
  addressRules?: AddressRules,
): Promise<WebPage> {
  const start = URL.parse(address);
  if (!start) throw new ToolFailure("TOOL_INPUT_INVALID", "That is no complete URL.");
  const request = { url: start, headers: HEADERS, maxBytes: MAX_DOCUMENT_BYTES };
  const { url, ...response } = await requestPublic(request, signal, addressRules);
  if (response.status >= 300) {
    const Failure = isTransientReadFailure({ status: response.status }) ? BusyServer : ToolFailure;
    throw new Failure("TOOL_WEB_UNREACHABLE", `The page responded with HTTP ${response.status}.`);
  }
  return { ...(await toPage(url, response, signal)), nextPage: nextPageOf(url, response.headers) };
}
