import { escapePattern } from "@corvane/client-sdk/text/patterns.ts";
import type { ReadPart } from "../text/parts.ts";

/** What a package must say of itself to open under a name with that extension. */
const TYPES: ReadonlyMap<string, string> = new Map([
  [".docx", "openxmlformats-officedocument.wordprocessingml.document"],
  [".dotx", "openxmlformats-officedocument.wordprocessingml.template"],
  [".docm", "ms-word.document.macroEnabled"],
  [".dotm", "ms-word.template.macroEnabledTemplate"],
  [".xlsx", "openxmlformats-officedocument.spreadsheetml.sheet"],
  [".xltx", "openxmlformats-officedocument.spreadsheetml.template"],
  [".xlsm", "ms-excel.sheet.macroEnabled"],
  [".xltm", "ms-excel.template.macroEnabled"],
  [".pptx", "openxmlformats-officedocument.presentationml.presentation"],
  [".potx", "openxmlformats-officedocument.presentationml.template"],
  [".ppsx", "openxmlformats-officedocument.presentationml.slideshow"],
  [".pptm", "ms-powerpoint.presentation.macroEnabled"],
  [".potm", "ms-powerpoint.template.macroEnabled"],
  [".ppsm", "ms-powerpoint.slideshow.macroEnabled"],
]);
const MAIN_TYPE = new RegExp(
  `"application/vnd\\.(?:${[...TYPES.values()].map(escapePattern).join("|")})\\.main\\+xml"`,
);

const CONTENT_TYPES = "[Content_Types].xml";
const MACROS = /(?:^|\/)vba(?:Project|Data)\w*\.(?:bin|xml)(?:\.rels)?$/i;
const NAMES_MACROS =
  /<(?:\w+:)?(?:Override|Relationship)\s[^<>]*"[^"<>]*vba(?:Project|Data)\w*\.(?:bin|xml)"[^<>]*\/>/gi;

/**
 * The parts that differ in such a file of this extension, as a letter made from a template does; one that goes is empty.
 * Office programs refuse a file that is built for another name, and one with macros whose name doesn't say so.
 */
export function partsForExtension(
  read: ReadPart,
  names: readonly string[],
  extension: string,
): ReadonlyMap<string, string> {
  const type = TYPES.get(extension);
  if (type === undefined) return new Map();
  const macros = extension.endsWith("m") ? [] : names.filter((name) => MACROS.test(name));
  const parts = new Map(macros.map((name) => [name, ""]));
  const types = read(CONTENT_TYPES);
  const wanted = types.replace(MAIN_TYPE, `"application/vnd.${type}.main+xml"`);
  if (wanted !== types) parts.set(CONTENT_TYPES, wanted);
  if (macros.length === 0) return parts;
  for (const name of names.filter(
    (each) => !macros.includes(each) && /\.rels$|^\[Content_Types\]/.test(each),
  )) {
    const xml = parts.get(name) ?? read(name);
    const kept = xml.replace(NAMES_MACROS, "");
    if (kept !== xml) parts.set(name, kept);
  }
  return parts;
}
