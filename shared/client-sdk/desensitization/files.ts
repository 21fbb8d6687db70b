import { attachmentUploadMediaType } from "../files/mediaTypes.ts";
import { supportsDesensitizationFile } from "./formats.ts";

/** A development package is scanned as one batch, with every file that it holds. */
export const MAX_DESENSITIZATION_FILES = 10_000;
export const MAX_DESENSITIZATION_FILE_BYTES = 25 * 1024 * 1024;
export const MAX_DESENSITIZATION_BATCH_BYTES = 500 * 1024 * 1024;

/** Refuses a batch that redaction could not process, before any of it is read. */
export function validateDesensitizationFiles(
  files: readonly { readonly name: string; readonly size: number }[],
): void {
  if (files.length > MAX_DESENSITIZATION_FILES) throw new Error("DESENSITIZATION_TOO_MANY_FILES");
  let total = 0;
  for (const { name, size } of files) {
    if (!Number.isSafeInteger(size) || size < 1) throw new Error("DESENSITIZATION_FILE_INVALID");
    if (size > MAX_DESENSITIZATION_FILE_BYTES) throw new Error("DESENSITIZATION_FILE_TOO_LARGE");
    if (!supportsDesensitizationFile(name)) throw new Error("DESENSITIZATION_FORMAT_UNSUPPORTED");
    total += size;
  }
  if (total > MAX_DESENSITIZATION_BATCH_BYTES) throw new Error("DESENSITIZATION_BATCH_TOO_LARGE");
}

/** Nothing for a format that redaction doesn't scan. */
export const desensitizationArtifactMediaType = (name: string): string | undefined =>
  supportsDesensitizationFile(name) ? attachmentUploadMediaType(name, "text/plain") : undefined;
