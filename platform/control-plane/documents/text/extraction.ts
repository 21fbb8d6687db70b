import { once } from "node:events";
import path from "node:path";
import { Worker } from "node:worker_threads";
import type { KnowledgePassage } from "@corvane/client-sdk/agents/knowledge.ts";

const TIMEOUT_MS = 100_000;
const MAX_HEAP_MB = 1024;

export interface ExtractionJob {
  /** A file's path, or its bytes. */
  readonly content: string | Uint8Array;
  readonly mediaType: string;
  /** With what others have written on it and changed, for whoever decides on it. */
  readonly isReviewed?: boolean;
}

interface WebPageJob {
  readonly content: Uint8Array;
  /** With the encoding, if the server has named it. */
  readonly contentType: string;
  /** With menus and the like. */
  readonly isWhole: boolean;
}

export interface WebPage {
  readonly title: string;
  /** As they stand in the page. */
  readonly links: readonly string[];
  /** Those of its menus and the like. */
  readonly sideLinks: readonly string[];
  readonly text: string;
}

export type ThreadJob =
  | (ExtractionJob & { readonly gives: "chunks" | "text" | "note" })
  | (WebPageJob & { readonly gives: "page" });

export type ExtractionResult<Found = { readonly chunks: readonly KnowledgePassage[] }> =
  | Found
  | { readonly failure: "PROCESSING_TIMEOUT" | "UNREADABLE" | "TEXT_TOO_LARGE" | "TEXT_EMPTY" };

/** Runs in a thread of its own, so that no document can stall the server or exhaust its memory. */
async function extract<Found>(job: ThreadJob, signal: AbortSignal): Promise<ExtractionResult<Found>> {
  const entry = new URL(`./textExtraction.thread${path.extname(import.meta.filename)}`, import.meta.url);
  const worker = new Worker(entry, {
    workerData: job,
    resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB },
  });
  const timeout = AbortSignal.timeout(TIMEOUT_MS);
  // An error that comes after the wait has ended must not take the process down.
  worker.on("error", () => undefined);
  try {
    const [result] = await once(worker, "message", { signal: AbortSignal.any([signal, timeout]) });
    return result as ExtractionResult<Found>;
  } catch {
    return { failure: timeout.aborted ? "PROCESSING_TIMEOUT" : "UNREADABLE" };
  } finally {
    await worker.terminate();
  }
}

export const extractChunks = (job: ExtractionJob, signal: AbortSignal): Promise<ExtractionResult> =>
  extract({ ...job, gives: "chunks" }, signal);

/** The whole text as it stands, with its headings as Markdown has them. */
export const extractDocument = (
  job: ExtractionJob,
  signal: AbortSignal,
): Promise<ExtractionResult<{ readonly text: string }>> => extract({ ...job, gives: "text" }, signal);

/** The same as a note reads it, which is Markdown. */
export const extractNote = (
  job: ExtractionJob,
  signal: AbortSignal,
): Promise<ExtractionResult<{ readonly text: string }>> => extract({ ...job, gives: "note" }, signal);

export const extractWebPage = (job: WebPageJob, signal: AbortSignal): Promise<ExtractionResult<WebPage>> =>
  extract({ ...job, gives: "page" }, signal);
