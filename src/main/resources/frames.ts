/** Whether an address is an ordinary web page, without credentials in it. */
export function isSafeWebPreviewUrl(value: string | URL): boolean {
  const url = URL.parse(String(value));
  return url !== null && /^https?:$/.test(url.protocol) && !url.username && !url.password;
}

/** Files that the host serves to its own pages under `cvn-file://…`. */
function isFileFrame(url: URL, isTrustedPreview: (url: string) => boolean): boolean {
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
  if (isTrustedPreview(url.href)) return true;
  return (
    isSafeWebPreviewUrl(controlPlaneUrl) &&
    url.origin === new URL(controlPlaneUrl).origin &&
    url.pathname.startsWith("/kkfileview/")
  );
}
