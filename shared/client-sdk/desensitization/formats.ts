import { attachmentUploadMediaType } from "../files/mediaTypes.ts";

/** Everything about the formats that redaction accepts. A copy keeps its source's format where it can. */

const TEXT_SUFFIXES = [
  ..."txt log md markdown csv tsv json jsonl xml yaml yml html htm sql ini conf properties toml".split(" "),
  ..."css js jsx ts tsx vue java kt py rb php go rs c cc cpp h hpp cs swift scala sh ps1 bat".split(" "),
].map((name) => `.${name}`);
const IMAGE_SUFFIXES = [".png", ".jpg", ".jpeg", ".bmp", ".tif", ".tiff", ".webp"];
const PACKAGE_SUFFIXES = [".docx", ".xlsx", ".pptx", ".docm", ".xlsm", ".pptm"];
/** The older binary formats come back in the current one. */
const CONVERTED_SUFFIXES: Readonly<Record<string, string>> = {
  ".doc": ".docx",
  ".xls": ".xlsx",
  ".ppt": ".pptx",
};

const MEDIA_TYPES: Readonly<Record<string, string>> = {
  ".docm": "application/vnd.ms-word.document.macroEnabled.12",
  ".log": "text/plain",
  ".markdown": "text/markdown",
  ".pptm": "application/vnd.ms-powerpoint.presentation.macroEnabled.12",
  ".tif": "image/tiff",
  ".tiff": "image/tiff",
  ".xlsm": "application/vnd.ms-excel.sheet.macroEnabled.12",
};

/** Office documents, which may also come back as a PDF for reading. */
export const desensitizationOfficeFormats: readonly string[] = [
  ...PACKAGE_SUFFIXES,
  ...Object.keys(CONVERTED_SUFFIXES),
];

/** The media type of a redacted copy by its suffix, in lower case with its dot. */
export const desensitizationArtifactMediaTypes: ReadonlyMap<string, string> = new Map(
  [...TEXT_SUFFIXES, ".pdf", ...IMAGE_SUFFIXES, ...PACKAGE_SUFFIXES].map((suffix) => [
    suffix,
    MEDIA_TYPES[suffix] ?? attachmentUploadMediaType(`copy${suffix}`, "text/plain"),
  ]),
);

/** A name's suffix in lower case with its dot; "" without one. */
export const fileSuffix = (name: string): string =>
  /[^\\/](\.[^.\\/]+)$/.exec(name)?.[1]?.toLowerCase() ?? "";

/** The suffix of the copy that a file with this suffix gets. */
export const desensitizationOutputFormat = (suffix: string): string => CONVERTED_SUFFIXES[suffix] ?? suffix;

export const supportsDesensitizationFile = (name: string): boolean =>
  desensitizationArtifactMediaTypes.has(desensitizationOutputFormat(fileSuffix(name)));

/** Files in which text may have to be read from pictures. */
export const mayHoldPictures = (name: string): boolean => {
  const suffix = fileSuffix(name);
  return [".pdf", ...IMAGE_SUFFIXES, ...desensitizationOfficeFormats].includes(suffix);
};
