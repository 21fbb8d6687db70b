/*
 * Turns a stored file into text by one of three routes. Types without an office counterpart go to
 * the extraction thread by path; the others are converted first, and their bytes are read directly
 * only if that yields nothing.
 */
import { readFile } from "node:fs/promises";
import { KNOWLEDGE_FILE_TYPES as TYPES } from "@corvane/client-sdk/agents/knowledge.ts";
import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import {
  convertLegacyOfficeDocument,
  officeCounterpart,
  officeExtension,
} from "@corvane/office/convertToPdf.ts";
import { READABLE, runOfficeJob } from "@corvane/office/officeJobs.ts";
import { contentPath } from "../../files/contentStore.ts";
import type { ControlPlane } from "../../module.ts";
import { extractDocument } from "./extraction.ts";

/** The text of a stored file as agents read it, whatever its look hides. */
export async function extractFileText(
  plane: ControlPlane,
  { id, fileName, mediaType: stored }: Pick<FileRecord, "id" | "fileName" | "mediaType">,
  signal: AbortSignal,
  isReviewed = true,
): ReturnType<typeof extractDocument> {
  const content = contentPath(plane, id);
  // The name's last extension, lowercased, wins over the stored type: "Plan.v2.DOCX" is looked up
  // as "docx".
  const mediaType = TYPES.get(fileName.split(".").at(-1)?.toLowerCase() ?? "") ?? stored;
  const counterpart = officeCounterpart(officeExtension(mediaType) ?? "");
  if (!counterpart) return extractDocument({ content, mediaType, isReviewed }, signal);
  const bytes = await readFile(content);
  const converted = await convertLegacyOfficeDocument({ bytes, mediaType });
  if (converted)
    return extractDocument(
      { content: converted, mediaType: TYPES.get(counterpart) ?? mediaType, isReviewed },
      signal,
    );
  const extension = officeExtension(mediaType) ?? "";
  // A rejected job, even by an abort, ends as undefined here, whereas a failing `readFile` above
  // rejects the whole call.
  const text = READABLE.includes(extension)
    ? await runOfficeJob("text", [bytes, extension], signal).catch(() => undefined)
    : undefined;
  // Empty text counts as unreadable too.
  return text ? { text } : { failure: "UNREADABLE" };
}
