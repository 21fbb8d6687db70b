import { parseWebUrl, resolveKkFileViewPreviewUrl } from "@corvane/client-sdk/documents/officeUrls.ts";
import { isPdfPath, PDF_VIEWER_PATH, pdfViewerFile } from "../documents/frameRules.ts";

const WECOM_ORIGIN = "https://work.weixin.qq.com";
const LOCAL_KK_FILE_VIEW_PORT = "8012";
export const desktopMeetingMapUrl = "cvn-file://meeting-map/index.html";

/** Whether an address is an ordinary web page, without credentials in it. */
export function isSafeWebPreviewUrl(value: string | URL): boolean {
  const url = URL.parse(String(value));
  return url !== null && /^https?:$/.test(url.protocol) && !url.username && !url.password;
}

/** The QR-code page of the WeCom assistant, only with the code that the host created for it. */
export function isWeComAssistantAuthorizationFrame({ origin, pathname, hash, searchParams }: URL): boolean {
  return (
    origin === WECOM_ORIGIN &&
    pathname === "/ai/qc/gen" &&
    !hash &&
    [...searchParams.keys()].sort().join() === "scode,source,state" &&
    searchParams.get("source") === "corvane" &&
    /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/.test(
      searchParams.get("state") ?? "",
    ) &&
    /^[\w-]{8,256}$/.test(searchParams.get("scode") ?? "")
  );
}

const isLoopbackHost = ({ hostname }: URL) => ["localhost", "127.0.0.1", "[::1]"].includes(hostname);

/** Development deployments serve kkFileView on this machine. */
export function isLocalKkFileViewFrame(url: URL, controlPlane: URL): boolean {
  const isLocal = url.protocol === "http:" && isLoopbackHost(url) && isLoopbackHost(controlPlane);
  if (!isLocal || url.port !== LOCAL_KK_FILE_VIEW_PORT) return false;
  if (url.pathname === "/onlinePreview") return resolveKkFileViewPreviewUrl(url.href) !== undefined;
  const file = url.pathname === PDF_VIEWER_PATH ? parseWebUrl(pdfViewerFile(url)) : undefined;
  return file?.origin === url.origin && !file.hash && isPdfPath(file);
}

/** Files that the host serves to its own pages under `cvn-file://…`. */
function isFileFrame(url: URL, isTrustedPreview: (url: string) => boolean): boolean {
  if (url.href === desktopMeetingMapUrl) return true;
  if (url.username || url.password) return false;
  if (url.hostname === "draft-html") return isTrustedPreview(url.href);
  if (url.hostname === "content") return true;
  return (
    url.hostname === "web-preview" &&
    url.pathname.split("/").filter(Boolean).length === 2 &&
    [...url.searchParams.keys()].every((key) => key === "name")
  );
}

/**
 * Whether a frame in the main page may go to an address: only to what the host itself serves or was
 * just given by the control plane, never to just any web page.
 */
export function isAllowedDesktopFrameNavigation(
  target: string,
  controlPlaneUrl: string,
  isTrustedPreview: (url: string) => boolean = () => false,
): boolean {
  const url = URL.parse(target);
  if (!url) return false;
  if (url.protocol === "about:") return url.href === "about:blank" || url.href === "about:srcdoc";
  if (url.protocol === "blob:") return true;
  if (url.protocol === "cvn-file:") return isFileFrame(url, isTrustedPreview);
  if (!isSafeWebPreviewUrl(url)) return false;
  if (isTrustedPreview(url.href) || isWeComAssistantAuthorizationFrame(url)) return true;
  const controlPlane = parseWebUrl(controlPlaneUrl);
  if (!controlPlane) return false;
  return (
    isLocalKkFileViewFrame(url, controlPlane) ||
    (url.origin === controlPlane.origin && url.pathname.startsWith("/kkfileview/"))
  );
}
