import { documentExtension } from "@corvane/client-sdk/files/documentPreview.ts";
import { openZip, type ZipEntry } from "@corvane/client-sdk/zip/reader.ts";
import { writeZip } from "@corvane/client-sdk/zip/writer.ts";
import { isSealed, sealDocument } from "../make/seal.ts";
import { openParts } from "../text/parts.ts";
import { partsForExtension } from "./fileKind.ts";
import { UnsupportedEdit, type Passage } from "./passage.ts";

/** The file with the passage replaced, or how often it was found. */
export type DocumentEdit =
  | { readonly bytes: Uint8Array; readonly count: number; readonly remark: string }
  | { readonly bytes?: undefined; readonly count: number }
  | { readonly bytes?: undefined; readonly refusal: string };

/** Markdown's bold words, which models write unasked. */
const BOLD = /(?<![\w*])\*\*(?=\S)([^*\n]+)(?<=\S)\*\*(?![\w*])/g;

function withParts(entries: readonly ZipEntry[], parts: ReadonlyMap<string, string>) {
  const added = new Map(parts);
  const kept = entries.flatMap((entry) => {
    const content = parts.get(entry.name);
    if (!added.delete(entry.name) || content === undefined) return entry;
    return content === "" ? [] : { name: entry.name, content };
  });
  return writeZip([...kept, ...Array.from(added, ([name, content]) => ({ name, content }))]);
}

/** The file as programs open it under a name with that extension. Nothing where it is so already. */
export async function asKind(bytes: Uint8Array, extension: string): Promise<Uint8Array | undefined> {
  const entries = Array.from(openZip(bytes));
  const names = entries.map(({ name }) => name);
  const parts = partsForExtension(openParts(bytes), names, extension);
  return parts.size > 0 ? withParts(entries, parts) : undefined;
}

/**
 * Replaces a passage of a Word, PowerPoint or Excel file as agents read it. Only the parts concerned are written anew:
 * pictures, macros and whatever else nobody here knows stay as they are.
 */
export async function editDocument(
  bytes: Uint8Array,
  extension: string,
  given: Passage,
): Promise<DocumentEdit> {
  const passage = given.old.includes("**") ? given : { ...given, new: given.new.replace(BOLD, "$1") };
  const entries = Array.from(openZip(bytes));
  const names = entries.map(({ name }) => name);
  try {
    const {
      count,
      parts,
      remark = "",
    } = documentExtension(extension) === ".xlsx"
      ? await (await import("./workbook.ts")).editWorkbook(bytes, names, passage)
      : documentExtension(extension) === ".pptx"
        ? (await import("./slides.ts")).editSlides(openParts(bytes), names, passage)
        : (await import("./documentTexts.ts")).editTexts(openParts(bytes), names, passage);
    if (parts.size === 0) return { count };
    const read = openParts(bytes);
    const edited = await withParts(
      entries,
      new Map([...parts, ...partsForExtension((name) => parts.get(name) ?? read(name), names, extension)]),
    );
    // What was made here from Markdown can still be made anew.
    const remarks = names.some((name) => name.startsWith("_xmlsignatures/"))
      ? [remark, "Its digital signature doesn't hold any more."]
      : [remark];
    return {
      bytes: (await isSealed(bytes)) ? await sealDocument(edited) : edited,
      count,
      remark: remarks.join(" ").trim(),
    };
  } catch (failure) {
    if (failure instanceof UnsupportedEdit) return { refusal: failure.message };
    throw failure;
  }
}
