/*
 * Turns failures of attachment work into texts for the user. The table serves changes to stored
 * files as well as uploads; for an upload, a code that isn't in it is first offered to the
 * redaction messages, and the general lookup has the last word.
 */
import { desensitizationErrorMessage } from "@corvane/client-sdk/desensitization/errorMessage.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { Translate } from "@corvane/localization";
import { errorMessage, type ErrorTable } from "../data/errorMessage.ts";

export const ATTACHMENT_ERRORS: ErrorTable = {
  DESENSITIZATION_TRANSFER_AUTH_REQUIRED: "desktop.shell.sessionExpired",
  DESENSITIZATION_TRANSFER_ACCESS_DENIED: "work.notice.forbidden",
  DESENSITIZATION_TRANSFER_UNCONFIRMED: "work.attachments.unconfirmed",
  DESKTOP_WORK_FILE_SCOPE_DENIED: "common.error.versionConflict",
  DESKTOP_WORK_FILE_SIZE_INVALID: "work.attachments.sizeInvalid",
  DESKTOP_WORK_FILE_UPLOAD_FAILED: "work.attachments.uploadFailed",
  FILE_ATTACHMENT_IN_USE_CONFLICT: "work.attachments.inUse",
  OFFICE_EDITOR_UNAVAILABLE: "attachment.editorUnavailable",
  REQUEST_INVALID: "work.attachments.nameInvalid",
  WORK_PROJECT_ARCHIVED: "work.errors.projectArchived",
};

/** Why a file wasn't added; redaction may have refused it. */
export function uploadErrorText(error: unknown, t: Translate): string {
  // `Object.hasOwn` keeps inherited names such as "toString" from passing as codes.
  // DESKTOP_WORK_FILE_SIZE_INVALID is in the table, so redaction isn't asked about it.
  const isOwn = Object.hasOwn(ATTACHMENT_ERRORS, failureCode(error) ?? "");
  const refusal = isOwn ? undefined : desensitizationErrorMessage(error, t);
  return refusal ?? errorMessage(error, ATTACHMENT_ERRORS, t);
}
