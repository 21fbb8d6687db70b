const PASSED_THROUGH =
  /^(?:DOCUMENT_PAGE_[A-Z_]+|DESKTOP_AUTH_REQUIRED|DESKTOP_WORK_ITEMS_WORKSPACE_SCOPE_DENIED|DESKTOP_DOCUMENT_PAGE_SOURCE_CHANGED)$/;

/** The error code returned to an agent for a failed rendering. */
export function documentPageErrorCode(failure: unknown): string {
  const message = failure instanceof Error ? failure.message : "";
  if (/^KK_PAGE_[A-Z_]+$/.test(message)) return `DOCUMENT_PAGE_${message}`;
  if (message === "DESKTOP_DOCUMENT_PAGE_PREVIEW_TIMEOUT") return "DOCUMENT_PAGE_PREVIEW_TIMEOUT";
  return PASSED_THROUGH.test(message) ? message : "DOCUMENT_PAGE_PREVIEW_FAILED";
}
