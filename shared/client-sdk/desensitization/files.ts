import { attachmentUploadMediaType } from "../files/mediaTypes.ts";

export const MAX_DESENSITIZATION_FILES = 100;
export const MAX_DESENSITIZATION_FILE_BYTES = 100 * 1024 * 1024;
export const MAX_DESENSITIZATION_BATCH_BYTES = 500 * 1024 * 1024;

const SUPPORTED_NAME =
  /\.(?:txt|md|csv|tsv|json|xml|ya?ml|log|html?|pdf|docx?|xlsx?|pptx?|png|jpe?g|bmp|webp)$/i;

/** Refuses a batch that redaction could not process, before any of it is read. */
export function validateDesensitizationFiles(
  files: readonly { readonly name: string; readonly size: number }[],
): void {
  if (files.length > MAX_DESENSITIZATION_FILES) throw new Error("DESENSITIZATION_TOO_MANY_FILES");
  let total = 0;
  for (const { name, size } of files) {
    if (!Number.isSafeInteger(size) || size < 1) throw new Error("DESENSITIZATION_FILE_INVALID");
    if (size > MAX_DESENSITIZATION_FILE_BYTES) throw new Error("DESENSITIZATION_FILE_TOO_LARGE");
    if (!SUPPORTED_NAME.test(name)) throw new Error("DESENSITIZATION_FORMAT_UNSUPPORTED");
    total += size;
  }
  if (total > MAX_DESENSITIZATION_BATCH_BYTES) throw new Error("DESENSITIZATION_BATCH_TOO_LARGE");
}

/** Nothing for a format that redaction doesn't scan. */
export const desensitizationArtifactMediaType = (name: string): string | undefined =>
  SUPPORTED_NAME.test(name) ? attachmentUploadMediaType(name) : undefined;
