/*
 * Checks the record that describes a picture and, separately, the picture's bytes. The record goes
 * through a strict schema with limits on its sides, area and length. The bytes are walked chunk by
 * chunk as a PNG, and the size in the header must keep the same limits. All failures end in one
 * shared error code, whichever entry point found them.
 */
import * as z from "zod/mini";
import { isDateString } from "../../validation/values.ts";
import { parse } from "../../validation/parse.ts";
import { filled, integer, mapped, matching, sha256Hex } from "../../validation/schemas.ts";
import { hasControlCharacter } from "../../validation/values.ts";
import { crc32 } from "../../zip/crc32.ts";
import { momentId, supportedLocale } from "./fields.ts";

/** The picture that the companion draws to explain a moment. */

export const TODAY_MOMENT_ARTWORK_MAX_BYTES = 1024 * 1024;
const MAX_SIDE = 1280;
/**
 * This matters only near the largest square: 1280 by 1250 is exactly 1,600,000 and passes, while
 * 1280 by 1280 is 1,638,400 and fails although both sides are allowed.
 */
const MAX_PIXELS = 1_600_000;
const INVALID = "TODAY_MOMENTS_ARTWORK_RESPONSE_INVALID";

const singleLine = (max: number) => filled(max).check(z.refine((value) => !hasControlCharacter(value)));

export const artworkSchema = z.lazy(() =>
  z
    .strictObject({
      mediaId: mapped(momentId, (id) => id.toLowerCase()),
      kind: z.literal("EXPLANATORY"),
      fileName: singleLine(160).check(z.regex(/^[^/\\]*\.png$/i)),
      mediaType: z.literal("image/png"),
      locale: supportedLocale,
      altText: singleLine(1000),
      width: integer(1, MAX_SIDE),
      height: integer(1, MAX_SIDE),
      length: integer(1, TODAY_MOMENT_ARTWORK_MAX_BYTES),
      sha256: sha256Hex,
      rendererVersion: z.string().check(z.regex(/^[A-Za-z0-9._:-]{1,64}$/)),
      createdAt: z
        .string()
        .check(z.regex(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{1,9})?Z$/), z.refine(isDateString)),
    })
    .check(z.refine(({ width, height }) => width * height <= MAX_PIXELS)),
);

export type TodayMomentArtwork = z.infer<typeof artworkSchema>;

export const parseTodayMomentArtwork = (value: unknown): TodayMomentArtwork =>
  parse(artworkSchema, value, INVALID);

const SIGNATURE = [137, 80, 78, 71, 13, 10, 26, 10];
/**
 * 8 bytes of signature, 25 for the header chunk (12 of framing, 13 of data) and 12 for an empty
 * end chunk.
 */
const MIN_LENGTH = 45;
const ANIMATION_CHUNKS = ["acTL", "fcTL", "fdAT"];

/** The bit depths of each colour type. */
const BIT_DEPTHS: Readonly<Record<number, readonly number[]>> = {
  0: [1, 2, 4, 8, 16],
  2: [8, 16],
  3: [1, 2, 4, 8],
  4: [8, 16],
  6: [8, 16],
};

/**
 * The fields are read before the length is tested. That stays in bounds because the header is the
 * first chunk: its data starts at byte 16, the last read is at byte 28, and the file has at least
 * 45 bytes.
 */
function headerSize(view: DataView, start: number, length: number) {
  const [width, height] = [view.getUint32(start), view.getUint32(start + 4)];
  const [bitDepth, colourType, compression, filter, interlace] = [8, 9, 10, 11, 12].map((offset) =>
    view.getUint8(start + offset),
  ) as [number, number, number, number, number];
  const isValid =
    length === 13 &&
    width >= 1 &&
    height >= 1 &&
    width <= MAX_SIDE &&
    height <= MAX_SIDE &&
    width * height <= MAX_PIXELS &&
    BIT_DEPTHS[colourType]?.includes(bitDepth) === true &&
    compression === 0 &&
    filter === 0 &&
    interlace <= 1;
  return isValid ? { width, height } : undefined;
}

/** Undefined unless the bytes are one whole, unanimated PNG of an allowed size. The pixels are not unpacked. */
function pngSize(bytes: Uint8Array): { width: number; height: number } | undefined {
  if (bytes.length < MIN_LENGTH || bytes.length > TODAY_MOMENT_ARTWORK_MAX_BYTES) return undefined;
  if (SIGNATURE.some((byte, index) => bytes[index] !== byte)) return undefined;
  // The array may be a window into a larger buffer. Without its offset the view would read from
  // the buffer's start.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  let size: ReturnType<typeof headerSize>;
  let hasImageData = false;
  for (let offset = SIGNATURE.length; offset < bytes.length;) {
    if (bytes.length - offset < 12) return undefined;
    const length = view.getUint32(offset);
    // Length, type and checksum take 12 bytes around the data, so a header chunk at 8 with 13
    // bytes of data ends at 33.
    const end = offset + 12 + length;
    if (end > bytes.length) return undefined;
    const type = String.fromCharCode(...bytes.subarray(offset + 4, offset + 8));
    if (!/^[A-Za-z]{4}$/.test(type) || ANIMATION_CHUNKS.includes(type)) return undefined;
    // The checksum covers the type and the data, but not the length field.
    if (crc32(bytes.subarray(offset + 4, end - 4)) !== view.getUint32(end - 4)) return undefined;
    // Until a size is known the chunk must be the header, and afterwards it must not be. So the
    // header comes first and only once.
    if ((type === "IHDR") !== (size === undefined)) return undefined;
    if (type === "IHDR") {
      size = headerSize(view, offset + 8, length);
      if (!size) return undefined;
    } else if (type === "IDAT") hasImageData = true;
    else if (type === "IEND") return length === 0 && end === bytes.length && hasImageData ? size : undefined;
    offset = end;
  }
  // The chunks ran out without an end chunk.
  return undefined;
}

export function todayMomentArtworkPngSize(bytes: Uint8Array): { width: number; height: number } {
  const size = pngSize(bytes);
  if (!size) throw new Error(INVALID);
  return size;
}

const contentSchema = z.lazy(() =>
  z.strictObject({
    bytes: mapped(
      matching((value): value is Uint8Array => value instanceof Uint8Array && pngSize(value) !== undefined),
      (bytes) => new Uint8Array(bytes),
    ),
    mediaType: z.literal("image/png"),
  }),
);

export type TodayMomentArtworkContent = z.infer<typeof contentSchema>;

/** The result holds a copy of the bytes. */
export const parseTodayMomentArtworkContent = (value: unknown): TodayMomentArtworkContent =>
  parse(contentSchema, value, INVALID);
