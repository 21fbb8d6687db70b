/*
 * Keeps the URLs that preview frames may load and decides whether a given URL is among them.
 * Registrations come from probed viewers, from metadata handed over directly and from the
 * knowledge centre's configurations. Each becomes an entry with an expiry and the facts needed to
 * recognise the pages that the viewer opens inside itself. A lookup tries registered pages first,
 * then comparison views of them, then nested frames of every live entry. Expired entries stop
 * matching at once and are swept out by later registrations.
 */
import {
  decodeBase64Text,
  isDocumentOfficeHostUrl,
  officePreviewAppearance,
  parseWebUrl,
  resolveKkFileViewPreviewUrl,
  resolveOfficeCompareContentUrl,
  resolveOfficePreviewUrl,
  singleParameter,
  verifyOfficePreviewResponse,
  type OfficePreviewMetadata,
} from "@corvane/client-sdk/documents/officeUrls.ts";
import { isRecord, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import {
  comparisonHost,
  isKkPdfViewer,
  originAndPath,
  parseBareUrl,
  SNAPSHOT_ENDING,
  taskChildMatches,
  type TaskSession,
} from "./frameRules.ts";

/**
 * Both lifetimes are fallbacks, for when neither the metadata nor the URL's token gives an expiry.
 */
const EDITOR_LIFETIME_MS = 15 * 60_000;
const VIEWER_LIFETIME_MS = 5 * 60_000;
const ATTACHMENT_WOPI_PATH = "/v1/files/office/wopi/files/";

/**
 * The optional fields decide which nested frames an entry opens up; one without them allows only
 * its own page.
 */
interface FrameEntry {
  readonly expires: number;
  readonly htmlContent?: string;
  readonly staticHtml?: true;
  readonly editorBase?: string | undefined;
  readonly wopiPath?: string | undefined;
  readonly taskSession?: TaskSession | undefined;
  /**
   * Writable, because a knowledge centre entry is stored before its comparison content has been
   * checked.
   */
  comparison?: boolean;
  readonly kkBase?: string;
  readonly kkSource?: string | undefined;
}

/** Pages set their own language and theme on a preview's URL. */
const appearanceKey = (url: string) => officePreviewAppearance(url, "zh-CN", false);

const attachmentIdOf = ({ pathname }: URL) => /\/v1\/files\/office\/editor\/([^/]+)\//.exec(pathname)?.[1];

/**
 * The ending that the path of a nested editor's `WOPISrc` must have. For an attachment page
 * `/v1/files/office/editor/a1/…` it is `/v1/files/office/wopi/files/a1`.
 */
function wopiPathOf(url: URL): string | undefined {
  const [attachmentId, path] = [attachmentIdOf(url), url.pathname];
  if (attachmentId) return ATTACHMENT_WOPI_PATH + attachmentId;
  const isViewerPage =
    /\/v1\/(?:meeting\/document-previews|knowledge\/skill-file-previews|public\/conversation-shares)\//.test(
      path,
    );
  // `/x/v1/public/conversation-shares/s1/editor` becomes `/v1/public/conversation-shares/s1/wopi`:
  // the prefix goes, since only the end of the path is compared.
  return isViewerPage ? `${path.slice(path.indexOf("/v1/"), -"/editor".length)}/wopi` : undefined;
}

function kkFileViewOf(url: URL): Pick<FrameEntry, "kkBase" | "kkSource"> {
  if (!resolveKkFileViewPreviewUrl(url.href)) return {};
  const source = parseWebUrl(decodeBase64Text(singleParameter(url, "url")));
  // The nested viewer's proxied address is compared with this source as a whole string, so the
  // extra parameter would prevent a match.
  source?.searchParams.delete("fullfilename");
  return {
    kkBase: originAndPath(url).slice(0, -"/onlinePreview".length),
    kkSource: source?.hash ? undefined : source?.href,
  };
}

/**
 * Ties a session to its page: the WOPI source must name the same attachment, and for a comparison
 * it must be a snapshot.
 */
function taskSessionOf(
  url: URL,
  wopiSource: string | undefined,
  intent: TaskSession["intent"],
): TaskSession | undefined {
  const [attachmentId, source] = [attachmentIdOf(url), parseBareUrl(wopiSource)];
  if (!attachmentId || !source || (intent === "compare" && !SNAPSHOT_ENDING.test(source.pathname)))
    return undefined;
  const basePath = intent === "edit" ? source.pathname : source.pathname.replace(SNAPSHOT_ENDING, "");
  return basePath.endsWith(ATTACHMENT_WOPI_PATH + attachmentId) ? { intent, source } : undefined;
}

function isEditorFrame(url: URL, { editorBase, wopiPath, taskSession }: FrameEntry): boolean {
  // The slash before `browser` belongs to the test: a base ending in `/base` must not match a
  // sibling such as `/base2/browser/`.
  const below =
    editorBase && url.href.startsWith(`${editorBase}/browser/`)
      ? originAndPath(url).slice(editorBase.length)
      : "";
  if (url.hash || !/^\/browser\/[\w.-]+\/cool\.html$/.test(below)) return false;
  // Pages without a known WOPI path may open the editor on other sources, but not on an
  // attachment. Every `WOPISrc` is examined, so repeating the parameter doesn't hide one.
  if (!wopiPath)
    return !url.searchParams.getAll("WOPISrc").some((source) => source.includes(ATTACHMENT_WOPI_PATH));
  const [wopi, permission] = [
    parseBareUrl(singleParameter(url, "WOPISrc")),
    singleParameter(url, "permission"),
  ];
  if (!wopi || permission === undefined) return false;
  // Without a task session the editor may only be read-only, whatever the source.
  return taskSession
    ? taskChildMatches(taskSession, wopi, permission)
    : permission === "readonly" && wopi.pathname.endsWith(wopiPath);
}

function isNestedFrame(url: URL, entry: FrameEntry): boolean {
  const { htmlContent, kkBase, kkSource } = entry;
  return (
    (htmlContent !== undefined &&
      !url.search &&
      [htmlContent, `${htmlContent}/web`].includes(originAndPath(url))) ||
    isEditorFrame(url, entry) ||
    (kkBase !== undefined && isKkPdfViewer(url, kkBase, kkSource))
  );
}

/**
 * The office previews that one service has handed to pages, and the frames that they open in turn, for as long
 * as they last. What it refuses to register it ignores: a caller that must know checks `allows` afterwards.
 */
export class DesktopDocumentOfficeFrames {
  /**
   * Keyed by the URL with a fixed language and theme, or by the bare URL for static HTML.
   * Registering the same page again replaces its entry.
   */
  readonly #frames = new Map<string, FrameEntry>();
  readonly #now: () => number;

  constructor(now = () => Date.now()) {
    this.#now = now;
  }

  /** Accepts, probes and registers a viewer that the control plane has named. Nothing for a refused URL. */
  async admit(
    viewerUrl: string,
    fileId: string | undefined,
    fetchImpl: typeof fetch,
    intent?: TaskSession["intent"],
  ): Promise<string | undefined> {
    const url = resolveOfficePreviewUrl(viewerUrl, fileId);
    // The probe is awaited first, so if it fails, `admit` rejects and nothing is registered.
    if (url) this.remember(url, await verifyOfficePreviewResponse(url, fetchImpl), intent);
    return url?.href;
  }

  remember(url: URL, metadata: OfficePreviewMetadata = {}, intent?: TaskSession["intent"]): void {
    if (!resolveOfficePreviewUrl(url.href)) return;
    this.#dropExpired();
    const { htmlContentUrl, expiresAt, editorBaseUrl, wopiSource } = metadata;
    const isHost = isDocumentOfficeHostUrl(url.href);
    // The content must be the page's own address with `editor` replaced by `html`. Metadata with a
    // content URL ends here even when refused, and never becomes an editor entry.
    if (htmlContentUrl !== undefined) {
      const htmlContent = originAndPath(url).replace("/office/editor/", "/office/html/");
      const isAttachment = isHost && /\/v1\/files\/office\/editor\/[^/]+\/[\da-f]{64}$/.test(url.pathname);
      if (isAttachment && htmlContentUrl === htmlContent && this.#isFuture(expiresAt)) {
        this.#frames.set(appearanceKey(url.href), { expires: expiresAt, htmlContent });
      }
      return;
    }
    const editor = isHost ? parseBareUrl(editorBaseUrl) : undefined;
    if (isHost && !editor) return;
    const taskSession =
      intent && editor && this.#isFuture(expiresAt) ? taskSessionOf(url, wopiSource, intent) : undefined;
    // A session that doesn't check out gets no entry at all, rather than a plain read-only one.
    if (intent && !taskSession) return;
    // A missing parameter gives 0 and a malformed one NaN. Both are falsy, so the default lifetime
    // applies below.
    const tokenExpiry = Number(url.searchParams.get("access_token_ttl"));
    // The editor base loses its final slash, because `isEditorFrame` appends `/browser/` to it.
    this.#frames.set(appearanceKey(url.href), {
      expires: expiresAt || tokenExpiry || this.#now() + (editor ? EDITOR_LIFETIME_MS : VIEWER_LIFETIME_MS),
      editorBase: editor && originAndPath(editor).replace(/\/$/, ""),
      wopiPath: wopiPathOf(url),
      taskSession,
      comparison: intent === "compare",
      ...kkFileViewOf(url),
    });
  }

  /** For the knowledge centre's configuration responses. */
  rememberConfiguration(configuration: unknown): void {
    if (!isRecord(configuration) || !isString(configuration["frameUrl"])) return;
    const { frameUrl, provider, htmlBrowser, edit, expiresAt, compareContentUrl } = configuration;
    // `htmlBrowser` alone is enough to come here, so a contradictory provider is refused by
    // `#rememberHtml` and not registered as an editor.
    if (htmlBrowser === true || (provider === "html" && htmlBrowser === false && edit === false)) {
      return this.#rememberHtml(frameUrl, configuration);
    }
    const url = resolveOfficePreviewUrl(frameUrl);
    if (!url) return;
    const editorBaseUrl = configuration["editorBaseUrl"] ?? configuration["editorOrigin"];
    this.remember(url, {
      editorBaseUrl: isString(editorBaseUrl) ? editorBaseUrl : undefined,
      expiresAt: typeof expiresAt === "number" ? expiresAt : undefined,
    });
    // Looked up again, because `remember` doesn't say whether it accepted the URL.
    const entry = this.#frames.get(appearanceKey(url.href));
    const compared = isString(compareContentUrl)
      ? resolveOfficeCompareContentUrl(compareContentUrl, url.origin)
      : undefined;
    const isViewer =
      provider === "collabora" &&
      edit === false &&
      url.pathname.includes("/v1/knowledge-center/office/editor/");
    if (entry?.editorBase && isViewer && compared?.pathname.startsWith("/v1/knowledge-center/"))
      entry.comparison = true;
  }

  allows(value: string): boolean {
    const url = parseWebUrl(value);
    if (!url) return false;
    if (resolveOfficePreviewUrl(value) && this.#find(appearanceKey(url.href))) return true;
    if (!url.search && this.#find(originAndPath(url))?.staticHtml) return true;
    const compared = comparisonHost(url);
    // Final for a comparison view: if its host page has no comparison entry, the nested frames
    // aren't tried.
    if (compared) return this.#find(appearanceKey(compared))?.comparison === true;
    // The map may still hold expired entries, so each is checked for time here.
    return this.#frames.values().some((entry) => this.#isFuture(entry.expires) && isNestedFrame(url, entry));
  }

  #rememberHtml(
    frameUrl: string,
    { provider, htmlBrowser, edit, ticket, expiresAt: expires }: ValueRecord,
  ): void {
    if (provider !== "html" || edit !== false || !this.#isFuture(expires)) return;
    const url = htmlBrowser ? resolveOfficePreviewUrl(frameUrl) : parseBareUrl(frameUrl);
    const path = htmlBrowser
      ? /\/v1\/knowledge-center\/office\/editor\/([\w-]{43})$/
      : /^(?:\/[\w.-]+)*\/v1\/knowledge-center\/office\/content\/([\w-]{43})$/;
    // The ticket must be the last segment of the path, which binds the configuration to this one
    // page.
    if (!url || !isString(ticket) || path.exec(url.pathname)?.[1] !== ticket) return;
    this.#dropExpired();
    // Turns `/editor/<ticket>` into `/content/<ticket>`. The lookahead limits the change to the
    // segment just before the ticket.
    const htmlContent = originAndPath(url).replace(/\/editor(?=\/[^/]+$)/, "/content");
    if (htmlBrowser) this.#frames.set(appearanceKey(url.href), { expires, htmlContent });
    else this.#frames.set(url.href, { expires, staticHtml: true });
  }

  /**
   * Strings, NaN, infinity and a missing time all fail, so an entry can't last without an end.
   */
  #isFuture(time: unknown): time is number {
    return Number.isFinite(time) && Number(time) > this.#now();
  }

  #find(key: string): FrameEntry | undefined {
    const entry = this.#frames.get(key);
    return this.#isFuture(entry?.expires) ? entry : undefined;
  }

  #dropExpired(): void {
    // A Map allows deletion during iteration, and the remaining keys are still visited.
    for (const key of this.#frames.keys()) if (!this.#find(key)) this.#frames.delete(key);
  }
}
