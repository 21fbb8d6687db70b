import {
  convertLegacyOfficeDocument,
  convertLocalOfficeDocumentToPdf,
  officeExtension,
} from "@corvane/office/convertToPdf.ts";
import { runOfficeJob } from "@corvane/office/officeJobs.ts";
import type { PageLayout } from "@corvane/office/pdf.ts";
import type { ViewedDocument } from "./services.ts";

const MAX_RENDITIONS = 8;
const MAX_BATCHES = 8;
/** Pages are drawn together, since each job opens the document again. */
const BATCH_PAGES = 4;
/** So that an office suite that is installed meanwhile is found. */
const RETRY_AFTER_MS = 30_000;

export const isWorkbook = (mediaType: string): boolean => /xls|ods/.test(officeExtension(mediaType) ?? "");

export interface Rendition {
  /** The markup of a workbook, which has no pages then. */
  readonly grid?: string;
  readonly pages: readonly PageLayout[];
  /** What is noted beside the pages. */
  readonly comments: readonly string[];
  /** As PNG. Pages count from 1. */
  image(page: number): Promise<Uint8Array | undefined>;
}

/** Keeps the values that were used last. */
function recall<Key, Value>(cache: Map<Key, Value>, key: Key, limit: number, create: () => Value): Value {
  const value = cache.get(key) ?? create();
  cache.delete(key);
  cache.set(key, value);
  for (const oldest of cache.keys()) if (cache.size > limit) cache.delete(oldest);
  return value;
}

async function readGrid({ read, mediaType, fileName }: ViewedDocument): Promise<string | undefined> {
  const bytes = await read();
  const workbook =
    officeExtension(mediaType) === ".xlsx" ? bytes : await convertLegacyOfficeDocument({ bytes, mediaType });
  return workbook && runOfficeJob("workbookGrid", [workbook, fileName]);
}

/** Office files as pages or as a grid, by their content and in memory only. Nothing for a file that cannot be converted here. */
export function createRenditions() {
  const renditions = new Map<string, Promise<Rendition | undefined>>();
  let drawing: Promise<unknown> = Promise.resolve();

  async function convert(file: ViewedDocument): Promise<Rendition | undefined> {
    const { read, mediaType } = file;
    const grid = isWorkbook(mediaType) && !file.isPrinted ? await readGrid(file) : undefined;
    if (grid) return { grid, pages: [], comments: [], image: async () => undefined };
    const bytes = await read();
    const pdf =
      mediaType === "application/pdf" ? bytes : await convertLocalOfficeDocumentToPdf({ bytes, mediaType });
    if (!pdf) return undefined;
    const batches = new Map<number, Promise<Uint8Array[]>>();
    const draw = (first: number) => {
      const images = drawing.then(
        async () => (await runOfficeJob("pdfImages", [pdf, first, BATCH_PAGES])).images,
      );
      drawing = images.catch(() => batches.delete(first));
      return images;
    };
    return {
      pages: await runOfficeJob("pdfLayout", [pdf]),
      comments: await runOfficeJob("comments", [bytes, officeExtension(mediaType) ?? ""]).catch(() => []),
      async image(page) {
        const first = page - ((page - 1) % BATCH_PAGES);
        return (await recall(batches, first, MAX_BATCHES, () => draw(first)))[page - first];
      },
    };
  }

  return (file: ViewedDocument): Promise<Rendition | undefined> => {
    const key = `${file.sha256} ${file.mediaType} ${file.isPrinted ?? false}`;
    return recall(renditions, key, MAX_RENDITIONS, async () => {
      const rendition = await convert(file).catch(() => undefined);
      if (!rendition) setTimeout(() => renditions.delete(key), RETRY_AFTER_MS).unref();
      return rendition;
    });
  };
}

export type Renditions = ReturnType<typeof createRenditions>;
