import { isRecord, isString, parseJson } from "../validation/values.ts";

/** Fence languages. */
export const JSON_RENDER_SNAPSHOT_LANGUAGE = "cvn-ui";
export const JSON_RENDER_REFERENCE_LANGUAGE = "cvn-ui-ref";
export const VISUALIZATION_LANGUAGE = "cvn-visualization";

export const MAX_JSON_RENDER_LENGTH = 64_000;

export interface JsonRenderSnapshot {
  readonly version: 1;
  readonly type: "json-render";
  readonly id: string;
  readonly title: string;
  readonly fallbackText: string;
  readonly spec: unknown;
}

export function isJsonRenderSnapshot(value: unknown): value is JsonRenderSnapshot {
  if (!isRecord(value)) return false;
  const { version, type, id, title, fallbackText } = value;
  const hasId = isString(id) && /^ui-[a-zA-Z0-9-]+$/.test(id);
  return (
    version === 1 &&
    type === "json-render" &&
    hasId &&
    isString(title) &&
    isString(fallbackText) &&
    Object.hasOwn(value, "spec")
  );
}

const mayBeJson = (language: string | undefined) => !language || language.toLowerCase() === "json";

export function classifyJsonRenderBlock(
  code: string,
  language?: string,
): "snapshot" | "reference" | undefined {
  if (language?.toLowerCase() === JSON_RENDER_SNAPSHOT_LANGUAGE) return "snapshot";
  if (language?.toLowerCase() === JSON_RENDER_REFERENCE_LANGUAGE) return "reference";
  if (!mayBeJson(language) || code.length > MAX_JSON_RENDER_LENGTH || !/^\s*\{/.test(code)) return undefined;
  return isJsonRenderSnapshot(parseJson(code)) ? "snapshot" : undefined;
}

const SNAPSHOT_OPENING = /^\s*\{\s*(?:"version"\s*:\s*1\s*,\s*)?"type"\s*:\s*"json-render"/;
const TITLE = /"title"\s*:\s*("(?:[^"\\]|\\.)*")/;

/** Labels a view before or instead of drawing it, also while its block is still streaming in. */
export function readJsonRenderBlockHeading(
  code: string,
  language?: string,
): { title?: string; fallbackText?: string } | undefined {
  const kind = classifyJsonRenderBlock(code, language);
  if (kind === "reference") return {};
  const opening = SNAPSHOT_OPENING.exec(code);
  if (!kind && !(opening && mayBeJson(language))) return undefined;
  const value = code.length <= MAX_JSON_RENDER_LENGTH ? parseJson(code) : undefined;
  if (value !== undefined) {
    const { title, fallbackText } = isRecord(value) ? value : {};
    return kind && { ...(isString(title) && { title }), ...(isString(fallbackText) && { fallbackText }) };
  }
  const title = opening && parseJson(TITLE.exec(code.slice(opening[0].length))?.[1] ?? "");
  return isString(title) ? { title } : {};
}
