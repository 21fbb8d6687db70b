import { attachmentLinkId } from "./markdownText.ts";
import { hasControlCharacter } from "../validation/values.ts";

const MAX_LENGTH = 4096;

const LINK =
  /(!?)\[((?:\\.|[^\\[\]])*)\]\((?:<([^<>\n]*)>|([^()\s]*(?:\([^()\s]*\)[^()\s]*)*))(?:[ \t]+(?:"[^"\n]*"|'[^'\n]*'))?\)/g;

interface WrittenLink {
  readonly whole: string;
  readonly label: string;
  readonly href: string;
  readonly isPicture: boolean;
}

/** Puts something else in the place of Markdown's links and pictures. All else stays as it was written. */
export const replaceLinks = (markdown: string, replace: (link: WrittenLink) => string): string =>
  markdown.replace(LINK, (whole: string, mark: string, label: string, enclosed?: string, plain = "") =>
    replace({ whole, label, href: enclosed ?? plain, isPicture: mark === "!" }),
  );

/** The links of the pictures that a Markdown text shows. */
export function shownPictures(markdown: string): ReadonlySet<string> {
  const links = new Set<string>();
  replaceLinks(markdown, ({ whole, href, isPicture }) => {
    if (isPicture) links.add(href);
    return whole;
  });
  return links;
}

/** The text with the pictures whose links are among these shown from other places. */
export const movePictures = (markdown: string, places: ReadonlyMap<string, string>): string =>
  replaceLinks(markdown, ({ whole, label, href, isPicture }) => {
    const place = isPicture ? places.get(href) : undefined;
    return place === undefined ? whole : `![${label}](<${place}>)`;
  });

/** Without a place in the file. A name such as "C#-Tips.md" has the sign, too, and ends behind it. */
function withoutPlace(link: string): string {
  const path = link.replace(/[?#].*$/s, "");
  return !/\.\w{1,8}$/.test(path) && /#[^/\\]*\.\w{1,8}$/.test(link) ? link : path;
}

/** The file that a Markdown link names, if it is no URL of another kind. A relative one starts at `basePath`'s folder. */
export function normalizeLocalFileReference(href: string, basePath = ""): string | undefined {
  if (href.length > MAX_LENGTH) return undefined;
  const local = withoutPlace(href.replace(/^(?:file:\/\/(?:localhost)?(?=\/)|sandbox:)/i, ""));
  let path: string;
  try {
    path = decodeURIComponent(local)
      .replaceAll("\\", "/")
      .replace(/^\/(?=[a-z]:\/)/i, "")
      .replace(/:\d+(?::\d+)?$/, "");
  } catch {
    return undefined;
  }
  // Neither another machine nor another scheme; one letter before a colon is a drive.
  if (!path.trim() || hasControlCharacter(path) || /^\s*(?:\/\/|[a-z][a-z\d+.-]+:)/i.test(path))
    return undefined;
  if (/^(?:\/|[a-z]:)/i.test(path)) return path;
  const segments = basePath.split(/[\\/]/).slice(0, -1);
  for (const segment of path.split("/")) {
    if (segment === ".." && segments.length > 0 && segments.at(-1) !== "..") segments.pop();
    else if (segment !== ".") segments.push(segment);
  }
  return segments.join("/");
}

interface LinkedAttachment {
  readonly id: string;
  readonly name: string;
  readonly path?: string | undefined;
}

/** The attachment that a link names by its id, its path, or a name that no other one has. */
export function resolveMessageAttachment<Attachment extends LinkedAttachment>(
  href: string,
  attachments: readonly Attachment[],
): Attachment | undefined {
  const linkId = attachmentLinkId(href);
  if (linkId !== undefined) return attachments.find(({ id }) => id.toLowerCase() === linkId);
  // macOS keeps many names with their accents and Hangul taken apart, and agents write them whole.
  const linked = normalizeLocalFileReference(href)?.normalize();
  if (linked === undefined) return undefined;
  const named = attachments.filter(({ name }) => name.normalize() === linked);
  return (
    attachments.find(
      ({ path }) => path !== undefined && normalizeLocalFileReference(path)?.normalize() === linked,
    ) ?? (named.length === 1 ? named[0] : undefined)
  );
}
