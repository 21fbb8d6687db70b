/*
 * Turns a failure into a translated message by finding a redaction code in its text and looking up
 * that code's message key.
 */
import type { MessageKey, Translate } from "@corvane/localization";
import { failureText } from "../errors/failures.ts";

const MESSAGE_KEYS = new Map<string, MessageKey>([
  ["DESENSITIZATION_TOO_MANY_FILES", "desensitization.error.tooManyFiles"],
  ["DESENSITIZATION_FILE_INVALID", "desensitization.error.fileInvalid"],
  ["DESENSITIZATION_FILES_INVALID", "desensitization.error.fileInvalid"],
  ["DESENSITIZATION_FILE_TOO_LARGE", "desensitization.error.fileTooLarge"],
  ["DESENSITIZATION_FORMAT_UNSUPPORTED", "desensitization.error.formatUnsupported"],
  ["DESENSITIZATION_BATCH_TOO_LARGE", "desensitization.error.batchTooLarge"],
  ["DESENSITIZATION_TRANSFER_AUTH_REQUIRED", "desktop.shell.sessionExpired"],
]);

/** Nothing for a failure that is not one of redaction. */
export function desensitizationErrorMessage(error: unknown, t: Translate): string | undefined {
  // The first code in the text decides, even if a later one has a message. Text without a code, or
  // with one that the map lacks, gives undefined.
  const key = MESSAGE_KEYS.get(/\bDESENSITIZATION_[A-Z_]+\b/.exec(failureText(error))?.[0] ?? "");
  return key && t(key);
}
