/*
 * Decides from a ZIP archive's headers alone whether it is an office document of the kind that a
 * suffix names. The end record is found first and gives the place of the central directory; a
 * cursor then walks the directory's entries and compares each with its local header. The
 * lower-case names collected on the way decide at the end whether the parts fit the suffix.
 */
import {
  DEFLATED,
  DIRECTORY_HEADER_LENGTH,
  DIRECTORY_SIGNATURE,
  END_LENGTH,
  END_SIGNATURE,
  LOCAL_HEADER_LENGTH,
  LOCAL_SIGNATURE,
} from "@corvane/client-sdk/zip/reader.ts";

const MAX_ENTRIES = 10_000;
const MAX_EXPANDED_BYTES = 100 * 1024 * 1024;
const MAX_COMMENT_LENGTH = 0xffff;
/**
 * In lower case, because names are compared only after lowering.
 */
const REQUIRED_PARTS = ["[content_types].xml", "_rels/.rels"];
const MAIN_PARTS = new Map([
  ["doc", "word/document.xml"],
  ["xls", "xl/workbook.xml"],
  ["ppt", "ppt/presentation.xml"],
]);

/** The last record that ends exactly with the bytes, so that nothing follows the archive. */
function findEnd(archive: Buffer): number {
  const last = archive.length - END_LENGTH;
  // The comment's length is a 16-bit field, so the record can't start further back than this. The
  // caller has made sure that at least `END_LENGTH` bytes exist.
  for (let offset = last; offset >= Math.max(0, last - MAX_COMMENT_LENGTH); offset -= 1) {
    if (archive.readUInt32LE(offset) !== END_SIGNATURE) continue;
    if (offset + END_LENGTH + archive.readUInt16LE(offset + 20) === archive.length) return offset;
  }
  return -1;
}

const isSafeName = (name: string) =>
  name !== "" &&
  !name.startsWith("/") &&
  !/[\\%]/.test(name) &&
  !name.split("/").some((segment) => segment === "." || segment === "..");

/**
 * Whether the bytes are one complete ZIP archive with the parts of such a document and no other: programs
 * that read the two directories of an archive differently must find the same parts. Inflates nothing.
 */
export function isOfficePackage(bytes: Uint8Array, suffix: string): boolean {
  const archive = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const end = archive.length < END_LENGTH ? -1 : findEnd(archive);
  // Reads two 16-bit disk numbers at once; both must be zero, so an archive split over several
  // disks is refused.
  if (end < 0 || archive.readUInt32LE(end + 4) !== 0) return false;
  const count = archive.readUInt16LE(end + 10);
  const directory = archive.readUInt32LE(end + 16);
  // Three is the least possible: two required parts and one main part.
  if (count < 3 || count > MAX_ENTRIES || count !== archive.readUInt16LE(end + 8)) return false;
  // The directory must end just where the end record starts, which leaves no gap between them.
  if (directory + archive.readUInt32LE(end + 12) !== end) return false;

  const names = new Set<string>();
  let expanded = 0;
  let cursor = directory;
  for (let index = 0; index < count; index += 1) {
    const nameStart = cursor + DIRECTORY_HEADER_LENGTH;
    // The bound comes first, so that the header's fields are read only within the archive.
    if (nameStart > end || archive.readUInt32LE(cursor) !== DIRECTORY_SIGNATURE) return false;
    const flags = archive.readUInt16LE(cursor + 8);
    const method = archive.readUInt16LE(cursor + 10);
    const nameLength = archive.readUInt16LE(cursor + 28);
    const next =
      nameStart + nameLength + archive.readUInt16LE(cursor + 30) + archive.readUInt16LE(cursor + 32);
    const local = archive.readUInt32LE(cursor + 42);
    const localName = local + LOCAL_HEADER_LENGTH;
    // An odd `flags` has bit 0 set, which marks an encrypted entry. The bound on `localName` also
    // keeps the reads of the local header below in range.
    if (next > end || localName > directory || flags % 2 === 1 || (method !== 0 && method !== DEFLATED))
      return false;

    const rawName = archive.subarray(nameStart, nameStart + nameLength);
    const name = rawName.toString("utf8");
    if (!isSafeName(name) || names.has(name.toLowerCase())) return false;
    names.add(name.toLowerCase());

    const isRepeated =
      archive.readUInt32LE(local) === LOCAL_SIGNATURE &&
      archive.readUInt16LE(local + 6) === flags &&
      archive.readUInt16LE(local + 8) === method &&
      archive.readUInt16LE(local + 26) === nameLength &&
      archive.subarray(localName, localName + nameLength).equals(rawName);
    const dataEnd =
      localName + nameLength + archive.readUInt16LE(local + 28) + archive.readUInt32LE(cursor + 20);
    if (!isRepeated || dataEnd > directory) return false;
    // Adds up declared sizes: two entries of 60 MiB each pass alone, but the second brings the sum
    // to 120 MiB and is refused.
    expanded += archive.readUInt32LE(cursor + 24);
    if (expanded > MAX_EXPANDED_BYTES) return false;
    cursor = next;
  }
  // `.docx` and `.docm` both give `doc`, so variants of a kind share one main part.
  const main = MAIN_PARTS.get(suffix.slice(1, 4));
  return (
    cursor === end &&
    REQUIRED_PARTS.every((part) => names.has(part)) &&
    MAIN_PARTS.values().every((part) => names.has(part) === (part === main))
  );
}
