/*
 * Chooses the part of a page that holds its content and turns it into blocks, plain text, metadata
 * and a verdict on quality. extract first refuses login and challenge pages, then scores the
 * reader view's article against the containers found in the page. The winner is cleaned, converted
 * and checked for length, share of links and unreadable characters. Cleaning changes the parsed
 * tree itself, so whatever is read from the page as a whole must be read before it.
 */
import type { CaptureWarning } from "@corvane/client-sdk/knowledge/capture.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { captureFailure } from "../failure.ts";
import { blocksFrom, plainText } from "./blocks.ts";
import { clean } from "./cleaning.ts";
import type { ExtractedDocument, ImageAsset } from "./document.ts";
import { measure, score, type Measure } from "./measure.ts";
import { LOADING_TEXT } from "./pageState.ts";
import { readArticle } from "./readable.ts";
import {
  attribute,
  collapse,
  elementsIn,
  isElement,
  parsePage,
  textOf,
  type HtmlElement,
  type HtmlParent,
} from "./tree.ts";

const CONTAINER_CLASSES = ["markdown-body", "theme-doc-markdown", "main-content", "article-content"];
const CONTAINER_IDS = ["main-content", "article_content", "article-content", "content", "content_text"];
const DOCUMENTATION_CLASSES = ["markdown-body", "theme-doc-markdown"];
const DOCUMENTATION_PATH = /\/(?:docs?|documentation|manual|reference)(?:\/|$)/i;

const RESTRICTED_TITLE =
  /access denied|verify (?:that )?you are human|captcha|访问被拒绝|请完成验证|安全验证/i;
/** A page with a password field and less text than this only lets people sign in. */
const MIN_TEXT_BESIDE_LOGIN = 3000;
const APPLICATION_ROOTS = ["app", "root", "__next"];

const MIN_TEXT_LENGTH = 120;
/**
 * The share of the text that may stand in links before the page counts as a listing.
 */
const MAX_LINK_SHARE = 0.65;
/**
 * Weighs as much as four blocks, which score 20 each.
 */
const DOCUMENTATION_BONUS = 80;
/** A text with a few bad bytes can still be read. */
const [MAX_BAD_CHARACTERS, MAX_BAD_SHARE] = [3, 0.005];

interface Candidate {
  readonly element: HtmlParent;
  readonly score: number;
  readonly isDocumentation: boolean;
}

const idOf = (element: HtmlElement) => attribute(element, "id") ?? "";

const hasClass = (element: HtmlElement, names: readonly string[]) =>
  (attribute(element, "class") ?? "").split(/\s+/).some((name) => names.includes(name));

const isContainer = (element: HtmlElement) =>
  element.tagName === "article" ||
  element.tagName === "main" ||
  attribute(element, "itemprop") === "articleBody" ||
  attribute(element, "role") === "main" ||
  hasClass(element, CONTAINER_CLASSES) ||
  CONTAINER_IDS.includes(idOf(element));

/**
 * Looks at the page before cleaning, which would remove an iframe.
 */
const isChallenge = (element: HtmlElement) =>
  (element.tagName === "iframe" && attribute(element, "src")?.includes("captcha")) ||
  hasClass(element, ["g-recaptcha"]) ||
  idOf(element) === "challenge-form";

/**
 * An external script is enough. This matters only for pages without content, as a hint that a
 * browser might show some.
 */
const isApplicationRoot = (element: HtmlElement) =>
  APPLICATION_ROOTS.includes(idOf(element)) ||
  (element.tagName === "script" && attribute(element, "src") !== undefined);

/**
 * rel is a list of words, so "nofollow next" counts as well.
 */
const isNextLink = (element: HtmlElement) =>
  /^(?:a|link)$/.test(element.tagName) && /(?:^|\s)next(?:\s|$)/i.test(attribute(element, "rel") ?? "");

/**
 * Gives undefined for elements that hold no date, so that the caller can take the first date in
 * document order.
 */
const publishedAt = (element: HtmlElement) => {
  if (element.tagName === "time") return attribute(element, "datetime");
  const isPublished = attribute(element, "property") === "article:published_time";
  return element.tagName === "meta" && isPublished ? attribute(element, "content") : undefined;
};

/** The reader view's article comes first, then the containers in document order: of equals, the first wins. */
function candidatesOf(root: HtmlElement, article: HtmlParent | undefined, url: URL): Candidate[] {
  // measure reports children before their parents. The map keeps the results until elementsIn goes
  // through the containers in document order, on which ties depend.
  const measures = new Map<HtmlElement, Measure>();
  measure(root, (element, measured) => isContainer(element) && measures.set(element, measured));
  const containers = [...elementsIn(root)].flatMap((element): Candidate[] => {
    const measured = measures.get(element);
    if (!measured) return [];
    const isDocumentation =
      DOCUMENTATION_PATH.test(url.pathname) ||
      hasClass(element, DOCUMENTATION_CLASSES) ||
      (measured.hasCodeOrTable && measured.hasSubheading);
    const bonus = isDocumentation ? DOCUMENTATION_BONUS : 0;
    // With 1000 characters, 400 of them in links, and 5 blocks, documentation scores 1000 - 100 +
    // 100 + 80 = 1080, and anything else 1000 - 800 + 100 = 300.
    return [{ element, score: score(measured, isDocumentation) + bonus, isDocumentation }];
  });
  if (!article) return containers;
  // The last argument leaves nothing out, so the article is weighed whole, even elements that
  // cleaning would later remove. It gets no documentation bonus, whatever the address.
  const whole = measure(article, undefined, () => false);
  return [{ element: article, score: score(whole, false), isDocumentation: false }, ...containers];
}

/** Finds the readable content of a page. No script of it runs, and nothing is loaded. */
export function extract(html: string, address: string): ExtractedDocument {
  // Throws for an address that is not absolute.
  const url = new URL(address);
  const page = parsePage(html);
  const root = page.childNodes.find(isElement);
  const body = root?.childNodes.filter(isElement).find(({ tagName }) => tagName === "body");
  if (!root || !body) throw captureFailure("sourceContentEmpty");
  // An array, because the generator could be walked only once and the searches below each start
  // from the beginning.
  const elements = [...elementsIn(page)];
  const find = (test: (element: HtmlElement) => boolean) => elements.find(test);
  const named = (name: string) => (element: HtmlElement) => element.tagName === name;

  const heading = textOf(find(named("h1")));
  const title = heading || textOf(find(named("title"))) || url.hostname;
  const hasPassword = find(
    (element) => element.tagName === "input" && attribute(element, "type")?.toLowerCase() === "password",
  );
  // Comes before any choice of content, since a refused page may still have text that would pass
  // for an article. The length is that of the whole body, with its menus and hidden parts.
  if (
    (hasPassword && textOf(body).length < MIN_TEXT_BESIDE_LOGIN) ||
    RESTRICTED_TITLE.test(title) ||
    find(isChallenge)
  )
    throw captureFailure("sourceAccessDenied");

  const author = find((element) => element.tagName === "meta" && attribute(element, "name") === "author");
  const dated = elements.map(publishedAt).find(Boolean);
  const isPaginated = find(isNextLink) !== undefined;
  const hasApplicationRoot = find(isApplicationRoot) !== undefined;

  const article = readArticle(root);
  // The reader view's title stands between the h1 and the title element. The host name comes last,
  // so the title is never empty for a web address.
  const metadata = present({
    title: heading || collapse(article?.title ?? "") || title,
    finalUrl: address,
    author: article?.byline.trim() || (author && attribute(author, "content")) || undefined,
    publishedAtRaw: dated,
    language: attribute(root, "lang") || undefined,
    extractorVersion: "cvn-web-document/1",
  }) as ExtractedDocument["metadata"];

  // Starts without a winner rather than at a score of 0, because a page full of links can score
  // below zero and should still be judged.
  let winner: Candidate | undefined;
  for (const candidate of candidatesOf(root, article?.content, url)) {
    if (!winner || candidate.score > winner.score) winner = candidate;
  }
  // Serves both for a page without candidates and for a winner without text. Title, author and
  // date are still given.
  const rejected = {
    schemaVersion: "1",
    metadata,
    blocks: [],
    assets: [],
    pageType: "UNKNOWN",
    quality: "REJECT",
    warnings: [],
    needsBrowser: hasApplicationRoot,
  } as const;
  if (!winner) return rejected;
  // blocksFrom does not look for hidden or excluded elements, so they must be gone before it runs.
  clean(winner.element);
  const measured = measure(winner.element);
  if (measured.text.length === 0) return rejected;

  const assets: ImageAsset[] = [];
  const blocks = blocksFrom(winner.element, assets, address);
  const text = plainText(blocks);
  // The title is checked too, as it may be misread even where the text is not.
  const shown = metadata.title + text;
  const badCharacters = shown.split("\ufffd").length - 1;
  // Up to 600 characters the fixed limit of 3 decides; beyond that the share does, so a text of
  // 10,000 may have 50.
  if (badCharacters > Math.max(MAX_BAD_CHARACTERS, shown.length * MAX_BAD_SHARE))
    throw captureFailure("sourceTypeUnsupported");
  // The lower bound of 1 avoids dividing by zero when the blocks give no text.
  const isListing = measured.links / Math.max(text.length, 1) > MAX_LINK_SHARE;
  const isShort = text.length < MIN_TEXT_LENGTH;
  const warnings: CaptureWarning[] = [];
  if (isListing) warnings.push("webCaptureListing");
  if (isPaginated) warnings.push("webCapturePagination");
  if (isShort) warnings.push("webCaptureShort");
  // Any warning asks for a review, and an empty text is rejected whatever the warnings.
  // Documentation goes before listing in the page type, but a listing warning stays and still
  // lowers the quality.
  return {
    schemaVersion: "1",
    metadata,
    blocks,
    assets,
    text,
    pageType: winner.isDocumentation ? "DOCUMENTATION" : isListing ? "LISTING" : "ARTICLE",
    quality: !text ? "REJECT" : warnings.length > 0 ? "REVIEW_REQUIRED" : "ACCEPT",
    warnings,
    needsBrowser: isShort && LOADING_TEXT.test(text),
  };
}
