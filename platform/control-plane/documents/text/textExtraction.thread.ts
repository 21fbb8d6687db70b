/*
 * Does one job on a worker thread: takes it from `workerData`, reads a web page or a document's
 * text, and posts a single result to the parent. What the job `gives` decides whether that is a
 * page, plain text, a note or chunks.
 */
import { readFile } from "node:fs/promises";
import { parentPort, workerData } from "node:worker_threads";
import { splitIntoChunks } from "./chunking.ts";
import type { ExtractionResult, ThreadJob, WebPage } from "./extraction.ts";
import { extractText } from "./extractText.ts";
import { readWebPage } from "./html.ts";

const MAX_TEXT_LENGTH = 10_000_000;

async function run(job: ThreadJob): Promise<ExtractionResult | WebPage | { readonly text: string }> {
  if (job.gives === "page") return readWebPage(job.content, job.contentType, job.isWhole);
  const { content, mediaType, isReviewed, gives } = job;
  // Content given as a string is a path to the file.
  const bytes = typeof content === "string" ? await readFile(content) : content;
  const text = await extractText(bytes, mediaType, isReviewed, gives === "text");
  if (text.length > MAX_TEXT_LENGTH) return { failure: "TEXT_TOO_LARGE" };
  if (gives === "text" && text.trim() !== "") return { text };
  if (gives === "note" && text.trim() !== "") {
    const { documentAsFile } = await import("@corvane/client-sdk/text/fileMarkdown.ts");
    return { text: documentAsFile(text, mediaType) };
  }
  // Blank text comes here for "text" and "note" jobs too, so that they also report TEXT_EMPTY when
  // there are no chunks.
  const chunks = splitIntoChunks(text, mediaType);
  return chunks.length > 0 ? { chunks } : { failure: "TEXT_EMPTY" };
}

// oxlint-disable-next-line unicorn/require-post-message-target-origin
parentPort?.postMessage(await run(workerData as ThreadJob));
