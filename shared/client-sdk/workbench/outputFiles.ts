import { valueAt } from "../validation/values.ts";
import type { StructuredHistoryEntry } from "./history.ts";

interface OutputFile {
  readonly path: string;
}

/** In a command's output, how many more files the answer has changed by then than the conversation lists. */
export const UNLISTED_FILES_FIELD = "unlistedFiles";

/** Of an answer, in which several agents may have run commands. */
export function countUnlistedFiles(history: readonly StructuredHistoryEntry[]): number {
  const latest = new Map<string | undefined, number>();
  for (const entry of history) {
    const count = entry.kind === "tool" && valueAt(entry.toolCall.output, UNLISTED_FILES_FIELD);
    if (typeof count === "number") latest.set(entry.actor?.id, count);
  }
  return latest.values().reduce((sum, count) => sum + count, 0);
}

const HTML = /\.html?$/i;
/** Pictures and data right beside a page may be what was asked for, such as the poster that was made of it. */
const WEB_ASSET =
  /(?:\.(?:css|m?js|map|wasm|ico|woff2?|ttf|otf)|\/[^/]*\.(?:json|png|jpe?g|gif|webp|avif|svg))$/i;

const withSlashes = (path: string) => path.replaceAll("\\", "/");

/** A file that came home from the cloud. The transcript shows it as an attachment of the answer. */
export const isDeliveredCopy = (path: string): boolean => path.startsWith(".corvane-agentic/deliveries/");

export interface OutputWebApp<File> {
  readonly entry: File;
  /** The page, followed by its assets. */
  readonly files: readonly File[];
}

/** A single page owns the web assets in and below its folder; of several pages nobody knows which does. */
export function splitOutputWebApps<File extends OutputFile>(
  outputs: readonly File[],
): { files: File[]; webApps: OutputWebApp<File>[] } {
  const pages = outputs.filter(({ path }) => HTML.test(path));
  const webApps = pages.map((entry) => {
    const folder = withSlashes(entry.path).replace(/[^/]*$/, "");
    const isAsset = ({ path }: File) => {
      const place = withSlashes(path);
      return place.startsWith(folder) && WEB_ASSET.test(place.slice(folder.length));
    };
    return { entry, files: [entry, ...(pages.length === 1 ? outputs.filter(isAsset) : [])] };
  });
  const owned = new Set(webApps.flatMap(({ files }) => files));
  return { files: outputs.filter((file) => !owned.has(file)), webApps };
}

export function isLocalWebUrl(address: string): boolean {
  const url = URL.parse(address);
  return (
    url !== null &&
    /^https?:$/.test(url.protocol) &&
    ["localhost", "127.0.0.1", "[::1]"].includes(url.hostname)
  );
}

/** The HTML output that a local address serves. */
export function outputFileForLocalUrl<File extends OutputFile>(
  address: string,
  outputs: readonly File[],
): File | undefined {
  if (!isLocalWebUrl(address)) return undefined;
  let wanted: string;
  try {
    wanted = decodeURIComponent(new URL(address).pathname).replace(/^\/+|\/+$/g, "") || "index.html";
  } catch {
    return undefined;
  }
  const candidates = outputs.filter(
    ({ path }) => HTML.test(path) && `/${withSlashes(path)}`.endsWith(`/${wanted}`),
  );
  return (
    candidates.find(({ path }) => withSlashes(path) === wanted) ??
    (candidates.length === 1 ? candidates[0] : undefined)
  );
}

interface BrowserItem {
  readonly id: string;
  readonly url?: string | undefined;
  readonly updatedAt: number;
}

export interface PreviewBrowserCursor {
  readonly scope: string;
  readonly versions: ReadonlyMap<string, number>;
}

/** The pages that an agent asked to show since the cursor. The first call for a scope only records them. */
export function planPreviewBrowserRequests<Item extends BrowserItem>(
  previous: PreviewBrowserCursor | undefined,
  scope: string,
  items: readonly Item[],
): { cursor: PreviewBrowserCursor; requests: Item[] } {
  const kept = items.filter(({ id, url }) => id.startsWith("preview-browser:") && url);
  const isKnown = previous?.scope === scope;
  const versions = new Map(isKnown ? previous.versions : []);
  const requests = isKnown
    ? kept.filter(({ id, updatedAt }) => updatedAt > (versions.get(id) ?? -Infinity))
    : [];
  for (const { id, updatedAt } of kept) versions.set(id, Math.max(versions.get(id) ?? updatedAt, updatedAt));
  return {
    cursor: { scope, versions },
    requests: requests.toSorted((one, other) => one.updatedAt - other.updatedAt),
  };
}
