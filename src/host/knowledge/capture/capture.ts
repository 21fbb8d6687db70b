import type { CaptureWarning, WebCaptureMetadata } from "@corvane/client-sdk/knowledge/capture.ts";
import type { CaptureOutput, CaptureProgress } from "../../../main/knowledge/capture/ports.ts";
import { imageInfo, type EmbeddedImage } from "./document/images.ts";
import type { ImageAsset } from "./extraction/document.ts";
import { captureFailure } from "./failure.ts";
import { documentFilename } from "./filename.ts";
import { captureUrl } from "./network/addresses.ts";
import { fetchPage, type FetchedPage } from "./network/fetchPage.ts";
import { safeGet, type SafeGet } from "./network/safeGet.ts";
import { PageThread } from "./pageThread.ts";

const TIMEOUT_MS = 120_000;
const MAX_IMAGE_BYTES = 8 * 1024 * 1024;
const MAX_ALL_IMAGE_BYTES = 64 * 1024 * 1024;
const MAX_IMAGE_PIXELS = 40_000_000;

export interface RenderOptions {
  readonly signal: AbortSignal;
  readonly get: SafeGet;
  readonly timeoutMs: number;
}

export interface RenderedPage extends FetchedPage {
  readonly warnings: readonly CaptureWarning[];
}

export interface CaptureOptions {
  readonly signal?: AbortSignal;
  readonly progress?: CaptureProgress;
  readonly get?: SafeGet;
  /** Gives a page's content as its scripts have made it. Without it, pages that need scripts fail. */
  readonly render?: (page: FetchedPage, options: RenderOptions) => Promise<RenderedPage>;
}

/** Fetches images one after another, within a budget that also counts what failed. */
class ImageFetcher {
  readonly #get: SafeGet;
  readonly #page: string;
  readonly #signal: AbortSignal;
  #total = 0;

  constructor(get: SafeGet, page: string, signal: AbortSignal) {
    this.#get = get;
    this.#page = page;
    this.#signal = signal;
  }

  /** Gives nothing for an image that can't be embedded. */
  async fetch({ url }: ImageAsset): Promise<EmbeddedImage | undefined> {
    this.#signal.throwIfAborted();
    if (this.#total >= MAX_ALL_IMAGE_BYTES) return undefined;
    const maximum = Math.min(MAX_IMAGE_BYTES, MAX_ALL_IMAGE_BYTES - this.#total);
    try {
      const onBytes = (length: number) => {
        this.#total += length;
        if (this.#total > MAX_ALL_IMAGE_BYTES) throw captureFailure("sourceTooLarge");
      };
      const { status, body } = await this.#get(captureUrl(url, this.#page), maximum, this.#signal, {
        onBytes,
      });
      const info = status === 200 ? imageInfo(body) : undefined;
      return info && info.width * info.height <= MAX_IMAGE_PIXELS ? { ...info, bytes: body } : undefined;
    } catch {
      this.#signal.throwIfAborted();
      return undefined;
    }
  }
}

/** Turns a public web page into a Word document. */
export async function capture(
  address: string,
  {
    signal = AbortSignal.timeout(TIMEOUT_MS),
    progress = () => undefined,
    get = safeGet,
    render,
  }: CaptureOptions = {},
): Promise<CaptureOutput> {
  const deadline = performance.now() + TIMEOUT_MS;
  const remainingMs = () => Math.max(1, Math.ceil(deadline - performance.now()));
  await using threads = new AsyncDisposableStack();
  const openThread = () => threads.adopt(new PageThread(), (thread) => thread.end());

  let thread = openThread();
  let page = await fetchPage(address, signal, progress, get);
  const extract = () => {
    progress("EXTRACTING");
    return thread.run("extract", [page.html, page.url], remainingMs(), signal);
  };
  let extracted = await extract();
  const warnings = new Set(extracted.warnings);
  let renderMode: "HTTP" | "BROWSER" = "HTTP";
  if (extracted.needsBrowser && render) {
    progress("RENDERING");
    thread.end();
    thread = openThread();
    const rendered = await render(page, { signal, get, timeoutMs: remainingMs() });
    page = rendered;
    renderMode = "BROWSER";
    extracted = await extract();
    warnings.clear();
    for (const warning of [...extracted.warnings, ...rendered.warnings]) warnings.add(warning);
  }
  const { metadata, assets, quality, needsBrowser, hasMoreImages } = extracted;
  if (quality === "REJECT" || needsBrowser) throw captureFailure("sourceContentEmpty");

  progress("RESOLVING_ASSETS");
  const images = new ImageFetcher(get, page.url, signal);
  if (hasMoreImages) warnings.add("webCaptureMissingImages");
  for (const asset of assets) {
    const image = await images.fetch(asset);
    if (image) await thread.run("addImage", [asset.id, image], remainingMs(), signal);
    else warnings.add("webCaptureMissingImages");
  }

  progress("GENERATING_DOCUMENT");
  const contentDigest = await thread.run("write", [], remainingMs(), signal);
  const bytes = await thread.run("take", [], remainingMs(), signal);
  signal.throwIfAborted();
  if (!bytes) throw captureFailure("sourceUnavailable");
  const captured: WebCaptureMetadata = { ...metadata, capturedAt: new Date().toISOString(), contentDigest };
  return {
    filename: documentFilename(metadata.title, new URL(page.url)),
    bytes,
    metadata: captured,
    result: {
      title: metadata.title,
      finalUrl: page.url,
      renderMode,
      quality: warnings.size > 0 ? "REVIEW_REQUIRED" : "ACCEPT",
      warnings: [...warnings],
    },
  };
}
