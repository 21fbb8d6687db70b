import { hasControlCharacter } from "@corvane/client-sdk/validation/values.ts";

/** The file that a Markdown link names, if it is no URL of another kind. A relative one starts at `basePath`'s folder. */
export function linkedFilePath(href: string, basePath = ""): string | undefined {
  const local = href.replace(/^(?:file:\/\/(?=\/)|sandbox:)/i, "").replace(/[?#].*$/s, "");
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
