/*
 * Fetches a viewer's HTML page, picks out the addresses of its page images and downloads a range
 * of them one after another. The order of the images in the HTML gives the page numbers. Any
 * failure rejects the whole call, so a caller never gets part of a range.
 */
import { readResponseLimited } from "../files/readResponse.ts";
import { parseWebUrl, resolveKkFileViewPreviewUrl } from "./officeUrls.ts";
import { attributesOf, XmlScanner } from "./xml.ts";

const MAX_VIEWER_BYTES = 16 * 1024 * 1024;
/**
 * For all images of one call together, not for each.
 */
const MAX_IMAGES_BYTES = 48 * 1024 * 1024;
const TOO_LARGE = "KK_PAGE_TOO_LARGE";

/** The class of the viewer's page images. */
export const PAGE_IMAGE_CLASS = "my-photo";

export interface PageRange {
  /**
   * Counted from 1.
   */
  readonly startPage: number;
  readonly maxPages: number;
}

export interface PageImages<Image> {
  readonly pageCount: number;
  readonly hasMorePages: boolean;
  /**
   * Set only if `hasMorePages` is true.
   */
  readonly nextPage?: number;
  readonly pages: readonly ({ readonly page: number; readonly mediaType: string } & Image)[];
}

/**
 * HTML tags have no prefix and may be in capitals.
 */
const images = new XmlScanner("img", { prefixed: false, ignoreCase: true });

/** Padded, in the standard alphabet, and without stray bits at its end. */
export const isCanonicalBase64 = (text: string): boolean => {
  // Only the last group may be padded. "QQ==" passes, but "QR==" doesn't, as R sets bits that no
  // byte uses. Empty text passes.
  const lastGroup = text.slice(-4);
  return (
    text.length % 4 === 0 &&
    !/[^A-Za-z0-9+/]/.test(text.slice(0, -4)) &&
    /^(?:[A-Za-z0-9+/]{4}|[A-Za-z0-9+/]{2}[AEIMQUYcgkosw048]=|[A-Za-z0-9+/][AQgw]==)?$/.test(lastGroup)
  );
};

function pageSources(html: string): string[] {
  const sources = [];
  for (let tag = images.nextTag(html, 0); tag; tag = images.nextTag(html, tag.end)) {
    const image = attributesOf(tag);
    // Whole class names are compared. An image without an address still takes its place, or later
    // pages would shift.
    if (image.get("class")?.split(" ").includes(PAGE_IMAGE_CLASS))
      sources.push(image.get("data-src") ?? image.get("src") ?? "");
  }
  return sources;
}

/** Reads a range of the page images that a kkFileView page shows, and only from that viewer's own origin. */
export async function readKkFileViewPageImages(
  viewerUrl: string,
  { startPage, maxPages }: PageRange,
  fetchImpl: typeof fetch,
  signal: AbortSignal,
): Promise<PageImages<{ readonly bytes: Uint8Array }>> {
  const viewer = parseWebUrl(viewerUrl);
  if (!viewer || !resolveKkFileViewPreviewUrl(viewerUrl)) throw new Error("KK_PAGE_VIEWER_UNSUPPORTED");
  async function read(url: URL, maxBytes: number) {
    // A redirect fails, since it could lead away from the origin that was checked.
    const response = await fetchImpl(url, { cache: "no-store", redirect: "error", signal });
    const bytes = await readResponseLimited(response, maxBytes, TOO_LARGE);
    if (!response.ok) throw new Error("KK_PAGE_FETCH_FAILED");
    return { bytes, mediaType: response.headers.get("Content-Type") ?? "" };
  }

  const sources = pageSources(new TextDecoder().decode((await read(viewer, MAX_VIEWER_BYTES)).bytes));
  if (sources.length === 0) throw new Error("KK_PAGE_IMAGES_UNAVAILABLE");
  if (startPage > sources.length) throw new Error("KK_PAGE_RANGE_INVALID");
  const pages = [];
  let budget = MAX_IMAGES_BYTES;
  // From page 3 with at most 2 pages, this takes indexes 2 and 3.
  for (const source of sources.slice(startPage - 1, startPage - 1 + maxPages)) {
    const url = parseWebUrl(source, viewer.href);
    // An address that can't be parsed has no origin and fails here too.
    if (url?.origin !== viewer.origin) throw new Error("KK_PAGE_IMAGE_INVALID");
    const image = await read(url, budget);
    if (!/^image\/(?:jpeg|png|webp)$/.test(image.mediaType)) throw new Error("KK_PAGE_IMAGE_INVALID");
    // Each image may only use what the earlier ones left, so the downloads can't simply run in
    // parallel.
    budget -= image.bytes.length;
    pages.push({ page: startPage + pages.length, ...image });
  }
  // With 5 images, pages 3 and 4 lead to 5 and there is more; pages 4 and 5 lead to 6, and
  // `nextPage` is left out.
  const nextPage = startPage + pages.length;
  const hasMorePages = nextPage <= sources.length;
  return { pageCount: sources.length, hasMorePages, ...(hasMorePages && { nextPage }), pages };
}
