import type { DigitalCompanionPreviewRequest } from "../../shared/digitalCompanion/types.ts";
import { normalizeSingleLine } from "./profile.ts";

const CODE = "DIGITAL_COMPANION_PREVIEW_INVALID";

function normalizeUrl(text: string): string {
  const url = URL.parse(normalizeSingleLine(text, 16_384, CODE));
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) throw new Error(CODE);
  return url.href;
}

/** What the preview window may be asked to show: a file of the companion's, or a web page. */
export function normalizePreviewRequest(
  input: DigitalCompanionPreviewRequest,
): DigitalCompanionPreviewRequest {
  if (input.kind === "file")
    return {
      kind: "file",
      name: normalizeSingleLine(input.name, 300, CODE),
      path: normalizeSingleLine(input.path, 4096, CODE),
    };
  return {
    kind: "browser",
    title: normalizeSingleLine(input.title, 300, CODE),
    url: normalizeUrl(input.url),
  };
}
