/*
 * Turns an office file sent as base64 into base64 images of its pages. The request is validated
 * and decoded, the port issues a viewer for the bytes, and the page reader fetches the wanted
 * range from that viewer.
 */
import {
  isCanonicalBase64,
  readKkFileViewPageImages,
  type PageImages,
} from "@corvane/client-sdk/documents/viewerPages.ts";
import { DOCUMENT_PREVIEW_MEDIA_TYPES } from "@corvane/client-sdk/files/documentPreview.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import * as z from "zod/mini";
import type { WorkbenchFileContent } from "../../shared/workbench/files.ts";
import { unlessAborted } from "./broker.ts";

const MAX_SOURCE_BYTES = 25 * 1024 * 1024;

/**
 * The text limit comes before decoding: 25 MiB of bytes take about 33.4 MiB of base64, so 34 MiB
 * lets every permitted file through. The exact limit is checked on the decoded bytes.
 */
const requestSchema = z.lazy(() =>
  z.object({
    workspaceId: z.string().check(z.regex(/^[\da-f-]{36}$/i)),
    // oxlint-disable-next-line no-control-regex
    name: z.string().check(z.regex(/^[^/\\\x00-\x1f]{0,255}$/)),
    contentBase64: z.string().check(z.refine((text) => text.length <= 34 * 1024 * 1024)),
    startPage: z.int().check(z.gte(1)),
    maxPages: z.int().check(z.gte(1), z.lte(50)),
  }),
);

export interface TaskDocumentPreviewPort {
  /** The URL of a viewer of exactly these bytes. */
  preview(workspaceId: string, file: WorkbenchFileContent): Promise<string>;
}

export async function renderDocumentPages(
  port: TaskDocumentPreviewPort,
  input: unknown,
  signal: AbortSignal,
): Promise<PageImages<{ readonly contentBase64: string }>> {
  signal.throwIfAborted();
  if (input === null) throw new Error("DOCUMENT_PAGE_PREVIEW_FAILED");
  const { workspaceId, name, contentBase64, ...range } = parse(
    requestSchema,
    input,
    "DOCUMENT_PAGE_REQUEST_INVALID",
  );
  // The lower-cased extension alone decides the type: "Report.DOCX" counts as docx.
  const mediaType = DOCUMENT_PREVIEW_MEDIA_TYPES.get(
    /\.(docx|pptx|xlsx)$/.exec(name.toLowerCase())?.[1] ?? "",
  );
  // `Buffer.from` skips characters that aren't base64 instead of failing, so the text has to be
  // checked first.
  const bytes =
    mediaType && isCanonicalBase64(contentBase64) ? Buffer.from(contentBase64, "base64") : undefined;
  if (!mediaType || !bytes?.length || bytes.length > MAX_SOURCE_BYTES)
    throw new Error("DOCUMENT_PAGE_SOURCE_INVALID");
  const viewerUrl = await unlessAborted(port.preview(workspaceId, { bytes, name, mediaType }), signal);
  const { pages, ...counts } = await readKkFileViewPageImages(viewerUrl, range, fetch, signal);
  return {
    ...counts,
    pages: pages.map(({ bytes: image, ...page }) => ({ ...page, contentBase64: image.toBase64() })),
  };
}
