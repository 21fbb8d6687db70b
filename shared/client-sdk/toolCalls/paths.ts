/*
 * Finds at most eight file paths in the values of a tool call. Paths that a value declares under a
 * preview field settle the matter; without usable ones, all values are walked together, and the
 * strings in them are read as JSON where that parses and as prose elsewhere. Either way a
 * candidate goes through normalizePathCandidate, so both yield paths of the same form, without
 * duplicates.
 */
import { hasControlCharacter, isRecord, isString, parseJson } from "../validation/values.ts";

export const MAX_TOOL_CALL_PATHS = 8;
const MAX_JSON_LENGTH = 100_000;
const MAX_DEPTH = 6;

/** Ends in a file extension, and has none of the characters that sentences, globs and URLs have. */
const PATH_SHAPE = /^(?:[a-z]:)?[^:*?"<>|`]*\.[a-z][a-z\d]{0,9}$/i;
/** Markdown links, quoted names, and bare paths with a separator. */
const TEXT_PATTERNS = [
  /\]\((<[^>\n]{1,1000}>|[^)\s]{1,1000})\)/g,
  /[`"']([^`"'\n]{3,1000})[`"']/g,
  /(?:^|\s)([^\s`"'()]{0,500}[\\/][^\s`"'()]{0,500}\.[a-z][a-z\d]{0,9})(?=$|[\s,;，。])/gi,
];

export function fileUrlPath(text: string): string | undefined {
  const url = URL.parse(text);
  if (url?.protocol !== "file:" || url.hostname !== "") return undefined;
  // Decoding throws on a malformed escape such as "%zz", and the text then counts as no path.
  try {
    // A drive path arrives as "/C:/a.txt" and leaves as "C:/a.txt".
    return decodeURIComponent(url.pathname).replace(/^\/(?=[a-z]:\/)/i, "");
  } catch {
    return undefined;
  }
}

export function normalizePathCandidate(candidate: string): string | undefined {
  const text = candidate.trim().replace(/^<|>$/g, "");
  if (
    text.length < 3 ||
    text.length > 4096 ||
    hasControlCharacter(text) ||
    /^(?:blob|data|https?):/i.test(text)
  )
    return undefined;
  const path = /^file:/i.test(text) ? fileUrlPath(text) : text;
  // Control characters are looked for again because decoding can bring them in: "%0A" passes the
  // first test and is a line break here.
  return path !== undefined && PATH_SHAPE.test(path) && !hasControlCharacter(path) ? path : undefined;
}

/** In a tool call's output, the copies of the images that a delegated run made. */
export const DELEGATED_PREVIEW_OUTPUT_FIELD = "delegatedPreviewPaths";

export function readPreviewPaths(value: unknown): string[] {
  const record =
    isString(value) && value.length <= MAX_JSON_LENGTH && /^\s*\{/.test(value) ? parseJson(value) : value;
  // The copies of what a delegated run made take the place of its own paths.
  const listed = isRecord(record)
    ? (record[DELEGATED_PREVIEW_OUTPUT_FIELD] ?? record["previewPaths"])
    : undefined;
  if (!Array.isArray(listed)) return [];
  const paths = listed.filter(isString).flatMap((path) => normalizePathCandidate(path) ?? []);
  return [...new Set(paths)].slice(0, MAX_TOOL_CALL_PATHS);
}

export function collectToolCallPaths(...values: readonly unknown[]): string[] {
  // The first value with usable declared paths wins whole; those of later values are not merged
  // in.
  const declared = values.map(readPreviewPaths).find((paths) => paths.length > 0);
  if (declared) return declared;
  const paths = new Set<string>();
  const walked = new Set<object>();
  const isFull = () => paths.size >= MAX_TOOL_CALL_PATHS;

  function offer(candidate: string): void {
    const path = normalizePathCandidate(candidate);
    if (path && !isFull()) paths.add(path);
  }

  function scan(whole: string, depth: number): void {
    const bracket = whole.search(/[{[]/);
    // Text may precede the JSON. In 'done: {"path":"a/b.md"}' the bracket is at 6, so the record
    // is walked and only "done: " is left for the patterns.
    const json =
      bracket >= 0 && whole.length - bracket <= MAX_JSON_LENGTH ? parseJson(whole.slice(bracket)) : undefined;
    if (json === undefined) offer(whole);
    else walk(json, depth + 1);
    const text = json === undefined ? whole : whole.slice(0, bracket);
    for (const pattern of TEXT_PATTERNS) {
      for (const [, candidate = ""] of text.matchAll(pattern)) {
        if (isFull()) return;
        offer(candidate);
      }
    }
  }

  function walk(value: unknown, depth: number): void {
    // JSON inside a string adds to the depth as well, so nested encodings end here too. The set of
    // walked objects stops cycles.
    if (depth > MAX_DEPTH || isFull()) return;
    if (isString(value)) return scan(value.trim(), depth);
    if (typeof value !== "object" || value === null || walked.has(value)) return;
    walked.add(value);
    for (const member of Object.values(value)) walk(member, depth + 1);
  }

  for (const value of values) walk(value, 0);
  return [...paths];
}
