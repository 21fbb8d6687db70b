/*
 * Walks nested tool call values depth first and yields the strings that look like image paths,
 * each judged by the nearest key above it; array items share the key of their array.
 */
import { hasControlCharacter, isRecord, parseJson } from "../validation/values.ts";

const MAX_PATHS = 20;
const MAX_DEPTH = 6;
const PATH_KEY = /(?:paths?|files?)$/i;
/**
 * The lookahead turns away texts with a scheme, such as `https:` or `data:`. It needs two
 * characters before the colon, so `C:\a.png` still passes.
 */
const IMAGE_PATH = /^(?![a-z][a-z0-9+.-]+:).{1,4090}\.(?:avif|bmp|gif|jpe?g|png|svg|webp)$/i;

function* imagePaths(value: unknown, isPath: boolean, depth: number): Generator<string> {
  if (depth > MAX_DEPTH) return;
  if (typeof value === "string") {
    if (isPath && IMAGE_PATH.test(value) && !hasControlCharacter(value)) yield value;
    else if (value.startsWith("{")) yield* imagePaths(parseJson(value), false, depth + 1);
  } else if (Array.isArray(value)) {
    for (const item of value) yield* imagePaths(item, isPath, depth + 1);
  } else if (isRecord(value)) {
    for (const [key, member] of Object.entries(value))
      yield* imagePaths(member, PATH_KEY.test(key), depth + 1);
  }
}

/** The image files that a tool call's values name under keys such as `path` or `previewPaths`, also inside JSON text. */
export const readExecutionToolImagePaths = (...values: readonly unknown[]): string[] =>
  [...new Set(imagePaths(values, false, 0))].slice(0, MAX_PATHS);
