import {
  DOCX_MEDIA_TYPE,
  documentExtension,
  XLSX_MEDIA_TYPE,
} from "@corvane/client-sdk/files/documentPreview.ts";
import { isSafePreviewMediaType } from "@corvane/client-sdk/files/previewMediaTypes.ts";
import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { isFilledText } from "@corvane/client-sdk/validation/values.ts";
import { convertLocalOfficeDocumentToPdf, isPdf, officeExtension } from "@corvane/office/convertToPdf.ts";
import { digestParts } from "@corvane/node/digest.ts";
import type { OfficeDocumentPreview, WorkbenchFileContent } from "../../shared/workbench/files.ts";
import type { RemoteOfficePreviewPort } from "../workbench/files/resourcePort.ts";
import { convertDesktopPresentationWithCom } from "./documentRuntime.ts";
import { PreviewCache, type CachedPreview } from "./previewCache.ts";
import { documentReaders } from "./readers.ts";

const PDF_LIFETIME_MS = 300_000;
const HTML_LIFETIME_MS = 30_000;

type Converter = (file: WorkbenchFileContent) => Promise<Uint8Array | undefined>;

const nothing = () => undefined;

export const convertInstalledOffice: Converter = async (file) => {
  const pdf = await convertLocalOfficeDocumentToPdf(file).catch(nothing);
  const extension = officeExtension(file.mediaType);
  if (pdf || (extension !== ".ppt" && extension !== ".pptx")) return pdf;
  return convertDesktopPresentationWithCom(file.bytes, extension).catch(nothing);
};

const isViewer = ({ kind, mediaType, content }: OfficeDocumentPreview) =>
  (kind === "OFFICE" || kind === "SPREADSHEET") &&
  isSafePreviewMediaType(kind, mediaType) &&
  isFilledText(content);

async function readAsHtml({
  bytes,
  mediaType,
  name,
}: WorkbenchFileContent): Promise<CachedPreview | undefined> {
  if (mediaType !== DOCX_MEDIA_TYPE && mediaType !== XLSX_MEDIA_TYPE) return undefined;
  const isDocx = mediaType === DOCX_MEDIA_TYPE;
  const content = await documentReaders
    .call(isDocx ? "docxToHtml" : "xlsxToHtml", { bytes, name })
    .catch(nothing);
  if (content === undefined) return undefined;
  return {
    kind: "HTML_SANDBOX",
    mediaType: "text/html",
    name,
    content,
    ...(isDocx && { contentOnly: true }),
  };
}

async function readComments({ bytes, mediaType }: WorkbenchFileContent) {
  const extension = officeExtension(mediaType);
  if (extension !== ".docx" && extension !== ".pptx") return undefined;
  const comments = await documentReaders.call("comments", bytes, extension).catch(nothing);
  return comments?.length ? { comments } : undefined;
}

/**
 * A workbook is shown as a grid, which no print page replaces. For other files, the platform's viewer comes
 * first, then the local office suite, then the application's own readers, and last the offer to download. No
 * file and no converter makes a preview fail.
 */
export function createOfficeDocumentPreviewer(convert: Converter = convertInstalledOffice) {
  const cache = new PreviewCache();
  const conversions = new Map<string, Promise<Uint8Array | undefined>>();
  const pdfPreview = (content: Uint8Array, name: string) =>
    ({ kind: "PDF", mediaType: "application/pdf", name, content }) as const;

  async function convertAndCache(key: string, file: WorkbenchFileContent) {
    const pdf = await convert(file);
    if (!pdf || !isPdf(pdf)) return undefined;
    cache.set(key, pdfPreview(pdf, file.name), PDF_LIFETIME_MS);
    return pdf;
  }

  const keyOf = (workspaceId: string, { bytes, mediaType, name }: WorkbenchFileContent) =>
    digestParts(JSON.stringify([workspaceId, mediaType, name]), bytes);

  async function readAndCache(key: string, file: WorkbenchFileContent) {
    const html = await readAsHtml(file);
    if (html) cache.set(key, html, HTML_LIFETIME_MS);
    return html;
  }

  async function previewWorkbook(workspaceId: string, file: WorkbenchFileContent) {
    const key = await keyOf(workspaceId, file);
    return cache.get(key) ?? readAndCache(key, file);
  }

  async function previewLocally(
    workspaceId: string,
    file: WorkbenchFileContent,
  ): Promise<OfficeDocumentPreview> {
    const { bytes, mediaType, name } = file;
    if (mediaType === "application/pdf") return pdfPreview(bytes, name);
    if (mediaType.startsWith("text/")) return { kind: "TEXT", mediaType, name, content: decodeText(bytes) };
    const key = await keyOf(workspaceId, file);
    const cached = cache.get(key);
    if (cached) return cached;
    if (!conversions.has(key))
      conversions.set(
        key,
        convertAndCache(key, file)
          .catch(nothing)
          .finally(() => conversions.delete(key)),
      );
    const pdf = await conversions.get(key);
    if (pdf) return pdfPreview(new Uint8Array(pdf), name);
    return (await readAndCache(key, file)) ?? { kind: "DOWNLOAD", mediaType, name, content: mediaType };
  }

  return async (
    workspaceId: string,
    file: WorkbenchFileContent,
    remote?: RemoteOfficePreviewPort,
    { includeAnnotationSource = true } = {},
  ): Promise<OfficeDocumentPreview> => {
    cache.dropExpired();
    const grid = file.mediaType === XLSX_MEDIA_TYPE ? await previewWorkbook(workspaceId, file) : undefined;
    const viewer = grid ? undefined : await remote?.preview(workspaceId, file).catch(nothing);
    const preview =
      grid ??
      (viewer && isViewer(viewer)
        ? viewer
        : { ...(await previewLocally(workspaceId, file)), ...(await readComments(file)) });
    const isAnnotated =
      includeAnnotationSource && /^\.(?:pptx|docx|xlsx)$/.test(documentExtension(file.name));
    return isAnnotated ? { ...preview, annotationSource: new Uint8Array(file.bytes) } : preview;
  };
}

export const previewOfficeDocument = createOfficeDocumentPreviewer();
