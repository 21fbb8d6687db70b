/** How large a picture is, from its first bytes and without decoding it. */

export interface ImageSize {
  readonly width: number;
  readonly height: number;
}

/** Enough for the headers of pictures, also behind the data that cameras add. */
export const IMAGE_HEAD_BYTES = 256 * 1024;

/** A small file can unpack to gigabytes: what has more pixels is offered as a file, never shown. */
export const MAX_SHOWN_PIXELS = 50_000_000;

export const isShowable = ({ width, height }: ImageSize): boolean => width * height <= MAX_SHOWN_PIXELS;

const latin1 = (bytes: Uint8Array, start: number, end: number) =>
  String.fromCharCode(...bytes.subarray(start, end));

/** Whether a file begins like a JPEG, PNG or WebP, which is what avatars may be. */
export function beginsLikeAvatar(bytes: Uint8Array): boolean {
  const head = latin1(bytes, 0, 12);
  return (
    head.startsWith("\xff\xd8\xff") || head.startsWith("\x89PNG\r\n\x1a\n") || /^RIFF[^]{4}WEBP$/.test(head)
  );
}

function jpegSize(bytes: Uint8Array, view: DataView): ImageSize | undefined {
  for (let offset = 2; offset + 9 < bytes.length;) {
    if (bytes[offset] !== 0xff) return undefined;
    const marker = bytes[offset + 1] ?? 0;
    if (marker === 0xff) {
      offset += 1;
      continue;
    }
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (isFrame) return { height: view.getUint16(offset + 5), width: view.getUint16(offset + 7) };
    const hasLength = marker !== 0x01 && !(marker >= 0xd0 && marker <= 0xd8);
    offset += 2 + (hasLength ? Math.max(2, view.getUint16(offset + 2)) : 0);
  }
  return undefined;
}

function webpSize(bytes: Uint8Array, view: DataView): ImageSize | undefined {
  switch (latin1(bytes, 12, 16)) {
    case "VP8X":
      return {
        width: 1 + (view.getUint32(24, true) & 0xffffff),
        height: 1 + (view.getUint32(26, true) >>> 8),
      };
    case "VP8 ":
      return { width: view.getUint16(26, true) & 0x3fff, height: view.getUint16(28, true) & 0x3fff };
    case "VP8L": {
      const bits = view.getUint32(21, true);
      return { width: 1 + (bits & 0x3fff), height: 1 + ((bits >>> 14) & 0x3fff) };
    }
    default:
      return undefined;
  }
}

/** Undefined for what isn't a PNG, JPEG, GIF, WebP or BMP, or is cut off too early. */
export function readImageSize(bytes: Uint8Array): ImageSize | undefined {
  if (bytes.length < 30) return undefined;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (view.getUint32(0) === 0x89504e47 && latin1(bytes, 12, 16) === "IHDR")
    return { width: view.getUint32(16), height: view.getUint32(20) };
  if (view.getUint16(0) === 0xffd8) return jpegSize(bytes, view);
  if (/^GIF8[79]a$/.test(latin1(bytes, 0, 6)))
    return { width: view.getUint16(6, true), height: view.getUint16(8, true) };
  if (latin1(bytes, 0, 4) === "RIFF" && latin1(bytes, 8, 12) === "WEBP") return webpSize(bytes, view);
  if (latin1(bytes, 0, 2) === "BM")
    return { width: Math.abs(view.getInt32(18, true)), height: Math.abs(view.getInt32(22, true)) };
  return undefined;
}
