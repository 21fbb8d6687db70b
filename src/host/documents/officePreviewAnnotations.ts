import {
  OFFICE_ANNOTATION_RELAY_SCRIPT,
  OFFICE_ANNOTATION_SCRIPT,
} from "@corvane/client-sdk/documents/annotationScripts.ts";
import { isDocumentOfficeHostUrl } from "@corvane/client-sdk/documents/officeUrls.ts";
import type { ShellWebPage } from "../../../platform/desktop-shell/index.ts";

const SUPPORTED_VIEWER = /\/browser\/(?:201368fc8d|22ce52fb51)\/cool\.html$/;

function scriptFor(text: string): string | undefined {
  if (isDocumentOfficeHostUrl(text)) return OFFICE_ANNOTATION_RELAY_SCRIPT;
  const url = URL.parse(text);
  const isViewer =
    url && SUPPORTED_VIEWER.test(url.pathname) && url.searchParams.get("permission") === "readonly";
  return isViewer ? OFFICE_ANNOTATION_SCRIPT : undefined;
}

/** Runs one of two fixed scripts in the office viewers that the host has issued. No page chooses what runs. */
export function installOfficePreviewAnnotations(
  page: Pick<ShellWebPage, "on">,
  isTrustedPreview: (url: string) => boolean,
): void {
  page.on("frame-loaded", (frame) => {
    const script = isTrustedPreview(frame.url) && scriptFor(frame.url);
    // A frame that has gone elsewhere meanwhile doesn't inherit the permission.
    if (script)
      frame.run(`if (location.href === ${JSON.stringify(frame.url)}) {\n${script}\n}`).catch(() => undefined);
  });
}
