/*
 * Opens an office file as a ZIP package and hands out its parts by name. The container and its
 * entry names are checked once, which gives a map of entries that are inflated only when a part is
 * read. A read checks for encryption, inflates within the size limit and picks the text encoding
 * from the first two bytes. Failures of the ZIP reader come out as one code, with the original as
 * cause.
 */
import { describeZip, openZip, ZipError, type ZipEntry } from "../zip/reader.ts";

const MAX_PART_BYTES = 32 * 1024 * 1024;
const MAX_TOTAL_BYTES = 96 * 1024 * 1024;
const ZIP_INVALID = "DESKTOP_PERSONAL_WIKI_OFFICE_ZIP_INVALID";
const DOCX_BODY = "word/document.xml";

export const OFFICE_FILE_INVALID = "DESKTOP_PERSONAL_WIKI_OFFICE_FILE_INVALID";

export type OfficeParts = ReadonlyMap<string, ZipEntry>;

function rethrow(failure: unknown): never {
  // Errors that already carry a code, such as the one for size, are no ZipError and pass
  // unchanged.
  throw failure instanceof ZipError ? new Error(ZIP_INVALID, { cause: failure }) : failure;
}

/** Checks the sizes of all parts, or of the only one that will be read, before anything is inflated. */
export function openOfficePackage(bytes: Uint8Array, onlyPart?: string): OfficeParts {
  const parts = new Map<string, ZipEntry>();
  let total = 0;
  try {
    const { isZip64, holdsDirectory, endsWithRecord } = describeZip(bytes);
    if (isZip64 && endsWithRecord) throw new Error("DESKTOP_PERSONAL_WIKI_OFFICE_ZIP64_UNSUPPORTED");
    if (!holdsDirectory || !endsWithRecord) throw new Error(ZIP_INVALID);
    for (const entry of openZip(bytes)) {
      const name = entry.rawName;
      // Refuses an empty name, a leading slash, a backslash, a ".." segment and a duplicate, while
      // "a..b" passes.
      if (/^$|^\/|\\|(?:^|\/)\.\.(?:\/|$)/.test(name) || parts.has(name)) throw new Error(ZIP_INVALID);
      parts.set(name, entry);
      // Without `onlyPart` a name is compared with itself, so each part counts. Otherwise the
      // other parts skip the limits, but not the name check above.
      if (name !== (onlyPart ?? name)) continue;
      total += entry.size;
      if (entry.size > MAX_PART_BYTES || total > MAX_TOTAL_BYTES) {
        throw new Error("DESKTOP_PERSONAL_WIKI_OFFICE_ZIP_TOO_LARGE");
      }
    }
  } catch (failure) {
    rethrow(failure);
  }
  return parts;
}

export async function readPartBytes(entry: ZipEntry): Promise<Uint8Array> {
  if (entry.isEncrypted) throw new Error("DESKTOP_PERSONAL_WIKI_OFFICE_ENCRYPTED");
  return entry.read(MAX_PART_BYTES).catch(rethrow);
}

function encodingOf([first = 0, second = 0]: Uint8Array): string {
  // UTF-16 shows by its byte order mark or by a "<" with a zero byte beside it. Input under two
  // bytes is padded with zeros and read as UTF-8.
  const start = (first << 8) | second;
  if (start === 0xfffe || start === 0x3c00) return "utf-16le";
  return start === 0xfeff || start === 0x003c ? "utf-16be" : "utf-8";
}

export async function readPartXml(parts: OfficeParts, name: string): Promise<string | undefined> {
  const entry = parts.get(name);
  const bytes = entry && (await readPartBytes(entry));
  return bytes && new TextDecoder(encodingOf(bytes), { fatal: true }).decode(bytes);
}

/** The parts named like "ppt/slides/slide3.xml", by their number. */
export function numberedParts(parts: OfficeParts, stem: string): string[] {
  // A name without a number gives NaN, which fails the `>= 0` test below. Sorting by number puts
  // slide2 before slide10.
  const numberOf = (name: string) => Number(/^(\d+)\.xml$/.exec(name.slice(stem.length))?.[1]);
  return [...parts.keys()]
    .filter((name) => name.startsWith(stem) && numberOf(name) >= 0)
    .sort((one, other) => numberOf(one) - numberOf(other));
}

/** Only the body counts against the limits, so a document's pictures cost nothing. */
export async function readLocalDocxDocumentXml(bytes: Uint8Array): Promise<string | undefined> {
  if (bytes.length === 0) throw new Error(OFFICE_FILE_INVALID);
  return readPartXml(openOfficePackage(bytes, DOCX_BODY), DOCX_BODY);
}

/** Without "." and "..". Empty for a path that leaves the package. */
export function normalizeArchivePath(path: string): string {
  const segments: string[] = [];
  for (const segment of path.split(/[\\/]/)) {
    if (segment === "..") {
      // "a/../../b" ends here, as its second ".." finds nothing left to remove.
      if (segments.pop() === undefined) return "";
    } else if (segment !== "" && segment !== ".") segments.push(segment);
  }
  return segments.join("/");
}

/** The part that a relationship of a part in `folder` points to. */
export const resolvePartPath = (folder: string, target: string): string =>
  target && normalizeArchivePath(target.startsWith("/") ? target : `${folder}/${target}`);
