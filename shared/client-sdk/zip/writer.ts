/*
 * Writes a ZIP archive in two passes. The first packs the files one after another and adds up
 * where each will lie, so that the second can fill a single buffer of exactly the right size.
 * Local headers with their data come first, then the central directory, then the end record.
 * Fields that aren't set, such as the time and the lengths of extra fields and comments, stay zero
 * from the allocation.
 */
import { crc32 } from "./crc32.ts";
import {
  DEFLATED,
  DIRECTORY_HEADER_LENGTH,
  DIRECTORY_SIGNATURE,
  END_LENGTH,
  END_SIGNATURE,
  LOCAL_HEADER_LENGTH,
  LOCAL_SIGNATURE,
  UTF8_FLAG,
  ZipEntry,
} from "./reader.ts";

export interface ZipFile {
  readonly name: string;
  /** A string is written as UTF-8. */
  readonly content: Uint8Array | string;
}

const FORMAT_VERSION = 20;
/** 1980-01-01, so that the same files always give the same archive. */
const DOS_DATE = 0x21;

/** Raw deflate, like `deflateRawSync` of `node:zlib`. */
export type DeflateRaw = (data: Uint8Array) => Uint8Array | Promise<Uint8Array>;

async function deflate(bytes: Uint8Array): Promise<Uint8Array> {
  const source = new Response(bytes as Uint8Array<ArrayBuffer>).body as ReadableStream;
  const deflated = new Response(source.pipeThrough(new CompressionStream("deflate-raw")));
  return new Uint8Array(await deflated.arrayBuffer());
}

/** An archive for fewer than 65,536 files and 4 GiB. Its entries are deflated, but for those that come from another one as they are. */
export async function writeZip(
  files: readonly (ZipFile | ZipEntry)[],
  deflateRaw: DeflateRaw = deflate,
): Promise<Uint8Array<ArrayBuffer>> {
  const encoder = new TextEncoder();
  const entries = [];
  let directoryStart = 0;
  let directoryLength = 0;
  const packed = async ({ content }: ZipFile) => {
    const bytes = typeof content === "string" ? encoder.encode(content) : content;
    // Size and checksum are those of the bytes before deflating, as a reader checks them after
    // inflating.
    return { data: await deflateRaw(bytes), size: bytes.length, crc: crc32(bytes), method: DEFLATED };
  };
  for (const file of files) {
    const name = encoder.encode(file.name);
    // UTF-8 needs more bytes than a string has UTF-16 units as soon as one character isn't ASCII:
    // "é" is one unit but two bytes.
    const isAscii = name.length === file.name.length;
    // An entry of another archive keeps its packed data, method and checksum, without being
    // inflated. `rawData` throws if it is encrypted.
    const { size, crc, method, data } =
      file instanceof ZipEntry
        ? { size: file.size, crc: file.crc, method: file.method, data: file.rawData() }
        : await packed(file);
    // The sum so far is this file's offset. After a first file with a name of 5 bytes and 10 bytes
    // of data, the second starts at 30 + 5 + 10 = 45.
    entries.push({ name, isAscii, data, size, crc, method, offset: directoryStart });
    directoryStart += LOCAL_HEADER_LENGTH + name.length + data.length;
    directoryLength += DIRECTORY_HEADER_LENGTH + name.length;
  }

  const archive = new Uint8Array(directoryStart + directoryLength + END_LENGTH);
  const view = new DataView(archive.buffer);
  // From here on `cursor` walks the directory, while `offset` points to the local header of the
  // same file.
  let cursor = directoryStart;
  for (const { name, isAscii, data, size, crc, method, offset } of entries) {
    // Both headers hold the same fields from here on.
    for (const start of [offset + 4, cursor + 6]) {
      view.setUint16(start, FORMAT_VERSION, true);
      view.setUint16(start + 2, isAscii ? 0 : UTF8_FLAG, true);
      view.setUint16(start + 4, method, true);
      view.setUint16(start + 8, DOS_DATE, true);
      view.setUint32(start + 10, crc, true);
      view.setUint32(start + 14, data.length, true);
      view.setUint32(start + 18, size, true);
      view.setUint16(start + 22, name.length, true);
    }
    view.setUint32(offset, LOCAL_SIGNATURE, true);
    archive.set(name, offset + LOCAL_HEADER_LENGTH);
    archive.set(data, offset + LOCAL_HEADER_LENGTH + name.length);
    view.setUint32(cursor, DIRECTORY_SIGNATURE, true);
    // The directory header has this version field in addition, which is why its shared fields
    // start at 6 and not at 4.
    view.setUint16(cursor + 4, FORMAT_VERSION, true);
    view.setUint32(cursor + 42, offset, true);
    archive.set(name, cursor + DIRECTORY_HEADER_LENGTH);
    cursor += DIRECTORY_HEADER_LENGTH + name.length;
  }
  // After the loop, `cursor` stands right behind the directory, where the end record belongs.
  view.setUint32(cursor, END_SIGNATURE, true);
  view.setUint16(cursor + 8, entries.length, true);
  view.setUint16(cursor + 10, entries.length, true);
  view.setUint32(cursor + 12, directoryLength, true);
  view.setUint32(cursor + 16, directoryStart, true);
  return archive;
}
