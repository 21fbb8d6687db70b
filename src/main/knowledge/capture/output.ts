/*
 * Checks what a capture returns before its metadata is authorised and its bytes are kept; any
 * fault gives the same error.
 */
import { hasControlCharacter, isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import { digestParts } from "@corvane/node/digest.ts";
import type { CaptureOutput } from "./ports.ts";

const MAX_FILENAME_LENGTH = 160;
const MAX_DOCUMENT_BYTES = 200 * 1024 * 1024;
/**
 * The first four bytes of a ZIP archive in hex, which is what a `.docx` file is.
 */
const ZIP_SIGNATURE = "504b0304";

const isFilename = (name: unknown) =>
  isString(name) &&
  name.endsWith(".docx") &&
  name.length <= MAX_FILENAME_LENGTH &&
  !/[/\\]/.test(name) &&
  !hasControlCharacter(name);

/** A capture may be the work of another program, so nothing that it gives is taken on trust. */
export async function checkOutput({ filename, bytes, metadata }: CaptureOutput): Promise<void> {
  // The digest comes last, so it isn't computed for bytes over the size limit.
  const isValid =
    isFilename(filename) &&
    bytes.length <= MAX_DOCUMENT_BYTES &&
    Buffer.from(bytes.subarray(0, 4)).toString("hex") === ZIP_SIGNATURE &&
    isRecord(metadata) &&
    metadata.contentDigest === (await digestParts(bytes));
  if (!isValid) throw new Error("sourceComponentInvalid");
}
