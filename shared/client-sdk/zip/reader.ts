/**
 * Reads ZIP archives from outside: stored and deflated entries, without ZIP64 or encryption. It inflates
 * only the requested entries, and never beyond their declared size, so a caller bounds the work by
 * checking `size` first. Names are untrusted, and a link entry is a plain file that holds its target.
 *
 *     const sheet = openZip(bytes).find(({ name }) => name === "xl/workbook.xml");
 *     const xml = await sheet?.read(MAX_XML_BYTES);
 */

import type { Locale } from "@corvane/localization/locales.ts";
import { decodeText } from "../text/encoding.ts";

export const END_SIGNATURE = 0x06054b50;
export const DIRECTORY_SIGNATURE = 0x02014b50;
export const LOCAL_SIGNATURE = 0x04034b50;
export const END_LENGTH = 22;
export const DIRECTORY_HEADER_LENGTH = 46;
export const LOCAL_HEADER_LENGTH = 30;
export const UTF8_FLAG = 0x0800;
export const DEFLATED = 8;

const STORED = 0;
const ENCRYPTED_FLAG = 0x0001;
const MAX_COMMENT_LENGTH = 0xffff;

export type ZipErrorCode =
  | "ZIP_INVALID"
  | "ZIP_COUNT_INVALID"
  | "ZIP_DIRECTORY_INVALID"
  | "ZIP_ENTRY_INVALID"
  | "ZIP_EXPANDED_TOO_LARGE"
  | "ZIP_COMPRESSION_UNSUPPORTED";

export class ZipError extends Error {
  readonly code: ZipErrorCode;

  constructor(code: ZipErrorCode, options?: ErrorOptions) {
    super(code, options);
    this.code = code;
  }
}

/** Raw deflate that fails rather than exceed the length, like `inflateRawSync` of `node:zlib`. */
export type InflateRaw = (data: Uint8Array, options: { maxOutputLength: number }) => Uint8Array;

const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

async function inflate(data: Uint8Array, size: number): Promise<Uint8Array> {
  const output = new Uint8Array(size);
  const source = new Response(data as Uint8Array<ArrayBuffer>).body as ReadableStream;
  const reader = source.pipeThrough(new DecompressionStream("deflate-raw")).getReader();
  try {
    for (let length = 0; ;) {
      const { done, value } = await reader.read();
      if (done) return output.subarray(0, length);
      // Throws once the data is longer than declared.
      output.set(value, length);
      length += value.length;
    }
  } finally {
    await reader.cancel().catch(() => undefined);
  }
}

/** What Explorer writes for letters in Western Europe, from 0x80 on, from 0xA0 on, and 0xE1. */
const [DOS_LETTERS, MORE_DOS_LETTERS] = ["ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø", "áíóúñÑ"];
/** They stand by themselves, but for the "öß" in "Größe". Other bytes, or the same at every other place, are of East Asia. */
const IS_DOS_NAME =
  /^(?!.*([\x83\xA4\xA5]).\1)(?:[\0-\x7F]|(?<![\x80-\xFF])[\x80-\x9D\xA0-\xA5](?![\x80-\xE0\xE2-\xFF])|\xE1(?![\x80-\xFF]))*$/s;

/** Not TextDecoder: its "latin1" is Windows-1252. */
const asStored = (name: Uint8Array) => Array.from(name, (byte) => String.fromCharCode(byte)).join("");

/**
 * A name without the flag for UTF-8: Finder writes that anyway, and Explorer what the computer's language had before.
 * To Japanese readers, "予算" is meant, and not the Western letters of the same bytes.
 */
export function decodeEntryName(name: Uint8Array, locale?: Locale): string {
  const stored = asStored(name);
  const text =
    locale !== "ja-JP" && IS_DOS_NAME.test(stored)
      ? stored.replace(/[\x80-\xFF]/g, (letter) => {
          const code = letter.charCodeAt(0);
          return DOS_LETTERS[code - 0x80] ?? MORE_DOS_LETTERS[code - 0xa0] ?? "ß";
        })
      : decodeText(name, { locale });
  return text.replaceAll("\\", "/");
}

export class ZipEntry {
  /** With "/" as the separator; a directory's ends in one. */
  readonly name: string;
  /** As it stands in the archive. */
  readonly rawName: string;
  /** The declared uncompressed size. Reading yields exactly this many bytes, or fails. */
  readonly size: number;
  readonly #archive: Uint8Array;
  readonly #header: DataView;

  constructor(archive: Uint8Array, header: DataView, name: Uint8Array) {
    this.#archive = archive;
    this.#header = header;
    this.size = header.getUint32(24, true);
    const isUtf8 = (header.getUint16(8, true) & UTF8_FLAG) !== 0;
    this.rawName = isUtf8 ? new TextDecoder().decode(name) : asStored(name);
    this.name = isUtf8 ? this.rawName.replaceAll("\\", "/") : decodeEntryName(name);
  }

  get isDirectory(): boolean {
    return this.name.endsWith("/");
  }

  get compressedSize(): number {
    return this.#header.getUint32(20, true);
  }

  get isEncrypted(): boolean {
    return (this.#header.getUint16(8, true) & ENCRYPTED_FLAG) !== 0;
  }

  get method(): number {
    return this.#header.getUint16(10, true);
  }

  get crc(): number {
    return this.#header.getUint32(16, true);
  }

  get hasSupportedMethod(): boolean {
    return [STORED, DEFLATED].includes(this.method);
  }

  /** The data as it is stored. Fails for an entry that is encrypted or has no local header. */
  rawData(): Uint8Array {
    const offset = this.#header.getUint32(42, true);
    const view = viewOf(this.#archive);
    const isReadable =
      !this.isEncrypted &&
      offset + LOCAL_HEADER_LENGTH <= view.byteLength &&
      view.getUint32(offset, true) === LOCAL_SIGNATURE;
    if (!isReadable) throw new ZipError("ZIP_ENTRY_INVALID");
    const start =
      offset + LOCAL_HEADER_LENGTH + view.getUint16(offset + 26, true) + view.getUint16(offset + 28, true);
    return this.#archive.subarray(start, start + this.compressedSize);
  }

  async read(maxBytes: number): Promise<Uint8Array> {
    const data = this.rawData();
    if (!this.#needsInflating(maxBytes)) return this.#verified(data);
    return this.#verified(await inflate(data, this.size).catch(invalidEntry));
  }

  readSync(maxBytes: number, inflateRaw: InflateRaw): Uint8Array {
    let data = this.rawData();
    if (!this.#needsInflating(maxBytes)) return this.#verified(data);
    try {
      data = inflateRaw(data, { maxOutputLength: Math.max(1, this.size) });
    } catch (cause) {
      invalidEntry(cause);
    }
    return this.#verified(data);
  }

  #needsInflating(maxBytes: number): boolean {
    if (this.size > maxBytes) throw new ZipError("ZIP_EXPANDED_TOO_LARGE");
    if (!this.hasSupportedMethod) throw new ZipError("ZIP_COMPRESSION_UNSUPPORTED");
    return this.method === DEFLATED;
  }

  #verified(output: Uint8Array): Uint8Array {
    if (output.length !== this.size) throw new ZipError("ZIP_COMPRESSION_UNSUPPORTED");
    return output;
  }
}

function invalidEntry(cause: unknown): never {
  throw new ZipError("ZIP_ENTRY_INVALID", { cause });
}

/** The offset of the end-of-central-directory record. */
export function findZipEnd(archive: Uint8Array): number {
  const view = viewOf(archive);
  const last = archive.length - END_LENGTH;
  for (let offset = last; offset >= Math.max(0, last - MAX_COMMENT_LENGTH); offset -= 1) {
    if (view.getUint32(offset, true) === END_SIGNATURE) return offset;
  }
  throw new ZipError("ZIP_INVALID");
}

/** What the end record says of the archive, for callers that are stricter than `openZip`. */
export function describeZip(archive: Uint8Array) {
  const view = viewOf(archive);
  const end = findZipEnd(archive);
  const count = view.getUint16(end + 10, true);
  const [size, offset] = [view.getUint32(end + 12, true), view.getUint32(end + 16, true)];
  return {
    count,
    isZip64: count === 0xffff || size === 0xffffffff || offset === 0xffffffff,
    holdsDirectory: offset + size <= archive.length,
    endsWithRecord: end + END_LENGTH + view.getUint16(end + 20, true) === archive.length,
  };
}

/** Walks the central directory, in its order. */
export function* openZip(archive: Uint8Array): Generator<ZipEntry, undefined> {
  const view = viewOf(archive);
  const end = findZipEnd(archive);
  const count = view.getUint16(end + 10, true);
  if (count < 1) throw new ZipError("ZIP_COUNT_INVALID");
  let cursor = view.getUint32(end + 16, true);
  for (let index = 0; index < count; index += 1) {
    const nameStart = cursor + DIRECTORY_HEADER_LENGTH;
    if (nameStart > archive.length || view.getUint32(cursor, true) !== DIRECTORY_SIGNATURE) {
      throw new ZipError("ZIP_DIRECTORY_INVALID");
    }
    const header = viewOf(archive.subarray(cursor, nameStart));
    const nameEnd = nameStart + header.getUint16(28, true);
    if (nameEnd > archive.length) throw new ZipError("ZIP_DIRECTORY_INVALID");
    cursor = nameEnd + header.getUint16(30, true) + header.getUint16(32, true);
    yield new ZipEntry(archive, header, archive.subarray(nameStart, nameEnd));
  }
}
