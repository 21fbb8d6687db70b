/** The URLs of a deployment's office services. Every rule fails closed and never throws. */
import { isRecord, isString, parseJson, present } from "../validation/values.ts";

const MAX_URL_LENGTH = 16_384;
const PROBE_TIMEOUT_MS = 30_000;
const PREVIEW_LOCALES = ["zh-CN", "en-US", "ja-JP", "ko-KR"];

const OFFICE_HOST_PATH =
  /\/v1\/(?:files\/office\/editor\/[^/]+\/[\da-f]{64}|knowledge-center\/office\/editor\/[\w-]{43}|(?:meeting\/document-previews|knowledge\/skill-file-previews|public\/conversation-shares)\/.+\/editor)$/;
export const COLLABORA_PATH = /\/browser\/[\w.-]+\/cool\.html$/;

/** An office host page declares its `OfficePreviewMetadata` in this response header, as JSON. */
export const OFFICE_PREVIEW_HEADER = "X-Corvane-Office-Preview";

export interface OfficePreviewMetadata {
  readonly htmlContentUrl?: string | undefined;
  readonly expiresAt?: number | undefined;
  readonly editorBaseUrl?: string | undefined;
  readonly wopiSource?: string | undefined;
}

function parseWithoutCredentials(text: string, base?: string): URL | undefined {
  const url = text.length <= MAX_URL_LENGTH ? URL.parse(text, base) : null;
  return url && !url.username && !url.password ? url : undefined;
}

/** An http or https URL without credentials. */
export function parseWebUrl(text: string | null | undefined, base?: string): URL | undefined {
  const url = isString(text) ? parseWithoutCredentials(text, base) : undefined;
  return url && /^https?:$/.test(url.protocol) ? url : undefined;
}

export const hasOnlyParameters = ({ searchParams }: URL, allowed: readonly string[]): boolean =>
  [...searchParams.keys()].every((key) => allowed.includes(key));

/** The value of a parameter that is present exactly once. */
export function singleParameter({ searchParams }: URL, key: string): string | undefined {
  const values = searchParams.getAll(key);
  return values.length === 1 ? values[0] : undefined;
}

export function decodeBase64Text(text = ""): string | undefined {
  try {
    // A "+" that was not escaped arrives as a space.
    return new TextDecoder().decode(Uint8Array.fromBase64(text.replace(/[ -]/g, "+").replaceAll("_", "/")));
  } catch {
    return undefined;
  }
}

export function resolveKkFileViewPreviewUrl(text: string): URL | undefined {
  const url = parseWithoutCredentials(text);
  if (!url || !/^(?:https?|file):$/.test(url.protocol) || url.hash) return undefined;
  const isEntry =
    url.pathname.endsWith("/onlinePreview") &&
    url.searchParams.get("url")?.trim() &&
    hasOnlyParameters(url, ["url", "forceUpdatedCache"]) &&
    (!url.searchParams.has("forceUpdatedCache") ||
      /^(?:true|false)$/.test(singleParameter(url, "forceUpdatedCache") ?? ""));
  return isEntry ? url : undefined;
}

export function isDocumentOfficeHostUrl(text: string): boolean {
  const url = parseWebUrl(text);
  return (
    url !== undefined &&
    !url.hash &&
    OFFICE_HOST_PATH.test(url.pathname) &&
    hasOnlyParameters(url, ["locale", "theme"])
  );
}

const namesFile = (path: string | undefined, fileId: string | undefined) =>
  fileId === undefined || (path ?? "").toLowerCase().split(/[/?]/).includes(fileId.toLowerCase());

/** An office host page, a Collabora frame or a kkFileView entry; with a file id, only one of that file. */
export function resolveOfficePreviewUrl(text: string, fileId?: string): URL | undefined {
  const url = parseWebUrl(text);
  if (!url || url.hash) return undefined;
  if (isDocumentOfficeHostUrl(text)) return namesFile(url.pathname, fileId) ? url : undefined;
  if (resolveKkFileViewPreviewUrl(text))
    return namesFile(decodeBase64Text(singleParameter(url, "url")), fileId) ? url : undefined;
  const source = parseWebUrl(singleParameter(url, "WOPISrc"));
  const isCollabora =
    COLLABORA_PATH.test(url.pathname) && /^(?:readonly|edit)$/.test(singleParameter(url, "permission") ?? "");
  return source && isCollabora && namesFile(source.pathname, fileId) ? url : undefined;
}

export function resolveOfficeCompareContentUrl(
  text: string,
  origin: string,
  fileId?: string,
): URL | undefined {
  const url = parseWebUrl(text, origin);
  return url?.origin === origin &&
    !url.hash &&
    url.pathname.includes("/v1/") &&
    namesFile(url.pathname, fileId)
    ? url
    : undefined;
}

/** The preview's URL in the user's language and theme, for viewers that have any. */
export function officePreviewAppearance(text: string, locale: string, dark: boolean): string {
  const url = resolveOfficePreviewUrl(text);
  const [language, theme] = [PREVIEW_LOCALES.includes(locale) ? locale : "zh-CN", dark ? "dark" : "light"];
  if (url && isDocumentOfficeHostUrl(text)) {
    url.searchParams.set("locale", language);
    url.searchParams.set("theme", theme);
  } else if (url?.searchParams.has("WOPISrc")) {
    url.searchParams.set("lang", language);
    url.searchParams.set("ui_defaults", `UIMode=compact;UITheme=${theme};SavedUIState=false`);
  } else return text;
  return url.href;
}

/** Probes a viewer before it is handed to a page, and returns what it declares about itself. */
export async function verifyOfficePreviewResponse(
  url: URL,
  fetchImpl: typeof fetch,
): Promise<OfficePreviewMetadata> {
  const response = await fetchImpl(url, {
    cache: "no-store",
    redirect: "error",
    signal: AbortSignal.timeout(PROBE_TIMEOUT_MS),
  });
  await response.body?.cancel();
  if (!response.ok) throw new Error("OFFICE_PREVIEW_UNAVAILABLE");
  const declared = parseJson(response.headers.get(OFFICE_PREVIEW_HEADER) ?? "");
  if (!isRecord(declared)) return {};
  const text = (key: string) => (isString(declared[key]) ? declared[key] : undefined);
  return present({
    htmlContentUrl: text("htmlContentUrl"),
    expiresAt: Number.isFinite(declared["expiresAt"]) ? Number(declared["expiresAt"]) : undefined,
    editorBaseUrl: text("editorBaseUrl"),
    wopiSource: text("wopiSource"),
  });
}

/** The normalised URL, if the view for web content and HTML attachments may show it. */
export function webPreviewSource(text: string): string | undefined {
  const url = text.length <= MAX_URL_LENGTH ? parseWithoutCredentials(text.trim()) : undefined;
  if (url?.protocol !== "cvn-file:")
    return url && /^(?:https?|file):$/.test(url.protocol) ? url.href : undefined;
  const isAttachment =
    url.hostname === "content" ||
    (url.hostname === "web-preview" && url.searchParams.has("name") && hasOnlyParameters(url, ["name"]));
  return isAttachment && url.pathname.split("/").filter(Boolean).length === 2 ? url.href : undefined;
}
