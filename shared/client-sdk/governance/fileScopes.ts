import { documentExtension } from "../files/documentPreview.ts";
import type { GUARDRAIL_OPTIONS } from "./guardrails.ts";

/** The kinds of files that rules tell apart, by name and by content. */
export type FileScope = (typeof GUARDRAIL_OPTIONS.fileScopes)[number];

const EXTENSIONS: readonly (readonly [FileScope, RegExp])[] = [
  ["document", /\.(?:docx?|odt|pdf|pptx?|odp|rtf|txt|md|pages|key|epub|wps)$/i],
  ["spreadsheet", /\.(?:xlsx?|xlsm|xlsb|ods|csv|tsv|numbers|et)$/i],
  ["image", /\.(?:png|jpe?g|gif|webp|bmp|tiff?|svg|heic|avif|ico)$/i],
  [
    "code",
    /\.(?:[cm]?[jt]sx?|py|rb|go|rs|java|kt|swift|cs?|cpp|hp?p?|php|sh|bash|ps1|bat|sql|html?|css|json|ya?ml|toml|xml|ipynb|patch|diff)$/i,
  ],
  ["archive", /\.(?:zip|tar|t?gz|bz2|xz|7z|rar|zst)$/i],
];

export const fileScopeOf = (name: string): FileScope =>
  EXTENSIONS.find(([, extension]) => extension.test(documentExtension(name)))?.[0] ?? "other";

/** As much of a file as `contentScopeOf` looks at. */
export const CONTENT_START_BYTES = 512;

/* oxlint-disable no-control-regex -- Files of these kinds begin with such characters. */
/** Each byte is a character. */
const SIGNATURES: readonly (readonly [FileScope, RegExp])[] = [
  [
    "archive",
    /^(?:PK\x03\x04|PK\x05\x06|\x1f\x8b\x08|BZh[1-9]1AY&SY|\xfd7zXZ\0|7z\xbc\xaf'\x1c|Rar!\x1a\x07|\x28\xb5\x2f\xfd)/,
  ],
  ["archive", /^[^]{257}ustar/],
  ["document", /^%PDF-/],
  [
    "image",
    /^(?:\x89PNG\r\n\x1a\n|\xff\xd8\xff|GIF8[79]a|RIFF[^]{4}WEBP|II\*\0|MM\0\*|[^]{4}ftyp(?:avif|heic|mif1))/,
  ],
];

/** The first file within a ZIP file that an office program, or one for books, has written. */
const OFFICE_ENTRY =
  /^PK\x03\x04[^]{26}(?:\[Content_Types\]\.xml|_rels\/|docProps\/|customXml\/|word\/|xl\/|ppt\/|mimetype|Index\/|Metadata\/|preview)/;

/** What a file is by its first bytes, whatever its name says; undefined where they don't tell. */
export function contentScopeOf(start: Uint8Array, name: string): FileScope | undefined {
  const text = String.fromCharCode(...start.subarray(0, CONTENT_START_BYTES));
  if (OFFICE_ENTRY.test(text)) {
    const scope = fileScopeOf(name);
    return scope === "spreadsheet" ? scope : "document";
  }
  return SIGNATURES.find(([, signature]) => signature.test(text))?.[0];
}
