/** The frames that office viewers nest inside themselves. */
import {
  decodeBase64Text,
  hasOnlyParameters,
  isDocumentOfficeHostUrl,
  parseWebUrl,
  singleParameter,
} from "@corvane/client-sdk/documents/officeUrls.ts";

export const PDF_VIEWER_PATH = "/pdfjs/web/viewer.html";
export const SNAPSHOT_ENDING = /\/snapshot\/([\da-f]{64})$/;

const PDF_VIEWER_PARAMETERS = [
  "file",
  "disablepresentationmode",
  "disableopenfile",
  "disableprint",
  "disabledownload",
  "disablebookmark",
  "disableediting",
  "watermarktxt",
  "pdfhighlightall",
];

/** A task attachment that is open in the editor or in a comparison. */
export interface TaskSession {
  readonly intent: "edit" | "compare";
  readonly source: URL;
}

export const originAndPath = ({ origin, pathname }: URL): string => origin + pathname;

/** An http or https URL without credentials, query or fragment. */
export function parseBareUrl(text: string | undefined): URL | undefined {
  const url = parseWebUrl(text);
  return url && !url.search && !url.hash ? url : undefined;
}

const validFilterMask = (text: string) => /^[1-9]\d{0,2}$/.test(text) && Number(text) <= 255;

/** The office host page of which the URL is a comparison view. */
export function comparisonHost(url: URL): string | undefined {
  const host = new URL(url);
  const take = (key: string) => {
    const values = host.searchParams.getAll(key);
    host.searchParams.delete(key);
    return values;
  };
  const [modes, filters] = [[...take("comparisonReview"), ...take("comparisonView")], take("filters")];
  const isComparison =
    modes.length + filters.length > 0 &&
    modes.length <= 1 &&
    modes.every((value) => value === "true") &&
    filters.length <= 1 &&
    filters.every(validFilterMask);
  return isComparison && isDocumentOfficeHostUrl(host.href) ? host.href : undefined;
}

export function taskChildMatches({ intent, source }: TaskSession, wopi: URL, permission: string): boolean {
  if (intent === "edit") return permission === "edit" && wopi.href === source.href;
  const [path, mask, ...more] = wopi.pathname.split("~");
  if (more.length > 0 || (mask !== undefined && !validFilterMask(mask)) || wopi.origin !== source.origin)
    return false;
  if (permission === "readonly") return path === source.pathname;
  return permission === "edit" && path === source.pathname.replace(SNAPSHOT_ENDING, "/review/$1");
}

/** The `file` of a PDF viewer URL that has no parameter but the viewer's own. */
export const pdfViewerFile = (url: URL): string | undefined =>
  hasOnlyParameters(url, PDF_VIEWER_PARAMETERS) ? singleParameter(url, "file") : undefined;

export const isPdfPath = ({ search, pathname }: URL): boolean => !search && /\.pdf$/i.test(pathname);

/** The PDF viewer of a kkFileView preview, showing a file of that service or the preview's own source. */
export function isKkPdfViewer(url: URL, kkBase: string, kkSource: string | undefined): boolean {
  const file =
    originAndPath(url) === kkBase + PDF_VIEWER_PATH ? parseWebUrl(pdfViewerFile(url), url.href) : undefined;
  if (!file || file.hash) return false;
  if (file.href.startsWith(`${kkBase}/`) && isPdfPath(file)) return true;
  return (
    kkSource !== undefined &&
    originAndPath(file) === `${kkBase}/getCorsFile` &&
    hasOnlyParameters(file, ["urlPath", "key"]) &&
    singleParameter(file, "key") === "false" &&
    decodeBase64Text(singleParameter(file, "urlPath")) === kkSource
  );
}
