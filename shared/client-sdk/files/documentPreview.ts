/** The documents that have a preview of their own, by lower-case extension without its dot. */
export const DOCUMENT_PREVIEW_MEDIA_TYPES: ReadonlyMap<string, string> = new Map([
  ["doc", "application/msword"],
  ["docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"],
  ["markdown", "text/markdown"],
  ["md", "text/markdown"],
  ["odp", "application/vnd.oasis.opendocument.presentation"],
  ["ods", "application/vnd.oasis.opendocument.spreadsheet"],
  ["odt", "application/vnd.oasis.opendocument.text"],
  ["ppt", "application/vnd.ms-powerpoint"],
  ["pptx", "application/vnd.openxmlformats-officedocument.presentationml.presentation"],
  ["rtf", "application/rtf"],
  ["xls", "application/vnd.ms-excel"],
  ["xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"],
]);

export const OFFICE_PREVIEW_MEDIA_TYPES: ReadonlySet<string> = new Set(DOCUMENT_PREVIEW_MEDIA_TYPES.values());

export const DOCX_MEDIA_TYPE = DOCUMENT_PREVIEW_MEDIA_TYPES.get("docx") as string;
export const XLSX_MEDIA_TYPE = DOCUMENT_PREVIEW_MEDIA_TYPES.get("xlsx") as string;
