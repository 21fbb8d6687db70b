/** Files with macros, templates and those of WPS Office are built like the others. */
const BUILT_LIKE: ReadonlyMap<string, string> = new Map([
  ...["docm", "dotx", "dotm"].map((extension) => [extension, "docx"] as const),
  ...["pptm", "potx", "potm", "ppsx", "ppsm"].map((extension) => [extension, "pptx"] as const),
  ...["xlsm", "xltx", "xltm"].map((extension) => [extension, "xlsx"] as const),
  ...["wps", "wpt"].map((extension) => [extension, "doc"] as const),
  ...["xlt", "et", "ett"].map((extension) => [extension, "xls"] as const),
  ...["pps", "dps", "dpt"].map((extension) => [extension, "ppt"] as const),
]);

/** In lower case with its dot, and of such a file that of what it is built like: ".xlsx" for "Plan.XLSM". */
export function documentExtension(fileName: string): string {
  const extension = /\.([^.\\/]+)$/.exec(fileName)?.[1]?.toLowerCase() ?? "";
  return extension && `.${BUILT_LIKE.get(extension) ?? extension}`;
}

const MEDIA_TYPES: ReadonlyMap<string, string> = new Map([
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

/** The documents that have a preview of their own, by lower-case extension without its dot. */
export const DOCUMENT_PREVIEW_MEDIA_TYPES: ReadonlyMap<string, string> = new Map([
  ...MEDIA_TYPES,
  ...BUILT_LIKE.entries().map(([extension, like]) => [extension, MEDIA_TYPES.get(like) as string] as const),
]);

export const OFFICE_PREVIEW_MEDIA_TYPES: ReadonlySet<string> = new Set(DOCUMENT_PREVIEW_MEDIA_TYPES.values());

export const DOCX_MEDIA_TYPE = DOCUMENT_PREVIEW_MEDIA_TYPES.get("docx") as string;
export const XLSX_MEDIA_TYPE = DOCUMENT_PREVIEW_MEDIA_TYPES.get("xlsx") as string;
